import { randomUUID } from 'node:crypto'
import type { CDPSession, Target } from 'puppeteer-core'
import type { WindowBounds } from '#shell/shell'
import type { ChromiumBrowser } from './browser.ts'

/** Closes every page that the app didn't open, and opens those it wants. */
export function createPopups({ puppeteer, root }: ChromiumBrowser) {
  const wanted = new Map<string, (target: Target) => void>()

  async function close(target: Target) {
    const session = await target.createCDPSession()
    const { targetInfo } = await session.send('Target.getTargetInfo')
    await root.send('Target.closeTarget', { targetId: targetInfo.targetId })
  }
  puppeteer.on('targetcreated', target => {
    if (target.type() !== 'page') return
    const take = wanted.get(target.url())
    if (take) take(target)
    else close(target).catch(() => {}) // it went by itself
  })

  /** A small window of its own, opened by a page that is already there: the browser has no other way to make one. */
  return async function openPopup(opener: CDPSession, { width, height }: WindowBounds): Promise<Target> {
    const url = `about:blank#${randomUUID()}`
    const opened = new Promise<Target>(resolve => wanted.set(url, resolve))
    const { frameTree } = await opener.send('Page.getFrameTree')
    // in the page's own world `window.open` asks the app
    const { executionContextId } = await opener.send('Page.createIsolatedWorld', {
      frameId: frameTree.frame.id,
    })
    await opener.send('Runtime.evaluate', {
      expression: `void open('${url}', '', 'popup,noopener,width=${width},height=${height}')`,
      contextId: executionContextId,
      userGesture: true,
    })
    const target = await opened
    wanted.delete(url)
    return target
  }
}
