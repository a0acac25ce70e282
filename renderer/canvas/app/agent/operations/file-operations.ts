import { failure } from '#contracts/errors'
import { assertAgentMayWrite } from '#contracts/workspace/workspace-path'
import { createAssetFolder } from '#renderer/canvas/workbench/asset-library/create-asset-folder'
import { announceNameChange } from '#renderer/files'
import { assertNobodyWrites } from '#renderer/keys'
import { assertCanvasUnwritten } from './assert-unwritten.ts'
import type { OperationScope, Operations } from './operation.ts'

type Name =
  | 'addCanvas'
  | 'switchCanvas'
  | 'renameCanvas'
  | 'moveCanvas'
  | 'deleteCanvas'
  | 'duplicateCanvas'
  | 'createCanvasFolder'
  | 'createAssetFolder'

/** What makes way for another canvas. The chat and the list of canvases stay. */
const canvasInFront = () => document.querySelector('.canvas:not([inert])')

/** The project's canvas files and folders. */
export const fileOperations: Operations<Name> = {
  addCanvas: {
    leads: true,
    run({ list }, { name }) {
      assertNobodyWrites(canvasInFront())
      return list.operations.addCanvas({ name })
    },
  },

  switchCanvas: {
    leads: true,
    async run({ list }, { canvasId }) {
      if (canvasId !== list.shown.value) assertNobodyWrites(canvasInFront())
      await list.operations.switchCanvas(canvasId)
      return canvasId
    },
  },

  renameCanvas: {
    leads: true,
    run: (scope, { canvasId, name }) =>
      relocate(scope, canvasId, id => scope.list.operations.renameCanvas(id, name)),
  },

  moveCanvas: {
    leads: true,
    run(scope, { canvasId, folder }) {
      assertAgentMayWrite(folder)
      return relocate(scope, canvasId, id => scope.list.operations.moveCanvasFile(id, folder))
    },
  },

  deleteCanvas: {
    leads: true,
    unsaved: true,
    async run({ canvas, list }, { canvasId }) {
      assertAgentMayWrite(canvasId)
      assertCanvasUnwritten(canvasId, list.shown.value)
      const own = canvas.id()
      await list.operations.deleteCanvas(canvasId)
      return own === canvasId ? list.shown.value : own
    },
  },

  duplicateCanvas: {
    async run({ canvas, list }, { canvasId = canvas.id(), target }) {
      assertAgentMayWrite(target)
      return { canvasId: await list.operations.duplicateCanvas(canvasId, target) }
    },
  },

  createCanvasFolder: {
    run({ list }, { folder }) {
      assertAgentMayWrite(folder)
      return list.operations.createCanvasFolder(folder)
    },
  },

  createAssetFolder: {
    async run({ canvas, files, signal }, { folder }) {
      assertAgentMayWrite(folder)
      await createAssetFolder(files, folder, signal)
      announceNameChange({ directory: canvas.directory(), path: folder })
      return { folder }
    },
  },
}

/** The conversation stays on its canvas, whatever that is called afterwards. */
async function relocate(
  { canvas, list }: OperationScope,
  canvasId = canvas.id(),
  move: (id: string) => Promise<string>,
) {
  const own = canvas.id()
  if (!list.canvases.value.some(({ id }) => id === canvasId))
    throw failure(
      `Unknown canvasId "${canvasId}". Active canvas: "${own}". ` +
        'Read the list with getCanvas({include:["canvases"]}), or omit canvasId to use the active canvas.',
      404,
    )
  assertAgentMayWrite(canvasId)
  const moved = await move(canvasId)
  return canvasId === own ? moved : own
}
