import type { ElementHandle } from 'puppeteer-core'
import { expect } from 'vitest'
import type { CanvasDocument } from '#creative-core/canvas-document'
import type { DirectorDocument } from '#director-document/schema/document'
import { openMediaDesk } from './media-desk.ts'

export type DirectorDesk = Awaited<ReturnType<typeof openDirectorDesk>>

export const STAGE = 'director3d'

/** The app with a canvas that holds one director stage, and hands for its editor. The tour has been seen. */
export async function openDirectorDesk() {
  const app = await openMediaDesk()
  const { page } = app
  await page.evaluate(() => (localStorage['quorvex.director3dTour'] = 'true'))
  let canvas = ''

  /** Until the editor has drawn the document, and takes edits. */
  const idle = () => page.waitForSelector('.directorDialog[aria-busy=false]')
  const model = (nodeId = STAGE) => app.ask<DirectorDocument>('GET', `files?path=assets/${nodeId}/model.json`)

  const nodes = async () => (await app.ask<CanvasDocument>('GET', `files?path=${canvas}`)).nodes

  async function openEditor(nodeId = STAGE) {
    await page.locator(`[data-id="${nodeId}"] .card`).click()
    await idle()
  }

  return {
    ...app,
    idle,
    model,
    openEditor,
    /** A new canvas whose stage has this document, or none yet. */
    async beginStage(name: string, document?: DirectorDocument, nodeId = STAGE, data = {}) {
      if (document) await app.ask('PUT', `files?exclusive=1&path=assets/${nodeId}/model.json`, document)
      const nodes = [
        {
          id: nodeId,
          type: 'remote-director3dNode',
          position: { x: 0, y: 0 },
          data: { label: 'Stage', ...data },
        },
      ]
      await app.show((canvas = `${name}.json`), { nodes, viewport: { x: 150, y: 180, zoom: 1 } })
    },
    nodes,
    /** The file of the node of this name, where ffmpeg can read it. */
    async saved(label: string) {
      const find = async () =>
        Object.values((await nodes()).find(({ data }) => data?.label === label)?.data?.outputs ?? {})[0]
      await expect.poll(find, { message: label }).toBeDefined()
      return app.fetchFile((await find()).value.url)
    },
    /** Presses buttons of the editor or of its menus, by their names. */
    async use(...names: string[]) {
      for (const name of names) {
        await idle()
        const find = (name: string) =>
          [
            ...document.querySelectorAll<HTMLElement>(
              ':is(.directorDialog, .popup) :is(button:enabled, [role=treeitem])',
            ),
          ].findLast(control => [control.ariaLabel, control.innerText.trim().split('\n')[0]].includes(name))
        await ((await page.waitForFunction(find, {}, name)) as ElementHandle).asLocator().click()
      }
      await page.waitForSelector('.directorDialog[aria-busy=true]', { hidden: true })
    },
    /** Types into a field of the editor, and completes it. */
    async enter(label: string, value: string | number) {
      await idle()
      await page.locator(`.directorDialog input[aria-label="${label}"]:not([readonly])`).click({ count: 3 })
      await page.keyboard.type(`${value}\n`)
    },
    /** Waits until a part of the stored document is as expected. */
    stored: <Part>(pick: (document: DirectorDocument) => Part, nodeId = STAGE) =>
      expect.poll(() => model(nodeId).then(pick, () => undefined)),
  }
}
