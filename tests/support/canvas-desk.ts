import { isDeepStrictEqual } from 'node:util'
import type { KeyInput } from 'puppeteer-core'
import { expect } from 'vitest'
import { openTestDesk, type StartOptions } from './app.ts'
import { leadTo } from './lead-to.ts'
import { requestAsPage } from './page-requests.ts'
import { pressKeys } from './press-keys.ts'

export const text = (id: string, x: number, y: number, value = id) => ({
  id,
  type: 'remote-textNode',
  position: { x, y },
  data: { label: id, outputs: { text: { dataType: 'STRING', value } } },
})
export const wire = (source: string, target: string) => ({
  id: `${source}-${target}`,
  source,
  target,
  sourceHandle: 'text',
  targetHandle: 'in',
})
export const three = {
  nodes: [text('a', 0, 0), text('b', 500, 0), text('c', 1200, 100)],
  edges: [wire('a', 'b'), wire('b', 'c')],
}
const viewport = { x: 200, y: 200, zoom: 0.5 }

/** The app with a canvas in its window, and hands to work on it. */
export async function openCanvasDesk(address = '?canvas', options: StartOptions = {}) {
  const desk = await openTestDesk()
  const { page, asked, signIn } = await desk.start({ settings: { page: `/${address}` }, ...options })
  await page.waitForSelector('[data-canvas-ready]')

  /** Where files are, unless another project is named. */
  let current = 'default'
  const workspace = '/api/imagine/workspace/'
  const ask = async <Reply>(method: string, address: string, body?: object): Promise<Reply> => {
    const url = new URL(workspace + address, page.url())
    if (address.startsWith('files') && !url.searchParams.has('project'))
      url.searchParams.set('project', current)
    const sent = body && { type: 'application/json', bytes: JSON.stringify(body) }
    return JSON.parse(String(await requestAsPage(page, method, url.href, sent)))
  }

  /** Before each test, so that a second try finds nothing of the first. */
  async function beginProject() {
    const { project } = await ask<{ project: { id: string } }>('POST', 'projects', {
      name: crypto.randomUUID(),
    })
    current = project.id
  }

  /** Stores a new file. */
  const store = (path: string, type: string, bytes: Buffer) =>
    requestAsPage(page, 'PUT', `${workspace}files?exclusive=1&path=${path}&project=${current}`, {
      type,
      bytes,
    })

  /** Opens a project on the canvas that was shown last, or on this one. */
  async function open(project = current, canvas?: string) {
    await page.evaluate(
      async (project, canvas) => {
        const { session } = await (await fetch('/api/imagine/session')).json()
        const owner = `quorvex.canvas.active.quorvex:${session.user.workspaceKey || 'user:local'}`
        if (canvas) localStorage[project === 'default' ? owner : `${owner}:${project}`] = canvas
      },
      project,
      canvas,
    )
    await leadTo(page, `${address}&project=${project}`)
    await page.waitForSelector('[data-canvas-ready]')
  }

  /** Writes a canvas into a project, and opens it. */
  async function show(path: string, canvas: object, project = current) {
    const body = { quorvexCanvas: true, viewport, edges: [], ...canvas }
    const write = (guard: string) => ask('PUT', `files?${guard}&path=${path}&project=${project}`, body)
    await write('exclusive=1').catch(async (refusal: unknown) => {
      // it is there already, and the page may still be saving it
      await page.evaluate(() => window.quorDesktop!.flushSave()).catch(() => {})
      type Listing = { entries: { path: string; revision: string }[] }
      const { entries } = await ask<Listing>('GET', `files?project=${project}`)
      const earlier = entries.find(entry => entry.path === path)
      if (!earlier) throw refusal
      await write(`revision=${earlier.revision}`)
    })
    await open(project, path)
    await page.waitForSelector('.vue-flow__node[style*="visible"]')
  }

  const press = (...keys: KeyInput[]) => pressKeys(page, ...keys)

  /** Names and places of all nodes on the canvas in front, and how many wires there are. */
  const look = () =>
    page.evaluate(() => [
      ...[...document.querySelectorAll<HTMLElement>('.canvas:not([inert]) .vue-flow__node')]
        .map(node => {
          const { e: x, f: y } = new DOMMatrix(node.style.transform)
          const name = node.querySelector('.node-title')?.textContent?.trim()
          return [name, ...[x, y, node.offsetWidth, node.offsetHeight].map(Math.round)].join(' ')
        })
        .sort(),
      document.querySelectorAll('.canvas:not([inert]) .vue-flow__edge').length,
    ])

  /** What a look gives once it no longer changes. */
  async function settled<T>(look: () => Promise<T>) {
    let last: T | undefined
    await expect
      .poll(async () => isDeepStrictEqual(last, (last = await look())), { interval: 100 })
      .toBe(true)
    return last as T
  }

  async function drag(from: [number, number], to: [number, number], release = true) {
    await page.mouse.move(...from)
    await page.mouse.down()
    await page.mouse.move(...to, { steps: 4 })
    if (release) await page.mouse.up()
  }

  return { desk, page, asked, signIn, ask, beginProject, store, open, show, press, look, settled, drag }
}
