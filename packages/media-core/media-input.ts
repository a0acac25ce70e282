/** Part of the names of derived files: raised when the lists below change what can be read. */
export const MEDIA_INPUT_VERSION = 2

const VIDEO_CONTAINER_FORMATS = 'mov,mp4,m4a,3gp,3g2,mj2,matroska,webm,avi,mpeg,mpegts,ogg,flv,asf'
const LOCAL_VIDEO_FORMATS = `${VIDEO_CONTAINER_FORMATS},asf_o,h264,hevc,m4v,mpegvideo,mpegtsraw,ivf,obu`
const IMAGES = [
  'png_pipe,jpeg_pipe,jpegls_pipe,jpegxl_pipe,jpegxs_pipe,j2k_pipe,webp_pipe,gif,gif_pipe,apng,bmp_pipe',
  'tiff_pipe,svg_pipe,ico,dds_pipe,exr_pipe,hdr_pipe,pfm_pipe,ppm_pipe,pgm_pipe,pbm_pipe,pam_pipe',
  'pgmyuv_pipe,pcx_pipe,psd_pipe,sgi_pipe,sunrast_pipe,xpm_pipe,xwd_pipe,qoi_pipe',
].join(',')
const AUDIO = 'wav,mp3,mov,matroska,webm,ogg,flac,aac,aiff,au,caf,amr,ac3,eac3,dts,ape,wv,tta,w64,dsf,iff'
const SUBTITLES = 'srt,ass,webvtt'

const inputFormats = {
  video: LOCAL_VIDEO_FORMATS,
  image: `${IMAGES},${LOCAL_VIDEO_FORMATS}`,
  /** A picture by its path, whatever that ends in. */
  picture: `${IMAGES},image2`,
  audio: AUDIO,
  /** Everything that a project's media can be. A picture opened by its path is read by `image2`. */
  any: [IMAGES, 'image2', LOCAL_VIDEO_FORMATS, AUDIO, SUBTITLES].join(','),
}

/** As many as the largest cameras take: a file of two megabytes can unpack to gigabytes. */
export const MOST_PIXELS = 110_000_000

export const readableFormats = inputFormats.any.split(',')

/**
 * Goes before every input. Playlists and other formats that name further files or addresses stay closed: what a
 * user has imported would lead ffmpeg to any file of the machine.
 */
export function localMediaInputOptions(kind: keyof typeof inputFormats) {
  const size = kind === 'image' || kind === 'picture' ? ['-max_pixels', String(MOST_PIXELS)] : []
  return ['-protocol_whitelist', 'file,pipe', '-format_whitelist', inputFormats[kind], ...size]
}
