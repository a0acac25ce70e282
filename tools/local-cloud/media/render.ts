/*
 * Turns a plan into media files in the caller's folder and returns each file with its MIME type. A
 * video plan takes one ffmpeg run, an image plan one run for each picture, in sequence. The
 * caption is written first because the drawing filters read caption.txt by its relative name.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { mediaTypes } from '#tools/local-cloud/frame/files'
import { type ClipPlan, clipArguments } from './clip.ts'
import { runFfmpeg } from './ffmpeg.ts'
import { layCaption } from './look.ts'
import { pictureArguments, type PicturePlan } from './picture.ts'

export type MediaPlan = PicturePlan | ClipPlan

type Rendering = {
  /** Receives the files. */
  folder: string
  signal: AbortSignal
  /** Makes two works of the same plan differ. */
  salt: string
  onProgress(percent: number): void
}

/** Makes the media of a plan and says where they are. */
export async function renderPlan(
  plan: PicturePlan | ClipPlan,
  { folder, signal, salt, onProgress }: Rendering,
) {
  const { width, height } = plan
  await writeFile(join(folder, 'caption.txt'), layCaption({ text: plan.caption, width, height }).text)

  if (plan.kind === 'video') {
    const file = join(folder, `clip.${plan.format}`)
    // Stops at 99, since ffmpeg can report the full length before it has closed the file.
    const onSeconds = (written: number) =>
      onProgress(Math.min(99, Math.round((written / plan.seconds) * 100)))
    await runFfmpeg(await clipArguments(plan, salt, file), { folder, signal, onSeconds })
    return [{ file, mime: mediaTypes[plan.format]! }]
  }
  const extension = plan.format === 'jpeg' ? 'jpg' : plan.format
  const pictures: { file: string; mime: string }[] = []
  while (pictures.length < plan.pictures) {
    // Counts finished pictures only: a plan of three reports 0, 33 and 67.
    onProgress(Math.round((pictures.length / plan.pictures) * 100))
    const file = join(folder, `${pictures.length}.${extension}`)
    await runFfmpeg(await pictureArguments(plan, pictures.length, salt, file), { folder, signal })
    pictures.push({ file, mime: mediaTypes[extension]! })
  }
  return pictures
}
