import { useEventListener } from '@vueuse/core'
import { shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { MediaModel } from '#contracts/models/media-models'
import { wantedModel } from '#contracts/models/wanted-model'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork, type CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { useLinkedNodes } from '#renderer/canvas/editing/use-linked-nodes'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import {
  useCanvasToolActions,
  type ToolActionHandler,
} from '#renderer/canvas/node-kit/tool-actions/use-tool-action'
import {
  videoEditModels,
  videoIntentById,
  videoModelsWithMode,
  type VideoIntent,
} from '#renderer/canvas/tools/video-intents'
import { validateEditMaterials } from '#renderer/canvas/tools/video/rules/edit-material'
import { storedMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { remakeModels } from '#renderer/canvas/tools/video/rules/remake-draft'
import { translateUi } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'
import { loadMediaModels } from '#renderer/models'
import { composeEditPrompt } from './edit-node-data.ts'
import { editReferences } from './edit-references.ts'
import { prepareSegmentRemakeTool, prepareVideoEditTool } from './intent-tools.ts'
import {
  NO_MODEL,
  REMAKE_INTENT,
  SOURCE_CHANGED,
  STALE_REFERENCE,
  useEditNodes,
  VIDEO_MAKER,
} from './use-edit-nodes.ts'

export type VideoIntents = ReturnType<typeof useVideoIntents>

export type VideoIntentsOptions = {
  video: () => MediaValue | undefined
  /** The node is busy with something else. */
  disabled: () => boolean
}

/** Intents whose wishes are described in the new node itself. */
const WITHOUT_DIALOG = ['video:edit', 'video:replace-element']

/** What models can do with a node's video, for people and for agents. Each way ends in a new node that is yet to generate. */
export function useVideoIntents({ node, nodeTools }: NodeContext, { video, disabled }: VideoIntentsOptions) {
  const graph = useCanvasGraph()
  const beginWork = useCanvasWork()
  const registry = useCanvasToolActions()
  const nodes = useEditNodes(node)
  const { createLinked } = useLinkedNodes()
  const loaded = shallowRef<readonly MediaModel[]>()
  const models = () => loaded.value ?? registry.models.value
  const loadModels = async () => (loaded.value = await loadMediaModels())
  /** The intent whose dialog is open. */
  const dialog = shallowRef<VideoIntent>()
  /** The id of the intent whose node is being made. */
  const preparing = shallowRef<string>()
  const isFree = () => video() !== undefined && !disabled() && !preparing.value

  const isShown = () => node.selected && video() !== undefined
  const offer = () => isShown() && void loadModels().catch(() => {}) // without models there's nothing to offer
  watch(isShown, offer, { immediate: true })
  useEventListener(window, 'quor-media-models', offer)
  watch(
    () => video()?.url,
    () => (dialog.value = undefined),
  )

  async function prepare<Result>(
    id: string,
    make: (work: CanvasWork & { byAgent: boolean }) => Promise<Result>,
    signal?: AbortSignal,
  ) {
    if (!isFree()) throw failure(SOURCE_CHANGED, 409)
    preparing.value = id
    const unchanged = () => [video(), disabled()]
    try {
      const work = beginWork({ nodes: [node], unchanged, message: SOURCE_CHANGED, signal })
      return await make({ ...work, byAgent: signal !== undefined })
    } finally {
      preparing.value = undefined
    }
  }
  const read = (work: CanvasWork) => work.step(Promise.all([loadModels(), nodes.probeSource(work, video()!)]))

  async function remake(work: CanvasWork) {
    const [all, source] = await read(work)
    const able = remakeModels(all)
    const model = able.find(model => storedModelKey(model) === node.data.model) ?? able[0]
    if (!model) throw failure('Seedance 2.5 暂不可用，请稍后重试', 503)
    return nodes.createSegmentRemakeNode(work, model, source)
  }

  /** Where no model fits, the dialog says why. */
  async function draft(work: CanvasWork, intent: VideoIntent) {
    const [all, source] = await read(work)
    const model = videoEditModels(all).find(model => !validateEditMaterials(model, { source }))
    if (model) await nodes.createLinkedEditNode(work, { intent, model, source, prompt: '' })
    else dialog.value = intent
  }

  async function open(id: string) {
    const intent = videoIntentById(id)
    if (!intent || !isFree()) return
    if (id !== REMAKE_INTENT && !WITHOUT_DIALOG.includes(id)) return void (dialog.value = intent)
    await prepare<unknown>(id, work => (id === REMAKE_INTENT ? remake(work) : draft(work, intent))).catch(
      error => showErrorToast(error, '准备编辑节点失败'),
    )
  }

  /** A node that continues this one's video, or the end of it that another node has. */
  async function extend(sourceId = node.id) {
    const [model] = videoModelsWithMode(models(), 'extend')
    const source = graph.findNode(sourceId)
    if (!model) throw failure(NO_MODEL)
    if (!source) return
    const data = {
      label: translateUi('智能续写'),
      model: storedModelKey(model),
      mode: storedMode('extend'),
      modeChosen: true,
    }
    const made = await createLinked(source, VIDEO_MAKER, data)
    if (made.selected) await showNodes(graph, [made.id], { panelHeight: 236 })
  }

  nodeTools.register({
    ...prepareVideoEditTool,
    async execute(
      { intent: name, prompt: given, providerId, modelId, references: named = [], ...choice },
      { signal },
    ) {
      const intent = videoIntentById(`video:${name}`)!
      const requirement = given ?? translateUi(intent.prompt)
      if (dialog.value) throw failure(SOURCE_CHANGED, 409)
      if (!requirement) throw failure('请填写具体编辑要求')
      const candidates = editReferences(graph)
      const chosen = named.flatMap(
        ({ nodeId, handle }) => candidates.find(one => one.node.id === nodeId && one.handle === handle) ?? [],
      )
      if (new Set(chosen).size < named.length) throw failure(STALE_REFERENCE, 409)

      async function edit(work: CanvasWork) {
        const [all, source] = await read(work)
        const references = await Promise.all(chosen.map(reference => nodes.probe(work, reference)))
        const model = wantedModel(videoEditModels(all), { providerId, modelId })
        const prompt = composeEditPrompt(intent, requirement)
        return nodes.createLinkedEditNode(work, { ...choice, intent, model, prompt, source, references })
      }
      return { nodeId: await prepare(intent.id, edit, signal), generationStarted: false }
    },
  })
  nodeTools.register({
    ...prepareSegmentRemakeTool,
    async execute(_none, { signal }) {
      const nodeId = await prepare(REMAKE_INTENT, remake, signal)
      dialog.value = undefined
      return { nodeId, generationStarted: false }
    },
  })

  const offers = (mode: 'edit' | 'extend') => videoModelsWithMode(models(), mode).length > 0
  const remakeAvailable = () => remakeModels(models()).length > 0
  const extension: ToolActionHandler = {
    available: id =>
      videoIntentById(id) !== undefined && (id === REMAKE_INTENT ? remakeAvailable() : offers('edit')),
    run: open,
  }
  return { dialog, preparing, offers, remakeAvailable, open, extend, extension }
}
