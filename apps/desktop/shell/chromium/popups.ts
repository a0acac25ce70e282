import { randomUUID } from 'node:crypto'
import type { Target } from 'puppeteer-core'
import type { WindowBounds } from '#shell/shell'
import type { ChromiumBrowser } from './browser.ts'

/** Closes every page that the app didn't open, and opens those it wants. */
export function createPopups({ puppeteer, root }: ChromiumBrowser) {
  const wanted = new Map<string, (target: Target) => void>()

  puppeteer.on('targetcreated', async target => {
    if (target.type() !== 'page') return
    const take = wanted.get(target.url())
    if (take) return take(target)
    const session = await target.createCDPSession()
    const { targetInfo } = await session.send('Target.getTargetInfo')
    await root.send('Target.closeTarget', { targetId: targetInfo.targetId })
  })

  /** A small window of its own, opened by a page that is already there: the browser has no other way to make one. */
  return async function openPopup(opener: Target, { width, height }: WindowBounds): Promise<Target> {
    const url = `about:blank#${randomUUID()}`
    const opened = new Promise<Target>(resolve => wanted.set(url, resolve))
    const session = await opener.createCDPSession()
    const { frameTree } = await session.send('Page.getFrameTree')
    // in the page's own world `window.open` asks the app
    const { executionContextId } = await session.send('Page.createIsolatedWorld', {
      frameId: frameTree.frame.id,
    })
    await session.send('Runtime.evaluate', {
      expression: `void open('${url}', '', 'popup,noopener,width=${width},height=${height}')`,
      contextId: executionContextId,
      userGesture: true,
    })
    const target = await opened
    wanted.delete(url)
    await session.detach()
    return target
  }
}
