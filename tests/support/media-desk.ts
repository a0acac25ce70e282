import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { JsonRecord } from '#contracts/json'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { takeCanvasChannel } from '#tests/support/canvas-channel'
import { openCanvasDesk } from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'

export type MediaDesk = Awaited<ReturnType<typeof openMediaDesk>>

/** The app with a canvas, a folder for the user's own files, and an agent's hand. */
export async function openMediaDesk(address?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'quor-media-'))
  const at = (name: string) => join(folder, name)
  const app = await openCanvasDesk(address)
  const { page } = app
  const channel = await takeCanvasChannel(page)
  const browser = await page.createCDPSession()
  const errors: string[] = []
  page.on('pageerror', error => errors.push(String(error)))
  await page.setViewport({ width: 1400, height: 900 })
  let canvas = ''

  const stored = async () => (await app.ask<CanvasDocument>('GET', `files?path=${canvas}`)).nodes
  const labels = () =>
    page.$$eval('.canvas:not([inert]) .node-title', all => all.map(title => title.textContent.trim()))

  /** The node of this name, once it is saved with its file. */
  async function node(label: string) {
    const find = async () => {
      const found = (await stored()).findLast(({ data }) => data?.label === label)
      const [output] = Object.values(found?.data?.outputs ?? {})
      return output && { id: found!.id, path: output.value.url as string, in: `[data-id="${found!.id}"]` }
    }
    await expect.poll(find, { message: label }).toBeDefined()
    return (await find())!
  }

  return {
    ...app,
    at,
    errors,
    labels,
    node,
    /** Opens a new canvas, with one empty node of each kind, whose id is the kind. */
    async begin(name: string, ...kinds: string[]) {
      const nodes = kinds.map((id, index) => ({
        id,
        type: `remote-${id}Node`,
        position: { x: 700 * index, y: 0 },
        data: { label: id },
      }))
      await app.show((canvas = `${name}.json`), { nodes, viewport: { x: 150, y: 180, zoom: 1 } })
    },
    /** As the system's file manager drops them. */
    async drop(x: number, y: number, ...names: string[]) {
      const data = { items: [], files: names.map(at), dragOperationsMask: 1 }
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
        await browser.send('Input.dispatchDragEvent', { type, x, y, data })
    },
    async upload(button: string, ...names: string[]) {
      const pressed = page.locator(`::-p-aria(${button})`).click()
      const [chooser] = await Promise.all([page.waitForFileChooser(), pressed])
      await chooser.accept(names.map(at))
    },
    async click(...names: string[]) {
      for (const name of names) await control(page, name).click()
    },
    async choose(menu: string, item: string) {
      await page.locator(`.node-toolbar ::-p-aria(${menu})`).click()
      await control(page, item, 'menuitem', '[role=menu]').click()
    },
    says: (words: string) => page.waitForSelector(`::-p-text(${JSON.stringify(words)})`),
    /** One of a node's functions, which agents also call on nodes that are out of sight. */
    call: (nodeId: string, name: string, args: JsonRecord = {}, signal?: AbortSignal) =>
      channel.conversation(canvas)('nodeTools', { nodeId, name: `node:${name}`, args }, signal),
    conversation: channel.conversation,
    tellOfFiles: channel.tellOfFiles,
    agent: (name: string, args: JsonRecord) => channel.conversation(canvas)(name, args),
    /** A file of the project, where ffmpeg can read it. */
    async fetchFile(path: string) {
      const bytes = await page.evaluate(
        async path => [...(await (await fetch(`/api/imagine/workspace/files?path=${path}`)).bytes())],
        path,
      )
      writeFileSync(at(path.replaceAll('/', '-')), Uint8Array.from(bytes))
      return at(path.replaceAll('/', '-'))
    },
    /** All that lies in the folders of nodes. */
    assets: async () =>
      (await app.ask<{ entries: { path: string }[] }>('GET', 'files')).entries
        .map(({ path }) => path)
        .filter(path => path.startsWith('assets/')),
    /** How many runs of ffmpeg there are at the moment. */
    runs: () => app.desk.processes().filter(isFfmpeg).length,
    async [Symbol.asyncDispose]() {
      channel[Symbol.dispose]()
      await app.desk[Symbol.asyncDispose]()
      rmSync(folder, { recursive: true })
    },
  }
}

function isFfmpeg(id: number) {
  try {
    return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes('-progress')
  } catch {
    return false // it has just ended
  }
}
