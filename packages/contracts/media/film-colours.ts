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

/** The film's own tags; what they leave open is taken as browsers take it, which go by the stored height. */
export function filmColours(picture: ProbedColours): FilmColours {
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

/** Those of a new film. */
export const coloursFor = (height: number) => filmColours({ height })

/** Stands before a film's other filters, so that each of them reads its colours right, and before the encoder, which tags them. */
export const colourTags = ({ matrix, primaries, transfer }: FilmColours) =>
  `setparams=colorspace=${matrix}:color_primaries=${primaries}:color_trc=${transfer}`

/** For `scale`: converts to these colours what carries its tags. */
export const convertedTo = ({ matrix }: FilmColours) =>
  `out_color_matrix=${/^bt2020/.test(matrix) ? 'bt2020' : matrix}:out_range=tv`

/** For `scale`: as JPEG and its readers want them. */
export const AS_JPEG = 'out_color_matrix=bt601:out_range=pc'

const told = (name?: string) => (name && !/^(unknown|reserved|gbr)$/.test(name) ? name : undefined)
