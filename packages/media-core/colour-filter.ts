import { readColours } from '#contracts/media/film-colours'
import { localMediaInputOptions } from './media-input.ts'
import { execMedia, ffprobePath } from './run-tool.ts'

const FIELDS = 'codec_name,height,color_space,color_primaries,color_transfer'

/** Comes before all other filters of a film, which would else take HD colours for those of SD. */
export async function colourFilter(film: string, signal?: AbortSignal, options?: { keepHdr: boolean }) {
  const args = ['-select_streams', 'v:0', '-show_entries', `stream=${FIELDS}`, '-of', 'json', film]
  const probe = execMedia(ffprobePath(), ['-v', 'error', ...localMediaInputOptions('video'), ...args], {
    signal,
    timeout: 20_000,
  })
  const told = await probe.catch(() => '{}') // what is wrong with the film, ffmpeg says as well
  signal?.throwIfAborted()
  return readColours(JSON.parse(told).streams?.[0] ?? {}, options)
}
