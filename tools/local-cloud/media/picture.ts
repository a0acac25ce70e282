import { colorField, drawCaption } from './look.ts'

/** What an image request asks for, with all its choices made. */
export type PicturePlan = {
  kind: 'image'
  width: number
  height: number
  format: 'png' | 'jpeg' | 'webp'
  pictures: number
  /** A subject stands free on a transparent ground; layers are the whole picture and then its parts. */
  cutOut: 'subject' | 'layers' | null
  /** Nothing of it is to be clear, whatever its source is. */
  opaque: boolean
  /** Files of the reference pictures. */
  sources: string[]
  /** A picture whose transparent parts are to be painted anew. */
  mask: string | null
  /** Parts to be painted anew, as fractions of width and height. */
  boxes: [number, number, number, number][]
  caption: string
}

/** The arguments that draw one picture of a plan. */
export async function pictureArguments(plan: PicturePlan, index: number, salt: string, target: string) {
  const { width, height, sources, mask, boxes, format } = plan
  const inputs = [...sources.slice(0, 4), ...(mask ? [mask] : [])].flatMap(file => ['-i', file])
  const size = `${width}:${height}`
  const redraws = mask !== null || boxes.length > 0
  const place = sources.length > 0 && !redraws ? 'bottom' : 'middle'
  const caption = await drawCaption({ text: plan.caption, width, height, place })

  const drawn = `[0:v]scale=${size}:flags=bicubic,format=rgba`
  const steps = mask
    ? redrawMasked(drawn, caption, plan)
    : boxes.length > 0
      ? redrawBoxes(drawn, caption, plan)
      : [...arrangeSources(drawn, plan), `[flat]${caption}[done]`]
  const cut = cutOutline(plan, index)
  if (cut) steps.push(`${cut},scale=${size}[outline]`, '[done][outline]alphamerge[cut]')

  const quality = {
    png: ['-pred', 'mixed'],
    jpeg: ['-q:v', '3'],
    webp: ['-c:v', 'libwebp', '-compression_level', '2', '-quality', '85'],
  }[format]
  const field = colorField(`${plan.caption} ${salt} ${index}`, width, height, ':d=1:r=1')
  return [
    ...['-threads', '1', '-filter_complex_threads', '1', '-f', 'lavfi', '-i', field, ...inputs],
    ...['-filter_complex', steps.join(';'), '-map', cut ? '[cut]' : '[done]'],
    ...['-frames:v', '1', '-update', '1', ...quality, target],
  ]
}

/** References stand side by side in a frame of the prompt's colours. */
function arrangeSources(drawn: string, { width, height, sources }: PicturePlan) {
  const shown = sources.slice(0, 4)
  if (shown.length === 0) return [`${drawn}[flat]`]
  const margin = Math.round(Math.min(width, height) / 30)
  const tile = { width: Math.floor((width - 2 * margin) / shown.length), height: height - 2 * margin }
  return [
    `${drawn}[on0]`,
    ...shown.flatMap((_file, index) => [
      `[${index + 1}:v]${cover(tile.width, tile.height)}[tile${index}]`,
      `[on${index}][tile${index}]overlay=${margin + index * tile.width}:${margin}` +
        (index === shown.length - 1 ? '[flat]' : `[on${index + 1}]`),
    ]),
  ]
}

/** Wherever the mask is opaque, the original stays as it is, clear parts included. */
function redrawMasked(drawn: string, caption: string, { width, height, opaque }: PicturePlan) {
  const [outputs, end] = opaque
    ? ['split[new][ground]', '[redrawn];[ground][redrawn]overlay=format=gbrp[done]']
    : ['null[new]', '[done]']
  return [
    // the ground of the words would be half clear
    `${drawn},${caption},format=gbrp,format=gbrap,${outputs}`,
    `[2:v]scale=${width}:${height},format=rgba,alphaextract,negate,split=4[g][b][r][a]`,
    '[g][b][r][a]mergeplanes=0x00102030:gbrap[where]',
    `[1:v]scale=${width}:${height},format=gbrap[old]`,
    `[old][new][where]maskedmerge${end}`,
  ]
}

/** Each box shows the whole new drawing, words included. */
function redrawBoxes(drawn: string, caption: string, { width, height, boxes }: PicturePlan) {
  const copies = boxes.map((_box, index) => `[new${index}]`).join('')
  return [
    `${drawn},${caption},split=${boxes.length}${copies}`,
    `[1:v]scale=${width}:${height}[old0]`,
    ...boxes.flatMap(([x0, y0, x1, y1], index) => [
      `[new${index}]scale=${Math.max(2, Math.round((x1 - x0) * width))}:${Math.max(2, Math.round((y1 - y0) * height))}[box${index}]`,
      `[old${index}][box${index}]overlay=${Math.round(x0 * width)}:${Math.round(y0 * height)}:format=rgb` +
        (index === boxes.length - 1 ? '[done]' : `[old${index + 1}]`),
    ]),
  ]
}

/** Inside an ellipse stands the subject, outside it the ground. */
function cutOutline({ cutOut }: PicturePlan, index: number) {
  if (!cutOut || (cutOut === 'layers' && index === 0)) return null
  const side = cutOut === 'layers' && index > 1 ? '-' : '+'
  return `color=s=96x96:d=1:r=1,format=gray,geq=lum='clip(128${side}99*(44-hypot(X-47.5,Y-47.5)),0,255)'`
}

/** Fills a frame without bending the picture. */
export const cover = (width: number, height: number) =>
  `scale=${width}:${height}:force_original_aspect_ratio=increase,crop=${width}:${height},setsar=1`
