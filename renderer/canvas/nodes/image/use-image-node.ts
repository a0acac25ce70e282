/*
 * Joins the media intake, the picture tools and the generation job of one image node into a single
 * object that its view and the region order share. One busy state runs through all three: the
 * intake counts a generating or pending job as work, and the tools count both the intake and the
 * job. The `ordering` slot starts empty and `useRegionOrder` fills it; until then the job sees an
 * empty model id and an agent cannot start an inpaint. Which tool is open decides the region on
 * offer: a redraw for inpaint marks, nothing for other marks, an outpaint when there are no marks.
 */
import { useObjectUrl } from '@vueuse/core'
import { computed, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import { useNodeJob } from '#renderer/canvas/node-kit/generation/job/use-node-job'
import {
  imageFrameSize,
  knownMediaSize,
  storedMediaPixels,
  storeMediaPixels,
} from '#renderer/canvas/node-kit/media/media-size'
import { useImagePixels } from '#renderer/canvas/node-kit/media/use-image-pixels'
import { useMediaNode } from '#renderer/canvas/node-kit/intake/use-media-node'
import { useMediaUrl } from '#renderer/canvas/node-kit/media/use-media-url'
import { usePreviewReady } from '#renderer/canvas/node-kit/media/use-preview-ready'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { RegionKind } from '#renderer/canvas/tools/image-tools/marks/marks'
import type { RegionConfig } from '#renderer/canvas/tools/image-tools/picture'
import { usePictureTools } from '#renderer/canvas/tools/image-tools/use-picture-tools'
import { useGenerationClient } from '#renderer/generation'
import { showErrorToast } from '#renderer/kit'
import { cancelInpaintTool, generateInpaintTool } from './region-functions.ts'
import { outpaintRegion, redrawRegion } from './region-sources.ts'

/** What the bar below the node tells it, for as long as it is there. */
export type RegionOrdering = {
  modelId: () => string
  regionEdit: () => RegionKind | null | undefined
  /** For an agent. Gives the id of the job. */
  start: (signal: AbortSignal) => Promise<string>
}

export type ImageNode = ReturnType<typeof useImageNode>

/** The picture that a node holds: how it comes in, what is shown of it, and the job that paints a region of it anew. */
export function useImageNode(context: NodeContext) {
  const { node, nodeEvent, nodeTools } = context
  const client = useGenerationClient()
  // Must stay shallow: a deep ref would hand back a reactive proxy, and the `ordering.value ===
  // own` test that clears the slot in `useRegionOrder` would then fail.
  const ordering = shallowRef<RegionOrdering>()
  const job = useNodeJob(context, {
    kind: 'image',
    client,
    onlyBound: true,
    modelId: () => ordering.value?.modelId() ?? '',
    // `picture` is declared further down, so this has to be a closure that runs after setup;
    // reading it right here would throw.
    applied: () => picture.dismiss(),
  })
  const generating = () => job.run.generating.value || job.pending.value

  const media = useMediaNode(context, 'image', {
    working: generating,
    uploaded(stored) {
      if (generating()) throw failure('图片处理中，请稍后重试', 409)
      // Read before `show` and written back after it, so the known size does not depend on what
      // `show` leaves in the node's data.
      const pixels = storedMediaPixels(node.data) // of the same file, which is on the screen already
      media.show(stored)
      if (pixels) storeMediaPixels(node.data, pixels)
    },
  })
  const { media: image, entry, uploading } = media
  useImagePixels(node, () => image.value?.url)

  /** What the next redraw begins with. */
  const erasing = shallowRef<RegionConfig>()
  const picture = usePictureTools(context, {
    client,
    image: () => image.value,
    busy: (): boolean => media.busy.value || generating(),
    regionEdit: () => ordering.value?.regionEdit(),
    inpaintAllowed: () => true,
    prepareErase: config => (erasing.value = config),
  })
  const redrawing = computed(() => picture.tool.value?.marks?.mode === 'inpaint')
  // Leaving the redraw tool drops the erase settings, so that the next redraw does not begin with
  // those of the last one.
  watch(redrawing, now => now || (erasing.value = undefined))
  const region = computed(() => {
    if (redrawing.value) return redrawRegion(picture, erasing.value)
    return picture.tool.value?.marks ? undefined : outpaintRegion(picture)
  })

  nodeTools.register({
    ...generateInpaintTool,
    async execute(_, { signal }) {
      if (media.busy.value || job.run.generating.value) throw failure('图片处理中，请稍后重试', 409)
      // What an earlier job yields is the answer, and no new job starts then. This comes before
      // the check of `ordering`, so an earlier result can be had while no bar is there. A pending
      // job is not refused above, which lets it get this far.
      const earlier = await job.takeEarlier()
      if (earlier) return earlier
      if (!ordering.value) throw failure('请先进入局部重绘', 409)
      return { status: 'generating', requestId: await ordering.value.start(signal) }
    },
  })
  nodeTools.register({
    ...cancelInpaintTool,
    execute() {
      // Read before `cancel`, which may change it. The cancellation is not awaited, so the answer
      // says that it was asked for, not that it is done.
      const cancellationRequested = job.run.generating.value
      if (cancellationRequested) void job.cancel()
      return { cancellationRequested }
    },
  })
  // not for the job's own save, which binds it
  nodeEvent.on('save', reason => {
    if (reason === 'reload' && (job.run.generating.value || picture.working.value))
      throw failure('图片处理中，请完成后再切换或刷新节点', 409)
  })

  nodeEvent.on('rest', () => {
    const isOpen = picture.tool.value !== undefined || picture.preview.value
    // An outcome other than `idle` keeps the node from resting even when nothing runs any more.
    return !isOpen && !picture.busy.value && !entry.value && job.run.outcome.value === 'idle'
  })

  const ready = usePreviewReady(node)
  const stored = useMediaUrl(image, { ready, onError: error => showErrorToast(error, '图片读取失败') })
  const incoming = useObjectUrl(() => entry.value?.file)
  const url = computed(() => {
    // During an upload the local file comes first, so the new picture shows at once; otherwise the
    // stored one does. The other is the fallback: with no upload and a stored url that is still
    // empty, the local file shows. With neither, the url is an empty string.
    const arriving = uploading.value ? [incoming.value, stored.value] : [stored.value, incoming.value]
    return arriving.find(Boolean) ?? ''
  })
  const frame = computed(() => {
    // A size left in the node's data counts only while there is a picture or an incoming file;
    // without either there is no frame.
    const size = (image.value || entry.value) && knownMediaSize(node.data)
    return size && imageFrameSize(size)
  })

  return {
    media,
    url,
    frame,
    picture,
    job,
    region,
    ordering,
    fetchEarlier: () => job.takeEarlier().catch(error => job.tell(error, '图片取回失败')),
  }
}
