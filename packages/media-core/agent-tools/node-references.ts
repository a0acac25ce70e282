/*
 * Prepares the materials given to a node for its model: pictures are read, videos are sampled into
 * frames, and a manifest ties the numbered pictures to their references. References are handled
 * one after another because they share the images array, whose length gives the numbers. The paths
 * of videos are remembered by reference index, so that the returned tool can sample the same film
 * again at chosen times.
 */
import { readFile } from 'node:fs/promises'
import type { ExecutableAgentTool } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import { isRecord, recordOf, type JsonRecord } from '#contracts/json'
import {
  bytesOf,
  type ImagePart,
  imagePart,
  type MediaSource,
  MOST_IMAGE_BYTES,
  oneLine,
} from './model-media.ts'
import { INSPECT_REFERENCE_TOOL } from './tool-texts.ts'
import { createVideoReviewTool, sampleVideo } from './video-review.ts'
import { MODEL_IMAGE_TYPES } from './workspace-image.ts'

/** What flows into a node, for its model: the pictures, a list of what each belongs to, and a way to look closer. */
export async function prepareNodeReferences({
  references,
  ...source
}: MediaSource & { references: unknown }) {
  if (!Array.isArray(references) || references.length > 8) throw failure('每次最多引用 8 项素材')
  const mediaCount = references.filter(reference => reference?.dataType !== 'STRING').length
  // Shares 64 frames among the references that aren't text, pictures included, with at most 32 for
  // one: two get 32, three get 21, eight get 8. With text alone the division gives Infinity and
  // the result is 32, which nothing uses.
  const frameCount = Math.min(32, Math.floor(64 / mediaCount))
  const images: ImagePart[] = []
  const manifest: JsonRecord[] = []
  const films = new Map<unknown, string>()

  async function describe({ dataType, value }: JsonRecord, referenceIndex: number) {
    if (dataType === 'STRING') return { type: 'text' }
    const path = isRecord(value) && value.url
    if ((dataType !== 'IMAGE' && dataType !== 'VIDEO') || typeof path !== 'string')
      throw failure('引用素材格式无效')
    // push returns the new length, so the first picture has number 1.
    if (dataType === 'IMAGE')
      return { type: 'image', imageNumber: images.push(await readImage(source, path)) }
    const { summary, frames } = await sampleVideo(source, { path, frameCount })
    films.set(referenceIndex, path)
    const samples = summary.samples.map((sample, index) => ({
      ...sample,
      imageNumber: images.push(frames[index]!),
    }))
    return { type: 'video', ...summary, samples }
  }

  for (const given of references) {
    source.signal?.throwIfAborted()
    const reference = recordOf(given)
    // Counts from 1 and includes texts, so it matches the place in the given list.
    const referenceIndex = manifest.length + 1
    const name = typeof reference.name === 'string' && oneLine(reference.name)
    manifest.push({ referenceIndex, ...(name && { name }), ...(await describe(reference, referenceIndex)) })
    // Measured after each reference, so that an oversized set fails before the rest is read.
    if (bytesOf(images) > MOST_IMAGE_BYTES) throw failure('参考画面过多，请减少引用素材后重试', 413)
  }

  const inspectReference: ExecutableAgentTool = {
    ...INSPECT_REFERENCE_TOOL,
    async execute({ referenceIndex, timestamps }, context) {
      // The model names a video by its index and never by a path. The index of a picture or text
      // finds nothing here, and neither does the string "2", since a Map doesn't convert its keys.
      const path = films.get(referenceIndex)
      if (!path || !Array.isArray(timestamps) || !timestamps.length || timestamps.length > 8)
        throw failure('请选择本轮视频引用和 1–8 个时间点')
      return createVideoReviewTool(source).execute({ path, timestamps }, context)
    },
  }
  return { images, manifest, tools: films.size ? [inspectReference] : [] }
}

async function readImage({ workspaceFiles }: MediaSource, path: string) {
  const { mime, size, diskPath, bytes } = await workspaceFiles.locate(path)
  // Type and size come from locate, so a file that doesn't qualify is refused before it is read
  // from disk.
  if (!MODEL_IMAGE_TYPES.includes(mime) || size > 4 * 1024 * 1024)
    throw failure('参考图片须为 PNG、JPEG、WebP 或 GIF，且不超过 4 MB')
  // Relies on a located file having a disk path whenever its bytes are null.
  return imagePart(bytes ?? (await readFile(diskPath!)), mime)
}
