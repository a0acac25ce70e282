import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type ToolContentPart, VIDEO_REVIEW_CONTENT } from '#contracts/agent/tool-definition'

export type ImagePart = Extract<ToolContentPart, { type: 'image' }>

/** A project file: on disk, or with its bytes where the database keeps them. */
export type LocatedFile = {
  path: string
  mime: string
  size: number
  diskPath: string | null
  bytes: Buffer | null
}

/** Whose files a model is shown. */
export type MediaSource = {
  workspaceFiles: { locate(path: string): Promise<LocatedFile> }

  ensureMediaTools?(): Promise<void>
  /** For calls that bring none of their own. */
  signal?: AbortSignal
}

/** Of all pictures of one message. */
export const MOST_IMAGE_BYTES = 8 * 1024 * 1024

export const textPart = (text: string): ToolContentPart => ({ type: 'text', text })

export const imagePart = (bytes: Buffer, mimeType: string): ImagePart => ({
  type: 'image',
  mimeType,
  data: bytes.toString('base64'),
})

export const bytesOf = (images: ImagePart[]) =>
  images.reduce((sum, { data }) => sum + Buffer.byteLength(data, 'base64'), 0)

/** A tool's result with pictures: the chat shows the summary, the model gets it and then the parts. */
export const reviewResult = <Summary>(summary: Summary, parts: ToolContentPart[] = []) => ({
  summary,
  [VIDEO_REVIEW_CONTENT]: [textPart(JSON.stringify(summary)), ...parts],
})

export const oneLine = (name: unknown) =>
  String(name)
    .replace(/\p{Cc}/gu, ' ')
    .trim()
    .slice(0, 200)

/** ffmpeg needs a path, also for a file that has none. */
export async function onDisk<Result>(
  { diskPath, bytes }: LocatedFile,
  work: (path: string) => Promise<Result>,
) {
  if (diskPath) return work(diskPath)
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-video-review-'))
  try {
    await writeFile(join(folder, 'source'), bytes ?? '')
    return await work(join(folder, 'source'))
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** What ffprobe tells of a file, as far as it is read here. */
export type ProbedMedia = {
  format?: { format_name?: string; duration?: string }
  streams?: {
    index: number
    codec_type?: string
    codec_name?: string
    duration?: string
    width?: number
    height?: number
    color_space?: string
    color_primaries?: string
    color_transfer?: string
    avg_frame_rate?: string
    r_frame_rate?: string
    channels?: number
    sample_rate?: string
    disposition?: { attached_pic?: number }
  }[]
}

/** ffprobe writes it as a fraction. */
export function frameRate(fraction = '') {
  const [frames = 0, seconds = 1] = fraction.split('/').map(Number)
  return (seconds && frames / seconds) || 0
}

export const isJpeg = (bytes: Buffer) => bytes[0] === 0xff && bytes[1] === 0xd8
