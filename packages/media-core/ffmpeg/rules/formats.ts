import { isProtectedWorkspacePath, isWorkspacePath } from '#contracts/workspace/workspace-path'
import { words } from './words.ts'

/**
 * Muxers that write the one file that they are given, or numbered ones. Those that put names together by themselves
 * (`hls`, `dash`), write to several places, to a device or to the network aren't among them.
 */
export const muxers = new Set(
  words(`
    3g2 3gp asf avi dv dvd f4v flv ipod ismv ivf m4v matroska mov mp4 mpeg mpegts mxf nut ogv svcd vob webm
    dnxhd h263 h264 hevc mjpeg mpeg1video mpeg2video obu rawvideo yuv4mpegpipe
    apng avif gif ico image2 image2pipe webp
    ac3 adts aiff amr au caf dts eac3 flac latm mp2 mp3 oga ogg opus spx truehd tta w64 wav wv
    alaw mulaw f32be f32le f64be f64le s8 s16be s16le s24be s24le s32be s32le u8
    ass lrc srt sup ttml webvtt ffmetadata
    crc framecrc framehash framemd5 hash md5 streamhash null segment ssegment stream_segment
  `),
)

/** Segmenters hand each piece to the muxer that the extension chooses. */
export const isSegmenter = (muxer: string) => muxer.endsWith('segment')

/** Extensions by which ffmpeg chooses one of the muxers above. */
const mediaExtensions = new Set(
  words(`
    3g2 3gp asf avi dv f4v flv ivf m2ts m2v m4v mkv mov mp4 mpeg mpg mts mxf nut ogv ts vob webm wmv
    264 265 h264 h265 hevc mjpeg obu rgb y4m yuv
    apng avif bmp dpx exr gif ico jp2 jpeg jpg jxl pam pbm pcx pgm png ppm qoi tga tif tiff webp
    aac ac3 aif aifc aiff amr au caf dts eac3 flac m4a m4b mka mp2 mp3 oga ogg opus spx tta w64 wav wma wv
    ass ffmeta lrc srt ssa sup ttml vtt
  `),
)

export const hasMediaExtension = (path: string) =>
  mediaExtensions.has(/\.([^./]+)$/.exec(path)?.[1]!.toLowerCase() ?? '')

/** A project path that ffmpeg reads as it stands: no protocol, no quotes, no wildcard. */
export function isPlainPath(text: string) {
  return (
    isWorkspacePath(text) && !isProtectedWorkspacePath(text) && !/[:'\0-\x1f]/.test(text) && !isGlob(text)
  )
}

/** In a picture's name `%*` and `%{a,b%}` are wildcards, and one of them can spell "..". */
export const isGlob = (path: string) => /%[*?[\]{}]/.test(path)
