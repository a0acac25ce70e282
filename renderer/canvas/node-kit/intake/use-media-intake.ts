import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { failure } from '#contracts/errors'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { findPort } from '#renderer/canvas/core/ports/node-ports'
import { isDataTypeCompatible } from '#renderer/canvas/core/ports/typed-values'
import { nodeSelector, showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { characterImageFiles, type Character } from '#renderer/characters'
import { pastedFiles, type WorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { isFieldAwaited, isForCanvas } from '#renderer/keys'
import { showErrorToast, pickFiles } from '#renderer/kit'
import { isOfDocument, readOrigin } from '#renderer/markdown'
import { readClipboardMediaFiles } from './clipboard-media.ts'
import {
  connectReferences,
  freeFrom,
  importFilesAsNodes,
  importReferenceFiles,
  type ImportedNode,
  type ReferenceType,
} from './import-files.ts'
import { importWorkspaceFilesAsNodes } from './import-library-files.ts'

/** What dragging a file of the asset library carries: its path. */
const ASSET_DRAG_TYPE = 'application/quorvex-asset'

export function startAssetDrag({ dataTransfer }: DragEvent, { type, path }: { type: string; path: string }) {
  if (type !== 'file' || !dataTransfer) return
  dataTransfer.effectAllowed = 'copy'
  dataTransfer.setData(ASSET_DRAG_TYPE, path)
}

/** Requests from elsewhere on the page, as events of the window. */
type IntakeRequests = {
  /** A file of the project goes to the middle of the view. */
  'quor-canvas-add-asset': { path: string }
  /** The user picks files that become inputs of a node. */
  'quor-canvas-add-reference': { nodeId: string; accept?: ReferenceType[] }
  /** The user picks files that become nodes beside this one, without wires. */
  'quor-canvas-import-beside': {
    nodeId: string
    accept: ReferenceType[]
    done?: (nodeIds: string[]) => void
  }
  /** The first `max` pictures of a character become inputs of a node. `done` is called in every case. */
  'quor-canvas-add-character': {
    nodeId: string
    character: Character
    max?: number
    done?: (nodeIds: string[]) => void
  }
}

export type MediaIntakeOptions = {
  canvas: OpenCanvas
  element: Readonly<Ref<HTMLElement | null>>
  /** The user works on this canvas now. */
  active: Readonly<Ref<boolean>>
  files: () => WorkspaceFileClient
}

/** Every way in which files come onto the canvas: dropped, pasted, picked, or sent from elsewhere on the page. */
export function useMediaIntake({ canvas, element, active, files }: MediaIntakeOptions) {
  /** One import is one step to undo. */
  async function importing(work: () => Promise<unknown>) {
    const signal = canvas.signal()
    try {
      await canvas.history.batch(work)
    } catch (error) {
      if (!signal.aborted) showErrorToast(error, '文件导入失败')
    }
  }
  const importFiles = (chosen: readonly File[], at: CanvasPoint) =>
    importing(() => importFilesAsNodes(canvas, chosen, at))
  const pasteAt = (pasted: readonly File[], at: CanvasPoint, origin?: string) =>
    importing(() => importFilesAsNodes(canvas, pasted, freeFrom(canvas, at), origin))
  const importAsset = (path: string, at?: CanvasPoint) =>
    importing(async () => {
      const made = await importWorkspaceFilesAsNodes(canvas, files(), [path], at)
      void showNodes(canvas.graph, made, { gently: true })
    })

  const isDropHere = ({ dataTransfer, target }: DragEvent) =>
    active.value &&
    (target as Element).closest('.vue-flow__pane, .empty-canvas') !== null &&
    // a picture that is moved within an open text
    !(isOfDocument(dataTransfer) && (target as Element).closest('[contenteditable=true]')) &&
    dataTransfer?.types.some(type => type === 'Files' || type === ASSET_DRAG_TYPE)

  useEventListener(element, ['dragenter', 'dragover'], event => {
    if (!isDropHere(event)) return
    event.preventDefault()
    event.dataTransfer!.dropEffect = 'copy'
  })
  useEventListener(element, 'drop', event => {
    if (!isDropHere(event)) return
    event.preventDefault()
    const at = canvas.graph.screenToFlowCoordinate({ x: event.clientX, y: event.clientY })
    const asset = event.dataTransfer!.getData(ASSET_DRAG_TYPE)
    void (asset ? importAsset(asset, at) : importFiles([...event.dataTransfer!.files], at))
  })

  const isMeant = (event: Event) => active.value && isForCanvas(event, element.value)
  useEventListener(document, 'beforepaste' as 'paste', event => isMeant(event) && event.preventDefault())
  useEventListener(document, 'paste', event => {
    if (!isMeant(event)) return
    const pasted = filesOrText(pastedFiles(event), event.clipboardData?.getData('text/plain'))
    if (!pasted.length) return
    event.preventDefault()
    void pasteAt(pasted, canvas.pointer(), readOrigin(event.clipboardData))
  })

  on('quor-canvas-add-asset', ({ path }) => void (path && importAsset(path)))
  on('quor-canvas-add-reference', async ({ nodeId, accept }) => {
    const taken = inputTypes(canvas, nodeId).filter(type => !accept?.length || accept.includes(type))
    await importBeside(nodeId, taken, made => {
      connectReferences(canvas, made, nodeId)
      void showNodes(canvas.graph, [nodeId], { gently: true }) // its panel has grown
    })
    if (isFieldAwaited(nodeSelector(nodeId))) nodeEventsOf(canvas.graph, nodeId).emit('write')
  })
  on('quor-canvas-import-beside', ({ nodeId, accept, done }) =>
    importBeside(nodeId, accept, made => done?.(made.map(({ id }) => id))),
  )
  on('quor-canvas-add-character', async ({ nodeId, character, max = 0, done }) => {
    const signal = canvas.signal()
    let made: ImportedNode[] = []
    try {
      const pictures = await characterImageFiles(character, max, signal)
      const target = canvas.graph.findNode(nodeId)
      if (!target || !pictures.length) return
      await canvas.history.batch(async () => {
        made = await importReferenceFiles(canvas, pictures, { target, accepts: ['IMAGE'] })
        connectReferences(canvas, made, nodeId)
      })
    } catch (error) {
      if (!signal.aborted) showErrorToast(error, '角色图片读取失败')
    } finally {
      done?.(made.map(({ id }) => id))
    }
  })

  function on<Name extends keyof IntakeRequests>(name: Name, answer: (detail: IntakeRequests[Name]) => void) {
    useEventListener(window, name as 'message', (event: Event) => {
      if (active.value) answer((event as CustomEvent<IntakeRequests[Name]>).detail)
    })
  }

  async function importBeside(
    nodeId: string,
    accepts: ReferenceType[],
    made: (nodes: ImportedNode[]) => unknown,
  ) {
    const target = canvas.graph.findNode(nodeId)
    if (!target || !accepts.length) return
    const signal = canvas.signal()
    const chosen = await pickFiles({ accept: accepts.map(type => `${type.toLowerCase()}/*`).join() })
    if (!chosen.length || signal.aborted) return
    await importing(async () => made(await importReferenceFiles(canvas, chosen, { target, accepts })))
  }

  return {
    /** Takes what the system's clipboard holds, with its text, where no paste event brings it. */
    async pasteFiles(at: CanvasPoint, text: string) {
      const media = await readClipboardMediaFiles({ butNotOfWords: text.trim() !== '' }).catch(error => {
        if (!text.trim()) throw error
        return []
      })
      const pasted = filesOrText(media, text)
      if (!pasted.length) throw failure('剪贴板中没有可粘贴的内容')
      await pasteAt(pasted, at)
    },
  }
}

/** Plain text becomes a file too, and so a text node. */
function filesOrText(files: File[], text = '') {
  if (files.length || !text.trim()) return files
  return [new File([text], `${translateUi('粘贴文本')}.txt`, { type: 'text/plain' })]
}

const referenceTypes: ReferenceType[] = ['IMAGE', 'VIDEO', 'AUDIO']

function inputTypes({ graph }: OpenCanvas, nodeId: string) {
  const port = findPort(graph.findNode(nodeId), 'target', 'in')
  return referenceTypes.filter(type => isDataTypeCompatible(port?.dataType, type))
}
