import { computed, ref, shallowReactive, watch } from 'vue'
import { lastSegment } from '#contracts/workspace/workspace-path'
import type { Size } from '#renderer/canvas/core/graph/box'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { TargetInputValue } from '#renderer/canvas/core/ports/data-flow'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { useNodeReferences } from '#renderer/canvas/node-kit/generation/references/use-node-references'
import { usePreviewReady } from '#renderer/canvas/node-kit/media/use-preview-ready'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { TimeRange } from '#renderer/canvas/tools/ffmpeg/audio-operation'
import { frameAround, scaleClipOutput } from '#renderer/canvas/tools/ffmpeg/clip-size'
import { readVideoMeasures } from '#renderer/canvas/tools/video/video-stills'
import { translateUi } from '#renderer/i18n'
import { untilNextRun } from '#renderer/kit'

export type ClipTrack = ReturnType<typeof useClipTrack>

/** A connected video. Its length, and so perhaps its trim, is absent until it has been read; 0 where it can't be. */
export type Clip = {
  key: string
  reference: TargetInputValue
  file: MediaValue
  label: string
  duration: number | undefined
  trim: TimeRange | undefined
}

/** What a clip that can't be read counts as; its item says so. */
const UNREADABLE = { duration: 0, width: 0, height: 0 }

export const trimmedLength = ({ trim }: Clip) => trim && trim.end - trim.start

/** The videos that are wired into the node, in the user's order, and what is kept of each. */
export function useClipTrack(context: NodeContext) {
  const { node } = context
  const graph = useCanvasGraph()
  const workspaceFiles = useCanvasService('workspaceFiles')
  const { references, remove } = useNodeReferences(context)
  /** By file. */
  const measures = shallowReactive(new Map<string, Size & { duration: number }>())
  const trims = () => (node.data.clipTrims ?? {}) as Record<string, TimeRange | undefined>

  const clips = computed(() =>
    references.value.flatMap((reference): Clip[] => {
      if (reference.dataType !== 'VIDEO' || !reference.value) return []
      const key = encodeReferenceKey(reference)
      const file = reference.value as MediaValue
      const duration = measures.get(file.url)?.duration
      const label = graph.findNode(reference.source)?.data.label || translateUi('视频')
      return [{ key, reference, file, label, duration, trim: fitted(trims()[key], duration) }]
    }),
  )

  const previewReady = usePreviewReady(node)
  const asked = ref(false)
  watch(
    () =>
      (previewReady.value || asked.value) &&
      clips.value.find(({ duration }) => duration === undefined)?.file.url,
    async path => {
      if (!path) return
      const signal = untilNextRun()
      const found = await readVideoMeasures(workspaceFiles().url(path), signal).catch(() => UNREADABLE)
      if (!signal.aborted) measures.set(path, found)
    },
    { immediate: true },
  )

  const selectedKey = ref('')
  const selectedIndex = computed(() =>
    Math.max(
      0,
      clips.value.findIndex(({ key }) => key === selectedKey.value),
    ),
  )

  const ratio = computed({
    get: () => String(node.data.clipRatio ?? '16:9'),
    set: ratio => (node.data.clipRatio = ratio),
  })
  const resolution = computed({
    get: () => String(node.data.clipResolution ?? '720p'),
    set: resolution => (node.data.clipResolution = resolution),
  })
  const ready = computed(() => clips.value.length > 0 && clips.value.every(({ duration }) => duration))

  return {
    clips,
    selectedKey,
    selectedIndex,
    selected: computed(() => clips.value.at(selectedIndex.value)),
    ready,
    total: computed(() => clips.value.reduce((sum, clip) => sum + (trimmedLength(clip) ?? 0), 0)),
    ratio,
    resolution,
    /** The size that the film will have. */
    filmSize: computed(() => {
      if (!ready.value) return
      const sizes = clips.value.map(({ file }) => measures.get(file.url)!)
      return scaleClipOutput(frameAround(sizes, ratio.value), resolution.value)
    }),
    /** All that the film is made of, as one text; empty until the lengths are known. */
    cut: computed(() => {
      if (!ready.value) return ''
      // a copy of the canvas has its files in other folders, and a video's very end isn't read to the same digit each time
      const parts = clips.value.map(({ file, trim, duration }) => [
        lastSegment(file.url),
        trim!.start.toFixed(2),
        trim!.end < duration! && trim!.end.toFixed(2),
      ])
      return JSON.stringify([ratio.value, resolution.value, parts])
    }),
    /** Reads the lengths also out of sight, and tries again with those that couldn't be read. */
    readDurations() {
      asked.value = true
      for (const [path, { duration }] of measures) if (!duration) measures.delete(path)
    },
    setTrims: (changed: Record<string, TimeRange>) => void (node.data.clipTrims = { ...trims(), ...changed }),
    /** Lets a clip change places with the one before it or after it. */
    move({ key }: Clip, by: -1 | 1) {
      const other = clips.value[clips.value.findIndex(clip => clip.key === key) + by]
      if (!other) return
      const keys = references.value.map(encodeReferenceKey)
      const [from, to] = [keys.indexOf(key), keys.indexOf(other.key)]
      selectedKey.value = key
      references.value = references.value.with(from, references.value[to]!).with(to, references.value[from]!)
    },
    remove: ({ reference }: Clip) => remove(reference),
  }
}

/** A stored trim within the video that is there now; all of it where none is stored, or nothing of it is left. */
function fitted(trim: TimeRange | undefined, duration: number | undefined) {
  if (!duration) return trim
  return trim && trim.start < duration
    ? { start: trim.start, end: Math.min(trim.end, duration) }
    : { start: 0, end: duration }
}
