import { computed, ref, shallowReactive, watch } from 'vue'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { TargetInputValue } from '#renderer/canvas/core/ports/data-flow'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { useNodeReferences } from '#renderer/canvas/node-kit/generation/references/use-node-references'
import { usePreviewReady } from '#renderer/canvas/node-kit/media/use-preview-ready'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { TimeRange } from '#renderer/canvas/tools/ffmpeg/audio-operation'
import { readVideoDuration } from '#renderer/canvas/tools/video/video-stills'
import { translateUi } from '#renderer/i18n'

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

export const trimmedLength = ({ trim }: Clip) => trim && trim.end - trim.start

/** The videos that are wired into the node, in the user's order, and what is kept of each. */
export function useClipTrack(context: NodeContext) {
  const { node } = context
  const graph = useCanvasGraph()
  const workspaceFiles = useCanvasService('workspaceFiles')
  const { references, remove } = useNodeReferences(context)
  /** By file. */
  const durations = shallowReactive(new Map<string, number>())
  const trims = () => (node.data.clipTrims ?? {}) as Record<string, TimeRange | undefined>

  const clips = computed(() =>
    references.value.flatMap((reference): Clip[] => {
      if (reference.dataType !== 'VIDEO' || !reference.value) return []
      const key = encodeReferenceKey(reference)
      const file = reference.value as MediaValue
      const duration = durations.get(file.url)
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
    async (path, _, onCleanup) => {
      if (!path) return
      const left = new AbortController()
      onCleanup(() => left.abort())
      const duration = await readVideoDuration(workspaceFiles().url(path), left.signal).catch(() => 0) // its item says so
      if (!left.signal.aborted) durations.set(path, duration)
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

  return {
    clips,
    selectedKey,
    selectedIndex,
    selected: computed(() => clips.value.at(selectedIndex.value)),
    ready: computed(() => clips.value.length > 0 && clips.value.every(({ duration }) => duration)),
    total: computed(() => clips.value.reduce((sum, clip) => sum + (trimmedLength(clip) ?? 0), 0)),
    ratio: computed({
      get: () => String(node.data.clipRatio ?? '16:9'),
      set: ratio => (node.data.clipRatio = ratio),
    }),
    resolution: computed({
      get: () => String(node.data.clipResolution ?? '720p'),
      set: resolution => (node.data.clipResolution = resolution),
    }),
    /** Reads the lengths also out of sight, and tries again with those that couldn't be read. */
    readDurations() {
      asked.value = true
      for (const [path, duration] of durations) if (!duration) durations.delete(path)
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
