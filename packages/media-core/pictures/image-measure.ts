/*
 * Asks ffprobe for a picture's stored size and pixel format, and swaps the sides where the
 * orientation includes a quarter turn. The orientation is handed on as well, because the file's
 * pixels stay unturned and whoever renders them has to turn them.
 */
import { failure } from '#contracts/errors'
import { localMediaInputOptions } from '#media-core/media-input'
import { ffprobePath, runTool } from '#media-core/run-tool'
import { imageOrientation } from './image-orientation.ts'

/** Width and height as the picture is shown, and whether parts of it may be clear. */
export type ImageMeasure = { width: number; height: number; hasAlpha: boolean; orientation: number }

const ENTRIES = 'stream=width,height,pix_fmt'

export async function measureImage(path: string, signal?: AbortSignal): Promise<ImageMeasure> {
  const args = ['-v', 'error', ...localMediaInputOptions('picture'), '-i', path, '-show_entries', ENTRIES]
  const { code, stdout } = await runTool(ffprobePath(), [...args, '-of', 'json'], { signal })
  // A failed run leaves no streams, so it ends in the same failure as a missing or zero size.
  const { streams } = code === 0 ? JSON.parse(String(stdout)) : {}
  const { width, height, pix_fmt: format = '' } = streams?.[0] ?? {}
  if (!(width > 0 && height > 0)) throw failure('无法读取有效原图片')
  const orientation = await imageOrientation(path).catch(() => 1)
  // Stored as 1200x900 with orientation 6, a picture measures 900x1200.
  const isLying = orientation >= 5
  return {
    width: isLying ? height : width,
    height: isLying ? width : height,
    hasAlpha: /^(rgba|bgra|argb|abgr|ya|yuva|gbrap|pal8)/.test(format),
    orientation,
  }
}
