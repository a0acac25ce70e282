/*
 * Drives the sound tools of one node: it opens a tool, analyzes silence, and turns changes into
 * new audio nodes through ffmpeg. People come in by the returned functions, agents by the two
 * registered tools, and both pass the same readiness check before they share `mode`, `cut`,
 * `analyzed` and the single media run. Opening must come first, because it sets the cuts that an
 * analysis writes to and the mode that an export reads. A change of the sound or of the disabled
 * state, or the node's deletion, aborts whatever is going on.
 */
import { ElMessage } from 'element-plus'
import { computed, reactive, ref, shallowReactive, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { nodeBox } from '#renderer/canvas/editing/placing/place-beside'
import { showMade } from '#renderer/canvas/editing/placing/show-nodes'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { startWith, type AudioCuts } from '#renderer/canvas/tools/audio/audio-edit'
import { analyzeSilenceTool, processAudioTool } from '#renderer/canvas/tools/audio/audio-tools'
import {
  analyzeSilence,
  defaultSilenceSettings,
  type AudioSilenceAnalysis,
} from '#renderer/canvas/tools/audio/silence-analysis'
import {
  runAudioOperation,
  type AudioChange,
  type TimeRange,
} from '#renderer/canvas/tools/ffmpeg/audio-operation'
import type { AudioFormat } from '#renderer/canvas/tools/ffmpeg/audio-types'
import { useMediaRun, type MadeNode } from '#renderer/canvas/tools/timed-media/use-media-run'
import { translateUi } from '#renderer/i18n'
import { isCancellation, showNodeErrorNotice, useKept } from '#renderer/kit'

export type AudioActions = ReturnType<typeof useAudioActions>
export type AudioMode = 'speed' | 'clip' | 'convert' | 'silence'

/**
 * These are functions so that each check reads the state of that moment, not the one at setup.
 */
export type AudioActionsOptions = {
  audio: () => MediaValue | undefined
  src: () => string
  /** The node is busy with something else. */
  disabled: () => boolean
}

/**
 * `settings` is the JSON text of the settings that the analysis ran with, so that resuming can put
 * them back beside its result.
 */
type Analyzed = AudioSilenceAnalysis & { settings: string }
/**
 * The analysis lies within the cuts so that both are kept, restored and forgotten together.
 */
type Cuts = AudioCuts & { analyzed?: Analyzed }

const ANALYZE_AGAIN = '原音频已变化，请重新分析'

/** What this device does to a node's sound, for people and for agents, and which of the tools is open. */
export function useAudioActions(context: NodeContext, { audio, src, disabled }: AudioActionsOptions) {
  const { node, nodeTools, nodeEvent } = context
  const graph = useCanvasGraph()
  const beginWork = useCanvasWork()
  const run = useMediaRun(context, {
    kindMissing: '请先启用音频节点插件',
    sourceChanged: '原音频已变化，请重新处理',
    nodeChanged: '画布节点已变化，请重新处理',
    notCleaned: '临时音频清理失败',
  })
  const mode = ref<AudioMode>()
  const speed = ref(1)
  /** What the editor works on; it is made anew for each such record. */
  const cut = shallowRef<{ key: symbol; cuts: Cuts }>()
  // Does nothing unless `resume` has put the kept record's own `forget` here; `open` resets it, so
  // a tool that was opened afresh can't throw away an earlier record.
  let forget = () => {}
  const silenceSettings = reactive({ ...defaultSilenceSettings })
  const analyzed = shallowRef<Analyzed>()
  const analysis = shallowRef<AbortController>()
  const working = computed(() => run.running.value || analysis.value !== undefined)
  // An aborted analysis still counts as work until its `finally` has run, so a new one can't start
  // and then have its controller cleared by the old one.
  const canBegin = () => !working.value && !disabled() && audio() !== undefined && src() !== ''

  // Starts a tool with fresh cuts and no analysis. When nothing can begin it returns without a
  // word, so callers that need a refusal have to check first.
  function open(wanted: AudioMode, ranges: TimeRange[] = []) {
    if (!canBegin()) return
    mode.value = wanted
    cut.value = { key: Symbol(), cuts: shallowReactive(startWith(ranges)) }
    forget = () => {}
    analyzed.value = undefined
  }

  /** The user goes on where they left off. */
  function resume(wanted: Exclude<AudioMode, 'convert'>) {
    if (!canBegin()) return
    // This sets the mode; the blank cuts, `forget` and analysis that it leaves are replaced below
    // by the kept ones.
    open(wanted)
    const nothing: Cuts = { ...startWith([]), analyzed: undefined }
    const kept = useKept(`${node.id} ${wanted}`, nothing, audio()!.url)
    // The kept object itself is handed on, not a copy, so what is later assigned to the cuts lands
    // in the record.
    cut.value = { key: Symbol(), cuts: kept.written }
    forget = kept.forget
    analyzed.value = kept.written.analyzed
    if (analyzed.value) Object.assign(silenceSettings, JSON.parse(analyzed.value.settings))
  }

  // Callers check that work can begin and open the silence tool first, since the result is written
  // into the current cuts. Either the tool's own controller or the caller's signal ends it.
  async function runSilenceAnalysis(signal?: AbortSignal) {
    const own = (analysis.value = new AbortController())
    // Taken before the wait, so that the stored text tells what the analysis began with even if
    // the settings are edited meanwhile.
    const settings = JSON.stringify(silenceSettings)
    analyzed.value = undefined
    try {
      const signals = AbortSignal.any(signal ? [own.signal, signal] : [own.signal])
      const work = beginWork({ nodes: [node], unchanged: audio, message: ANALYZE_AGAIN, signal: signals })
      const answer = await work.step(analyzeSilence(src(), silenceSettings, work.signal))
      // A segment may not run past the sound: with a duration of 12.3, one from 10 to 12.4 becomes
      // 10 to 12.3.
      const ranges = answer.segments.map(({ start, end }) => ({ start, end: Math.min(end, answer.duration) }))
      analyzed.value = { ...answer, settings }
      const { cuts } = cut.value!
      Object.assign(cuts, startWith(ranges), { analyzed: analyzed.value })
      // The same cuts get a new key, which makes the editor start over with the found ranges while
      // the record stays connected.
      cut.value = { key: Symbol(), cuts }
      return answer
    } finally {
      analysis.value = undefined
    }
  }

  /** A new node for each change. */
  async function runAudioAction(changes: AudioChange[], signal?: AbortSignal) {
    // The source is read once, before any wait, so all changes work on the same sound. In silence
    // mode an analysis must be present, because its revision goes along to be compared with the
    // sound.
    const source = audio()!.url
    const revision = mode.value === 'silence' ? analyzed.value!.revision : undefined
    try {
      const { outputs } = await run.start({
        source,
        kinds: ['audio'],
        signal,
        seen: revision ? { revision, changed: ANALYZE_AGAIN } : undefined,
        async make({ newFile, signal }) {
          const ffmpeg = await context.ffmpeg(signal)
          const outputs = []
          // The changes run one after another on one ffmpeg, and their order gives the numbers in
          // the labels below.
          for (const change of changes) {
            const { id, path: outputPath } = newFile('audio.m4a')
            outputs.push({
              id,
              ...(await runAudioOperation(ffmpeg, source, { ...change, outputPath }, signal)),
            })
          }
          const size = { width: 320, height: nodeBox(node, { width: 320, height: 200 }).height }
          const nodes = outputs.map(({ id, path: url, mimeType }, index): MadeNode => {
            // Three changes give pieces numbered 1, 2 and 3; a single change is named by what it
            // did.
            const suffix = changes.length > 1 ? translateUi(msg`片段 ${index + 1}`) : suffixOf(changes[0]!)
            const label = `${node.data.label || translateUi('音频')} · ${suffix}`
            return { id, kind: 'audio', media: { url, mimeType }, label, size }
          })
          return { nodes, outputs }
        },
      })
      mode.value = undefined
      return outputs
    } catch (error) {
      // After other failures the tool stays open with its cuts, so the user can try again. A
      // conversion closes in any case.
      if (isCancellation(error) || signal?.aborted || mode.value === 'convert') mode.value = undefined
      throw error
    }
  }

  // The kept cuts are forgotten only once the nodes are made, so a failed or cancelled export
  // loses none of them. Showing the new nodes isn't waited for.
  async function exportAudio(changes: AudioChange[]) {
    if (!canBegin()) return
    try {
      const made = await runAudioAction(changes)
      forget()
      void showMade(
        graph,
        node.id,
        made.map(({ id }) => id),
        { gently: true },
      )
      ElMessage.success(translateUi('已在右侧生成新的音频节点'))
    } catch (error) {
      showNodeErrorNotice(error, '音频处理失败')
    }
  }

  // Agents get an error where the user's controls just do nothing.
  function assertFree() {
    if (!canBegin()) throw failure('音频尚未就绪或正在处理', 409)
  }
  nodeTools.register({
    ...analyzeSilenceTool,
    execute(settings, { signal }) {
      assertFree()
      resume('silence') // what the user makes of it stays theirs
      // This has to follow `resume`, which may bring back older settings. The defaults go in
      // before the given values, so a setting that the agent leaves out doesn't keep what was
      // chosen earlier.
      Object.assign(silenceSettings, defaultSilenceSettings, settings)
      return runSilenceAnalysis(signal)
    },
  })
  nodeTools.register({
    ...processAudioTool,
    async execute(change, { signal }) {
      assertFree()
      if (change.action === 'speed' && !change.speed) throw failure('变速需要 speed')
      if (change.action === 'clip' && !change.segments) throw failure('截取需要 segments')
      if (change.action === 'convert' && !change.format) throw failure('转换格式需要 format')
      // Opens afresh instead of resuming, so the agent's segments don't mix with cuts that the
      // user has kept.
      open(change.action, change.segments)
      speed.value = change.speed ?? 1
      // nobody asked for the panel or the dialog, so they don't stay after a failure
      const [made] = await runAudioAction([change as AudioChange], signal).finally(
        () => (mode.value = undefined),
      )
      return { nodeId: made!.id, path: made!.path, mimeType: made!.mimeType }
    },
  })

  // Closes the tool at once, then waits for the media run to end. The analysis is only told to
  // stop; it clears itself.
  async function cancelAndWait() {
    analysis.value?.abort()
    mode.value = undefined
    await run.cancelAndWait()
  }
  watch([() => audio()?.url, disabled], cancelAndWait)
  nodeEvent.on('delete', cancelAndWait)
  nodeEvent.on('save', reason => {
    if (reason === 'reload' && working.value) throw failure('音频处理中，请完成或取消后再刷新节点', 409)
  })

  return {
    mode,
    speed,
    cut,
    silenceSettings,
    analyzed,
    analyzing: computed(() => analysis.value !== undefined),
    exporting: run.running,
    cancelling: run.cancelling,
    working,
    open: resume,
    // Opening doesn't count as work, so the export's own check still passes; if nothing can begin,
    // both calls do nothing.
    convert(format: AudioFormat) {
      open('convert')
      return exportAudio([{ action: 'convert', format }])
    },
    analyze: () =>
      canBegin() && runSilenceAnalysis().catch(error => showNodeErrorNotice(error, '静音分析失败')),
    exportAudio,
    /** Throws away what was cut. */
    forget: () => forget(),
    /** An export is stopped first, and its tool closes when all is cleaned up. */
    close: () => void (run.running.value ? run.cancel() : cancelAndWait()),
  }
}

/**
 * A speed of 1.5 gives "1.50×" and a conversion gives the format in capitals; what remains is
 * named as joined pieces.
 */
function suffixOf(change: AudioChange) {
  if (change.action === 'speed') return `${change.speed.toFixed(2)}×`
  return change.action === 'convert' ? change.format.toUpperCase() : translateUi('拼接')
}
