/*
 * Keeps a video node's stored settings within the rules of its model and tells whether they can be
 * ordered. References and stored fields are read into a computed set-up, from which notices,
 * readiness and the price key follow. A watcher runs the other way: when the model, the mode, the
 * settings or the inputs change, it fits the settings and writes them back to the node's data. For
 * a storyboard shot it also remembers the length that was wanted before a model shortened or
 * stretched it. A connection guard limits the pictures of frame modes.
 */
import { ElMessage } from 'element-plus'
import { computed, watch } from 'vue'
import { msg } from '#contracts/i18n/message'
import { sameJson } from '#contracts/json'
import { bindingOf, KEYFRAME_RELATION } from '#creative-core/storyboard/storyboard-bindings'
import { useCanvasGraph, type CanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { findPort } from '#renderer/canvas/core/ports/node-ports'
import { isDataTypeCompatible } from '#renderer/canvas/core/ports/typed-values'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import { useMediaModels } from '#renderer/canvas/node-kit/generation/models/use-media-models'
import { promptWithTexts } from '#renderer/canvas/node-kit/generation/prompt-text'
import type { NodeReferences } from '#renderer/canvas/node-kit/generation/references/use-node-references'
import { storedMediaPixels } from '#renderer/canvas/node-kit/media/media-size'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { GenerationClient } from '#renderer/generation'
import { translateUi } from '#renderer/i18n'
import { fitSettings } from './fit-settings.ts'
import { hasUsableResolution, isPromptOptional, setupNotices } from './setup-notices.ts'
import { isFrameMode } from './video-modes.ts'
import { quoteSignature } from './video-order.ts'
import {
  referenceOf,
  settingFields,
  videoInputs,
  type VideoGenerationNodeData,
  type VideoInputs,
  type VideoSettings,
} from './video-settings.ts'
import { videoSetup } from './video-setup.ts'

export type VideoNodeSettings = ReturnType<typeof useVideoSettings>

/** The node's model and settings, kept within the model's rules, and what still keeps them from being ordered. */
export function useVideoSettings(
  { node, nodeEvent }: NodeContext,
  data: VideoGenerationNodeData,
  references: NodeReferences,
  client: GenerationClient,
) {
  const list = useMediaModels(node, client, 'video')
  const { model } = list
  const graph = useCanvasGraph()
  const inputs = computed<VideoInputs>(() => ({
    ...videoInputs(references.references.value, id => storedMediaPixels(graph.findNode(id)?.data ?? {})),
    shot: shotOf(graph, node),
  }))
  const own = () => Object.fromEntries(settingFields.map(field => [field, data[field]])) as VideoSettings
  const setup = computed(() => model.value && videoSetup(model.value, own(), inputs.value))

  /** Writes only what differs. */
  function store(settings: VideoSettings) {
    for (const field of settingFields)
      if (!sameJson(data[field], settings[field])) Object.assign(data, { [field]: settings[field] })
  }
  // Storing changes what is watched, so this can run again on its own result; it comes to rest
  // because fitting fitted settings changes nothing. It must not become immediate: wantedBefore is
  // declared further down and isn't initialised until the set-up function gets there.
  watch(
    [model, () => data.mode, () => JSON.stringify([own(), inputs.value])],
    ([chosen, mode, state], [modelBefore, modeBefore, stateBefore]) => {
      if (!chosen) return
      // Keys are compared instead of objects, so a new object for the same model is no switch.
      const isSwitched =
        modelBefore && (storedModelKey(modelBefore) !== storedModelKey(chosen) || mode !== modeBefore)
      // A model that appears where there was none counts as loaded, whatever else changed with it.
      const occasion = isSwitched ? 'switched' : modelBefore && state !== stateBefore ? 'changed' : 'loaded'
      // Only a shot that has a length goes on to the bookkeeping of wanted and given seconds.
      if (!inputs.value.shot || !data.duration)
        return store(fitSettings(chosen, own(), inputs.value, occasion))
      // another model may make all of what the last one couldn't
      const duration = isSwitched ? wantedBefore(data.duration) : data.duration
      store(fitSettings(chosen, { ...own(), duration }, inputs.value, occasion))
      // Compares with data.duration as store has just left it. If 30 s were wanted and 8 given, a
      // later cut to 5 finds 8 as the last given length and so still records 30 as wanted. A
      // switch then tries 30 again, and the record goes if the new model can make it. A length set
      // by hand matches no given one and becomes the new wish.
      if (duration !== data.duration)
        data.fittedDuration = { wanted: wantedBefore(duration), given: data.duration }
      else if (isSwitched) delete data.fittedDuration
    },
  )

  /** The length may give way more than once. */
  const wantedBefore = (seconds: number) =>
    data.fittedDuration?.given === seconds ? data.fittedDuration.wanted : seconds

  nodeEvent.on('canConnect', (connection, { nodes, edges }) => {
    const { parameterRules: rules, referenceLimits: { image: most = 0 } = {} } = model.value ?? {}
    // The limit matters only where frames and references may be sent together; any other
    // connection passes here.
    if (connection.targetHandle !== 'in' || !rules?.framePlusReferences || !most || !isFrameMode(data.mode))
      return true
    // The new connection is counted along with those already there. An output that is wired twice
    // has the same key and counts once.
    const pictures = [...edges.filter(({ target }) => target === node.id), connection]
      .filter(({ source, sourceHandle }) => {
        const port = findPort(
          nodes.find(({ id }) => id === source),
          'source',
          sourceHandle,
        )
        return isDataTypeCompatible(port?.dataType, 'IMAGE')
      })
      .map(({ source, sourceHandle }) => JSON.stringify([source, sourceHandle]))
    const keyframes = new Set(data.keyframes?.map(({ reference }) => reference))
    // Pictures placed as keyframes are not counted, which works only while a keyframe's reference
    // is written exactly like the keys above. With a limit of 3, four pictures pass if one of them
    // is a keyframe.
    if (new Set(pictures).difference(keyframes).size <= most) return true
    ElMessage.warning({ message: translateUi(msg`首尾帧和参考图最多支持 ${most} 张图片`), grouping: true })
    return false
  })

  /** As it is sent. */
  const prompt = computed(() => promptWithTexts(data.prompt, references.references.value))
  const notices = computed(() => setup.value && setupNotices(setup.value))
  const promptOptional = computed(() => setup.value !== undefined && isPromptOptional(setup.value))
  const hasAllContent = () => references.references.value.every(({ value }) => value !== undefined)
  const ready = computed(() => {
    // Notices exist whenever the set-up does, as they are computed from it.
    if (!setup.value?.fits || notices.value!.frames || notices.value!.ratio) return false
    return (
      (prompt.value !== '' || promptOptional.value) && hasAllContent() && hasUsableResolution(setup.value)
    )
  })

  return {
    ...list,
    inputs,
    own,
    store,
    setup,
    prompt,
    promptOptional,
    hasAllContent,
    notices,
    ready,
    priceKey: () => (setup.value ? quoteSignature(setup.value) : ''),
  }
}

function shotOf({ edges }: CanvasGraph, node: GraphNode) {
  // Outside a storyboard there is no shot at all. A bound node without a keyframe edge still
  // yields an object, so it counts as a shot that has no first picture.
  if (!bindingOf(node)) return
  const frame = edges.value.find(
    ({ target, data }) => target === node.id && data?.relation === KEYFRAME_RELATION,
  )
  return {
    firstFrame: frame && referenceOf({ source: frame.source, sourceHandle: frame.sourceHandle! }),
  }
}
