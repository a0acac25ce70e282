import { computed, nextTick, onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import { promptModelFromText, promptModelToText, type PromptModel } from '#creative-core/prompt-model'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { isActiveNode } from '#renderer/canvas/core/graph/document-views'
import { copyData } from '#renderer/canvas/core/graph/stored-records'
import { watchPrompts } from '#renderer/canvas/core/history/prompt-steps'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork, type CanvasWorkOptions } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { forgetOthersJob } from '#renderer/canvas/node-kit/generation/job/open-job'
import { useConflictEnd } from '#renderer/canvas/node-kit/generation/job/use-conflict-end'
import { promptWithTexts } from '#renderer/canvas/node-kit/generation/prompt-text'
import type { NodeReferences } from '#renderer/canvas/node-kit/generation/references/use-node-references'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { VideoNodeSettings } from '#renderer/canvas/nodes/video-generation/settings/use-video-settings'
import { sentFile } from '#renderer/canvas/nodes/video-generation/settings/video-order'
import type { VideoGenerationNodeData } from '#renderer/canvas/nodes/video-generation/settings/video-settings'
import type { RemakeRange } from '#renderer/canvas/tools/video/rules/remake-draft'
import type { GenerationClient } from '#renderer/generation'
import { translateUi } from '#renderer/i18n'
import type { RemakeStart } from './generate-parts.ts'
import { normalizeRemakeRanges } from './remake-ranges.ts'
import {
  contentFingerprint,
  hasAllOutputs,
  isUnfinished,
  partInFlight,
  takesWords,
  whatIsReady,
  type RemakeConfiguration,
} from './remake-run.ts'
import { RECONFIRM, type RemakeWork } from './remake-work.ts'
import { layoutSegmentPrompt } from './segment-prompt.ts'
import { useRemakeJob } from './use-remake-job.ts'
import { useRemakeQuote } from './use-remake-quote.ts'

export type SegmentRemakeOptions = {
  context: NodeContext
  data: VideoGenerationNodeData
  references: NodeReferences
  settings: VideoNodeSettings
  client: GenerationClient
  /** Makes the merged video the node's own. */
  show: (result: MediaValue) => void
}

/** For a node with a draft: has its ranges made anew, each at a price that was agreed to, and puts them back. */
export function useSegmentRemake({
  context,
  data,
  references,
  settings,
  client,
  show,
}: SegmentRemakeOptions) {
  const { node } = context
  const graph = useCanvasGraph()
  const beginCanvasWork = useCanvasWork()
  const files = useCanvasService('workspaceFiles')
  const save = useCanvasService('persistCanvasTaskBinding')
  const takeStored = useCanvasService('takeStoredCanvas')
  const arrive = useCanvasService('arriveOnCanvas')
  const recordAside = useCanvasService('recordAside')
  const run = () => data.segmentRemakeRun
  for (const { taskRequestId } of run()?.parts ?? []) forgetOthersJob(taskRequestId)
  const admitting = ref(false)
  const status = ref('')
  const job = useRemakeJob(context, {
    data,
    modelId: () => settings.model.value?.modelId ?? '',
    status,
    cancel: () => stop.abort(),
  })
  const running = job.run.generating
  /** What the user is being asked to pay. */
  const question = shallowRef<{ count: number; points: number; answer: (agreed: boolean) => void }>()
  const isBusy = () => question.value !== undefined || running.value
  const locked = computed(() => isBusy() || isUnfinished(run()))
  const wordsLocked = computed(() => isBusy() || !takesWords(run()))
  let stop = new AbortController()
  onScopeDispose(() => question.value?.answer(false))

  const configuration = computed((): RemakeConfiguration | undefined => {
    if (!settings.setup.value) return undefined
    const { parameters, generateAudio, images, inputs } = settings.setup.value
    const request = {
      model: data.model,
      // connected texts stand before the first range, and so are meant for all of them
      prompt: [promptWithTexts('', references.references.value), data.prompt].filter(Boolean).join('\n\n'),
      ratio: data.ratio || 'adaptive',
      resolution: data.resolution,
      parameters,
      generateAudio,
      images: images.map(sentFile),
      videos: inputs.video.map(sentFile),
      audios: inputs.audio.map(sentFile),
    }
    return {
      draft: copyData(data.segmentRemakeDraft!),
      request,
      audio: data.segmentRemakeAudio ?? 'original',
    }
  })

  function beginWork(options: CanvasWorkOptions): RemakeWork {
    const work = beginCanvasWork({ nodes: [node], message: '画布节点已变化，请重新操作', ...options })
    return {
      ...work,
      ...{ graph, nodeId: node.id, data, client, model: settings.model.value!, files: files() },
      ffmpeg: () => context.ffmpeg(work.signal),
      persist: () => work.step(save(node.id)),
    }
  }

  const quotes = useRemakeQuote({
    data,
    configuration: () => configuration.value,
    referenceHistory: references.history,
    running: () => running.value,
    wanted: () => isActiveNode(graph, node) && !running.value && !admitting.value,
    beginWork: signal => beginWork({ signal }),
  })

  /** The user is asked before anything new is paid for; an agent, which has a signal, has asked already. */
  async function generate({ signal, expectedPoints }: { signal?: AbortSignal; expectedPoints?: number }) {
    if (admitting.value) throw failure('视频正在生成，请等待完成', 409)
    admitting.value = true
    try {
      if (!wordsLocked.value) await beginWork({ signal }).step(references.preparePrompt())
      await quotes.refresh()
      if (quotes.isDone.value) return { status: 'ready', started: false }
      const price = quotes.current()
      // what is under way can be fetched without a price
      if (!settings.model.value || (!price && !partInFlight(run())))
        throw failure(quotes.error.value || '请选择重拍片段并等待报价')
      if (!signal && price?.offers.size && !(await ask(price.offers.size, price.points)))
        return { status: 'idle', started: false }
      if (quotes.current() !== price) throw failure(RECONFIRM, 409)
      if (expectedPoints !== undefined && expectedPoints !== price?.points)
        throw failure('模型价格刚刚发生变化，请重新询价后再提交', 409)
      signal?.throwIfAborted()
      if (job.deleting.value) throw failure('节点正在删除', 409)
      start(price?.offers ?? new Map(), quotes.key)
      return { status: 'generating' }
    } finally {
      admitting.value = false
    }
  }

  function ask(count: number, points: number) {
    const { promise, resolve: answer } = Promise.withResolvers<boolean>()
    question.value = { count, points, answer }
    return promise.finally(() => (question.value = undefined))
  }

  /** The run whose merge has failed in this body: when to try again is up to the user. */
  let unmerged: string | undefined

  /** `settings` are what was agreed to, where something is to be ordered. */
  function start(agreed: RemakeStart['agreed'], settings?: Readonly<Ref<string>>) {
    const { signal } = (stop = new AbortController())
    const unchanged = () => [settings?.value, run() && contentFingerprint(run()!)]
    const work = beginWork({ signal, unchanged, message: RECONFIRM })
    async function remakeAll() {
      if (!settings) job.run.hear({ type: 'told', phase: 'confirming' })
      try {
        const { generateParts } = await work.step(import('./generate-parts.ts'))
        await generateParts(work, {
          agreed,
          takeStored,
          show: result => arrive(() => show(result)),
          // a closed canvas leaves its jobs running; the user's own stop cancels them
          shouldCancel: () => signal.aborted,
          onStatus: (phase, _percent, message) => job.run.hear({ type: 'told', phase, message }),
          tell: text => (status.value = translateUi(text)),
        })
      } catch (error) {
        if (hasAllOutputs(run())) unmerged = run()!.id
        throw error
      }
    }
    void job.run
      .run(remakeAll)
      .catch(error => job.tell(error, '片段重拍失败'))
      .finally(() => (status.value = ''))
  }

  /** Fetches what is paid for, and merges once all of it is there. That costs nothing, so nobody is asked. */
  async function goOn() {
    const isUnmerged = isUnfinished(run()) && !run()!.result && run()!.id !== unmerged
    if (isUnmerged && !isBusy() && !admitting.value) start(new Map())
  }
  const goOnQuietly = () => void goOn().catch(() => {}) // the canvas closes: its next body does it
  useConflictEnd(job.run, () => {
    unmerged = undefined
    goOnQuietly()
  })
  void nextTick(goOnQuietly) // the page that ordered it may have gone
  // the main process writes what it has fetched into the canvas file, from where it comes at any time
  watch(() => hasAllOutputs(run()) && !isBusy() && !admitting.value, goOnQuietly)

  function setPrompt(prompt: PromptModel) {
    const { ranges, source } = data.segmentRemakeDraft!
    const key = encodeReferenceKey({ source: source.nodeId, sourceHandle: source.handle })
    const video = references.mentions.value.find(({ id }) => id === key)
    data.promptModel = layoutSegmentPrompt(prompt, ranges, video && { ...video, kind: 'reference' })
    data.prompt = promptModelToText(data.promptModel)
  }

  /** The words of a range go with it, and come back with it, but not over others that were written since. */
  function recordRemoval(other: Pick<typeof data, 'prompt' | 'promptModel'> & { ranges: RemakeRange[] }) {
    // the node itself may have gone and come back
    const present = () => graph.findNode(node.id)?.data as VideoGenerationNodeData | undefined
    const isLocked = () => isUnfinished(present()?.segmentRemakeRun)
    let isWritten = watchPrompts(graph, [node.id])
    function exchange() {
      if (isLocked()) throw failure('重拍任务处理中，请先取回原任务', 409)
      const data = present()!
      const { prompt, promptModel, segmentRemakeDraft } = data
      // over an agent's removal lies a step with the words alone
      if (isWritten() && prompt !== other.prompt) return
      const { ranges, ...words } = other
      other = { prompt, promptModel, ranges: segmentRemakeDraft!.ranges }
      segmentRemakeDraft!.ranges = ranges
      Object.assign(data, words)
      isWritten = watchPrompts(graph, [node.id])
    }
    recordAside(exchange, { nodeId: node.id, isLocked })
  }

  return {
    job: { ...job, generate },
    quotes,
    refresh: quotes.refresh,
    question,
    locked,
    /** The words can be changed for longer than the rest. */
    wordsLocked,
    setPrompt,
    /** Fails where they can't be remade; none are fine. */
    setRanges(ranges: readonly RemakeRange[]) {
      if (locked.value) return
      const draft = data.segmentRemakeDraft!
      const { prompt, promptModel } = data
      const former = { prompt, promptModel, ranges: draft.ranges }
      draft.ranges = ranges.length ? normalizeRemakeRanges(ranges, draft.source.duration) : []
      setPrompt(promptModel.length ? promptModel : promptModelFromText(prompt))
      const isKept = ({ id }: RemakeRange) => draft.ranges.some(range => range.id === id)
      if (!former.ranges.every(isKept)) recordRemoval(former)
    },
    ready: computed(
      () =>
        Boolean(configuration.value?.draft.ranges.length) &&
        !admitting.value &&
        !quotes.estimating.value &&
        !quotes.isDone.value,
    ),
    /** What went wrong stands on the node; here, what can be done about it goes first. */
    notice: computed(() => {
      const ready = running.value ? '' : translateUi(whatIsReady(run()))
      return (
        quotes.error.value ||
        status.value ||
        (hasAllOutputs(run()) && ready) ||
        job.run.problem.value?.text ||
        run()?.parts.find(({ error }) => error)?.error ||
        (!running.value && partInFlight(run())
          ? translateUi('原任务尚未确认，请继续取回，不会重新生成。')
          : ready)
      )
    }),
    /** With all clips there, the other sound costs nothing. */
    canChooseSound: computed(() => !running.value && (!locked.value || hasAllOutputs(run()))),
    sendLabel: computed(() => {
      if (hasAllOutputs(run()) && run()!.phase !== 'complete') return '拼回原视频'
      return run()?.parts.some(({ state }) => state === 'failed') ? '重试失败片段' : '生成视频'
    }),
  }
}
