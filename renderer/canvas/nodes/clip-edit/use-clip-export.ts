/*
 * Renders the clips of a track into one film, shows it as the node's video output and then clears
 * away the film before it. `start` records a run and launches it without waiting; the run takes a
 * snapshot of the track, encodes to a file of its own and swaps the output only on success.
 * `latest` holds the state that the interface, the agents and the node's events read. Its record
 * is replaced, not altered, and comparing records keeps a run that was stopped from changing the
 * state afterwards.
 */
import { computed, nextTick, shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import { isWithin } from '#contracts/workspace/workspace-path'
import { isFileUsed } from '#creative-core/canvas-cleanup'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { readFileUsers } from '#renderer/canvas/editing/file-users'
import { exportClipEdit } from '#renderer/canvas/tools/ffmpeg/clip-export'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { describeError, showNodeErrorNotice } from '#renderer/kit'
import type { ClipTrack } from './use-clip-track.ts'

export type ClipExport = ReturnType<typeof useClipExport>

type ExportRun = {
  status: 'running' | 'succeeded' | 'failed' | 'cancelled'
  stop: AbortController
  startedAt: number
  finishedAt?: number
  error?: string
}

/** Makes the node's film from its track, one run at a time. The film before it stays until the new one is there. */
export function useClipExport({ node, outputs, nodeEvent, ffmpeg }: NodeContext, track: ClipTrack) {
  const beginWork = useCanvasWork()
  const workspaceFiles = useCanvasService('workspaceFiles')
  const saveCanvas = useCanvasService('persistCanvasTaskBinding')
  const canvasAssetNodes = useCanvasService('canvasAssetNodes')
  const canvasList = useCanvasService('canvasList')
  const result = computed(() => outputs.video?.value as MediaValue | undefined)
  const latest = shallowRef<ExportRun>()
  const running = computed(() => latest.value?.status === 'running')
  const percent = shallowRef(0)
  let ended = Promise.resolve()

  // Works only while `run` is still the latest record. After `stop` has put a cancelled copy in
  // its place, the aborted run's own call finds no match, so the status stays cancelled.
  function finish(run: ExportRun | undefined, status: ExportRun['status'], error?: string) {
    if (run && latest.value === run) latest.value = { ...run, status, error, finishedAt: Date.now() }
  }

  async function runClipExport(run: ExportRun) {
    const files = workspaceFiles()
    // The start time in the name gives the run a file of its own, so the previous film isn't
    // overwritten while this one is made.
    const url = `${nodeAssetFolder(node.id)}/edit-${run.startedAt}.mp4`
    const previous = result.value?.url
    // Track, ratio and resolution are read before the first wait, so later edits don't reach this
    // run. `start` has checked that the track is ready, which means that each clip has a length
    // and therefore a trim.
    const cut = track.cut.value
    const inputs = track.clips.value.map(({ file, duration, trim }) => ({
      path: file.url,
      duration,
      ...trim!,
    }))
    const [ratio, resolution] = [track.ratio.value, track.resolution.value]
    try {
      const { step, signal } = beginWork({ nodes: [node], signal: run.stop.signal })
      // A share of 0.376 shows as 37. A run that is no longer the latest doesn't move the number.
      const onProgress = (share: number) => latest.value === run && (percent.value = Math.floor(share * 100))
      await step(exportClipEdit(await ffmpeg(signal), inputs, ratio, resolution, url, { signal, onProgress }))
    } catch (error) {
      const told = describeError(error, '剪辑失败')
      finish(run, told ? 'failed' : 'cancelled', told?.message)
      showNodeErrorNotice(error, '剪辑失败')
      return files.discard(url).catch(() => undefined) // most runs that fail have written nothing
    }
    outputs.video = { dataType: 'VIDEO', value: { url, mimeType: 'video/mp4' } }
    // This is the cut from the start of the run: if the track was edited during the export, the
    // new film counts as outdated right away.
    node.data.exportedCut = cut
    finish(run, 'succeeded')
    if (previous) await removeUnused(previous).catch(() => undefined) // in doubt it stays
  }

  /** A duplicate of this node may show the same film, and so may a video node that was set to it. */
  async function removeUnused(path: string) {
    // A film outside this node's own folder is left alone.
    if (!isWithin(path, nodeAssetFolder(node.id))) return
    await nextTick()
    // The new output is saved before the search for users, so that the stored canvas doesn't still
    // name the old film on this node's behalf.
    await saveCanvas()
    const files = workspaceFiles()
    const open = canvasList.value.map(({ id }) => ({
      path: id,
      nodes: canvasAssetNodes(id).filter(other => other.id !== node.id),
    }))
    const { entries } = await files.list()
    if (!(await isFileUsed(path, await readFileUsers(files, entries, open)))) await files.discard(path)
  }

  function stop() {
    if (!running.value) return false
    latest.value!.stop.abort()
    // Marked at once, without waiting for the encoder to give up, so `running` is false as soon as
    // this returns.
    finish(latest.value, 'cancelled')
    return true
  }

  nodeEvent.on('leave', () => (running.value ? 'free' : undefined))
  // With a run under way this gives a promise that settles after its partial file has been
  // discarded; otherwise it gives false.
  nodeEvent.on('delete', () => stop() && ended)
  nodeEvent.on('save', reason => {
    if (reason === 'reload' && running.value) throw failure('视频正在导出，请完成后再刷新节点', 409)
    if (reason === 'close' && running.value)
      throw failure('节点正在处理任务，请等它完成或先取消。', 409, { isUnfinished: true })
  })

  return {
    result,
    running,
    /** How much of the film is made. */
    percent,
    /** The cut has changed since the film was made. */
    outdated: computed(() => {
      // While lengths are loading the cut is an empty text, and that doesn't count as a change.
      const [made, now] = [node.data.exportedCut, track.cut.value]
      return Boolean(result.value && made && now) && made !== now
    }),
    start() {
      if (running.value || !track.ready.value) return
      percent.value = 0
      // Set before the run is launched, so a second call in the same moment is turned away.
      latest.value = { status: 'running', stop: new AbortController(), startedAt: Date.now() }
      ended = runClipExport(latest.value)
    },
    /** Whether one was running. */
    stop,
    /** As agents read it. */
    status() {
      // Without an end time the present is used, so the elapsed time grows during a run: started
      // at 1000 and asked at 4500, it is 3500. Before the first run there are no times at all.
      const { status = 'idle', startedAt, finishedAt = Date.now(), error } = latest.value ?? {}
      const times = startedAt && {
        startedAt: new Date(startedAt).toISOString(),
        elapsedMs: finishedAt - startedAt,
      }
      const output = result.value
        ? { path: result.value.url, mimeType: result.value.mimeType || 'video/mp4' }
        : null
      return { status, ...times, ...(error && { error }), output }
    },
  }
}
