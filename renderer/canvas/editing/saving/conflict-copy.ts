import { persistentCanvas, type CanvasDocument } from '#creative-core/canvas-document'
import type { WorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { createSourceWriter, type Source } from '#renderer/saving'

export type ConflictCopy = ReturnType<typeof createConflictCopy>

/**
 * Edits that can't be joined with what others wrote, as a canvas of their own beside the one they belong to. It can be
 * written again and again: what others change in it is joined in, and where that can't be done, `write` fails with 409.
 */
export function createConflictCopy(files: () => WorkspaceFileClient, original: string) {
  const ending = `${Date.now()}-${crypto.randomUUID().slice(0, 4)}.json`
  const path = [original.slice(0, -'.json'.length), translateUi('本页保留'), ending].join('-')
  const ids = new Map<string, string>()
  /** What was written last; without a revision as long as there is no file. */
  let stored: Source = { text: '' }

  const send = createSourceWriter<Source>(
    async (text, { text: before, revision }) => {
      const canvas = JSON.parse(text) as CanvasDocument
      if (revision === undefined) {
        const written = await files().writeJson(path, canvas, true)
        return { text, revision: written.revision }
      }
      const saved = await files().saveCanvas(path, canvas, JSON.parse(before) as CanvasDocument, revision)
      // what others have changed isn't known here: by the old revision, the next edits are joined with it as well
      return { text, revision: saved.merged ? revision : saved.revision }
    },
    async () => {
      const { canvas, revision } = (await files().readSnapshot(path))!
      return { text: JSON.stringify(canvas), revision }
    },
  )

  return {
    path,
    isStored: () => stored.revision !== undefined,
    /** The id that a node or wire has in this copy, each time it is written. */
    newId(id: string) {
      const own = ids.get(id) ?? crypto.randomUUID()
      ids.set(id, own)
      return own
    },
    /** What it holds already is written only if `anew`: somebody may have removed it. */
    async write(canvas: CanvasDocument, anew: boolean) {
      const text = JSON.stringify(persistentCanvas(canvas))
      if (anew || text !== stored.text) stored = await send(text, stored)
    },
  }
}
