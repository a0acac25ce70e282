/** A film's picture as ffprobe describes it. */
export type ProbedColours = {
  codec_name?: string
  height?: number
  color_space?: string
  color_primaries?: string
  color_transfer?: string
}

/** How numbers become colours: HD and SD differ, and a picture that changes sides without a conversion changes its tint. */
export type FilmColours = { matrix: string; primaries: string; transfer: string }

const hd: FilmColours = { matrix: 'bt709', primaries: 'bt709', transfer: 'bt709' }
const sd: FilmColours = { matrix: 'smpte170m', primaries: 'smpte170m', transfer: 'smpte170m' }

/** The colours in which a film comes out of `readColours`, and in which another is made of it. */
export const filmColours = (picture: ProbedColours) => (linearLight(picture) ? hd : storedColours(picture))

/** The film's own tags; what they leave open is taken as browsers take it, which go by the stored height. */
function storedColours(picture: ProbedColours): FilmColours {
  const { codec_name, height = 0, color_space, color_primaries, color_transfer } = picture
  const guess = height >= 720 && codec_name !== 'vp9' ? hd : sd
  const matrix = told(color_space) ?? guess.matrix
  const usual = matrix === 'bt709' ? hd : matrix === 'smpte170m' || matrix === 'bt470bg' ? sd : guess
  return {
    matrix,
    primaries: told(color_primaries) ?? usual.primaries,
    transfer: told(color_transfer) ?? usual.transfer,
  }
}

/** The colours of a new film. */
export const coloursFor = (height: number) => filmColours({ height })

/**
 * Stands before a film's other filters, so that each of them reads its colours right. HDR, as phones record it, becomes
 * usual light: new films have eight bits, and in one of them it may stand beside others. `keepHdr` only names it.
 */
export function readColours(picture: ProbedColours, { keepHdr = false } = {}) {
  const tags = colourTags(storedColours(picture))
  const linear = linearLight(picture)
  if (!linear || keepHdr) return tags
  // nothing here needs a library that ffmpeg may have been built without
  return [
    tags,
    'scale=in_color_matrix=bt2020,format=rgb48',
    lut(linear),
    'colorchannelmixer=rr=1.6605:rg=-0.5876:rb=-0.0728:gr=-0.1246:gg=1.1329:gb=-0.0083:br=-0.0182:bg=-0.1006:bb=1.1187',
    lut(`pow(if(lte(${LIGHT},0.7),${LIGHT},1-0.3*exp((0.7-${LIGHT})/0.3)),1/2.4)`),
    `scale=${convertedTo(hd)},format=yuv420p`,
    colourTags(hd),
  ].join()
}

const VALUE = '(val/maxval)'
/** From shares of 1,000 nits to shares of a usual white, which has 203. What is brighter than 0.7 of it is pressed together. */
const LIGHT = `(${VALUE}/0.203)`
const lut = (formula: string) =>
  `lutrgb=${['r', 'g', 'b'].map(part => `${part}='maxval*${formula}'`).join(':')}`

/** How much light, in shares of 1,000 nits, a value of an HDR film stands for; there are two standards. */
function linearLight({ color_transfer }: ProbedColours) {
  if (color_transfer === 'arib-std-b67')
    return `pow(if(lte(${VALUE},0.5),pow(${VALUE},2)/3,(exp((${VALUE}-0.55991073)/0.17883277)+0.28466892)/12),1.2)`
  const root = `pow(${VALUE},1/78.84375)`
  if (color_transfer === 'smpte2084')
    return `min(1,10*pow(max(${root}-0.8359375,0)/(18.8515625-18.6875*${root}),1/0.1593017578125))`
}

/** Stands before the encoder, which tags the film so. */
export const colourTags = ({ matrix, primaries, transfer }: FilmColours) =>
  `setparams=colorspace=${matrix}:color_primaries=${primaries}:color_trc=${transfer}`

/** For `scale`: converts to these colours what carries its tags. */
export const convertedTo = ({ matrix }: FilmColours) =>
  `out_color_matrix=${/^bt2020/.test(matrix) ? 'bt2020' : matrix}:out_range=tv`

/** For `scale`: as JPEG and its readers want them. */
export const AS_JPEG = 'out_color_matrix=bt601:out_range=pc'

/** For a still in PNG: browsers obey the tags of pictures, not those of films, and would show another tint. */
export const WITHOUT_TAGS = 'setparams=color_primaries=unknown:color_trc=unknown'

const told = (name?: string) => (name && !/^(unknown|reserved|gbr)$/.test(name) ? name : undefined)
