import { bareType } from '#contracts/media/media-formats'

/** What a sound can be converted to, by extension. */
export const audioExportFormats = {
  mp3: { codec: 'libmp3lame', options: ['-b:a', '320k'] },
  m4a: { codec: 'aac', options: ['-b:a', '256k'] },
  wav: { codec: 'pcm_s16le', options: [] },
  flac: { codec: 'flac', options: [] },
}
export type AudioFormat = keyof typeof audioExportFormats

const PLAYABLE = /^audio\/(mpeg|mp3|wav|x-wav|wave|ogg|opus|flac|x-flac|mp4|x-m4a|m4a|aac|x-aac|webm)$/
const LOSSLESS = /^audio\/(aiff|x-aiff|aif|x-caf|ape|x-ape|basic|x-au|wav64)$/

export const isBrowserPlayableAudio = (mimeType: string) => PLAYABLE.test(bareType(mimeType))

/** What a sound that the page can't play becomes: it loses nothing if it had lost nothing. */
export const playableFormatFor = (mimeType: string): AudioFormat =>
  LOSSLESS.test(bareType(mimeType)) ? 'flac' : 'm4a'
