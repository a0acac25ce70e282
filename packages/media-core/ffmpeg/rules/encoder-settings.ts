/*
 * Decides whether a text of encoder settings uses listed keys only. The text is split at its
 * colons and each piece is judged by its key; the value matters only for keys that name a file.
 */
import { isPlainPath } from './formats.ts'
import { words } from './words.ts'

/** What x264, x265 and SVT-AV1 may be told in their own words, as `key=value:key=value`. */
const tuning = new Set(
  words(`
    8x8dct annexb aq-mode aq-strength aud b-adapt b-bias b-pyramid bframes bitrate bluray-compat cabac cbqpoffs
    chroma-me chroma-qp-offset chromaloc colormatrix colorprim cplxblur crf crf-max crf-min crqpoffs ctu cu-lossless
    cutree dct-decimate deblock direct early-skip enable-overlays enable-qm fast-decode fast-intra fast-pskip
    film-grain film-grain-denoise filler force-cfr frame-threads fullrange hdr hdr-opt hdr10 hdr10-opt high-tier hrd
    info interlaced intra-refresh ipratio irefresh-type keyint level level-idc limit-modes limit-refs log-level
    lookahead lookahead-slices lookahead-threads lossless lp master-display max-cll max-merge mbtree me merange
    min-cu-size min-keyint mixed-refs nal-hrd nr open-gop partitions pass pbratio pools preset profile psnr psy
    psy-rd psy-rdoq qblur qcomp qp qpmax qpmin qpstep range ratetol rc-lookahead rd rdoq-level rect amp ref
    repeat-headers sao sar scd scenecut sliced-threads slices ssim stitchable strict-cbr strong-intra-smoothing
    subme threads tff bff tile-columns tile-rows transfer trellis tskip tu-inter-depth tu-intra-depth tune
    vbv-bufsize vbv-init vbv-maxrate weightb weightp wpp
  `),
)
const files = new Set(words('stats csv cqmfile qpfile'))

export function areEncoderSettings(text: string) {
  // The split knows nothing of quotes, so a text with one is refused outright. Empty pieces are
  // dropped, which lets a trailing colon pass.
  return !text.includes("'") && text.split(':').filter(Boolean).every(isEncoderSetting)
}

function isEncoderSetting(setting: string) {
  // A value may itself contain `=`: `stats=a=b.log` is checked as the path `a=b.log`.
  const [name = '', ...value] = setting.split('=')
  const key = name.replaceAll('_', '-')
  // `no_scenecut=1` becomes `no-scenecut`, loses its `no-` and passes as `scenecut`. File keys are
  // compared whole, without that step.
  return files.has(key) ? isPlainPath(value.join('=').trim()) : tuning.has(key.replace(/^no-?/, ''))
}
