import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { digest } from '#tools/local-cloud/frame/state'

/** From the light to the depth of a picture. */
const palettes = [
  ['ffd9a0', 'f07a8a', 'b13fd0', '3a1d8f'],
  ['fff1cf', 'f6b79a', '7fa7c9', '24405f'],
  ['f3efc0', 'a9cf9a', '3f8f7a', '12403f'],
  ['e2fff4', '7fdccf', '2b8fb0', '123c6b'],
  ['ffe6e0', 'f6a5b0', 'c4567f', '4c1d4a'],
  ['fff0c2', 'f5b95f', 'd0693f', '5a2330'],
  ['dfe3ff', '93a0f0', '5560c8', '1d1f5c'],
  ['fdeaff', 'd9a8f2', '8f6fe0', '2f2a7a'],
]

/**
 * A soft light in colours of its own, always the same for the same words. Drawn small and scaled up, which takes a
 * tenth of the time.
 */
export function colorField(words: string, width: number, height: number, motion = '') {
  const scale = 192 / Math.max(width, height)
  const [w, h] = [width, height].map(side => Math.max(8, Math.round(side * scale))) as [number, number]
  const [palette = 0, across = 0, down = 0] = Buffer.from(digest(words), 'hex')
  const colors = palettes[palette % palettes.length]!.map((color, index) => `c${index}=0x${color}`)
  const light = [w * (0.2 + (0.6 * across) / 255), h * (0.15 + (0.4 * down) / 255)].map(Math.round)
  // an end outside the frame would be replaced by a random one
  const ends = `x0=${light[0]}:y0=${light[1]}:x1=${light[0]! * 2 > w ? 0 : w - 1}:y1=${h - 1}`
  return `gradients=s=${w}x${h}:type=radial:n=4:${colors.join(':')}:${ends}${motion}`
}

export type Area = { width: number; height: number }
export type Caption = Area & { text: string; place: 'middle' | 'bottom' }

/** Breaks a caption into lines that fit, and says how large its letters are. */
export function layCaption({ text, width, height }: Area & { text: string }) {
  const letter = Math.max(12, Math.round(Math.min(width, height) / 17))
  const room = (width * 0.84) / letter
  const lines = ['']
  let used = 0
  for (const word of text.match(/[\u2e80-\uffef]|\n|[^\s\u2e80-\uffef]+[^\S\n]*|[^\S\n]+/gu) ?? []) {
    const size = [...word].reduce((sum, sign) => sum + (sign > '\u2e80' ? 1 : 0.56), 0)
    if (word === '\n' || (used > 0 && used + size > room)) {
      lines.push('')
      used = 0
    }
    if (word !== '\n') lines[lines.length - 1] += word
    used += size
  }
  // prompts that tools have written differ at their end
  const shown = lines.length > 7 ? [...lines.slice(0, 3), '…', ...lines.slice(-3)] : lines
  return { letter, text: shown.join('\n') }
}

/** The filter that writes the words of `caption.txt` in the working folder. */
export async function drawCaption(caption: Caption) {
  if (!caption.text || !(await canDrawText())) return 'null'
  const { letter } = layCaption(caption)
  const y = caption.place === 'middle' ? '(h-th)/2' : `h-th-${letter}`
  return `${drawText(letter)}:textfile=caption.txt:expansion=none:x=(w-tw)/2:y=${y}`
}

/** The filter that shows the time of each frame, so that a person sees where a clip stands. */
export async function drawClock(height: number) {
  const letter = Math.max(12, Math.round(height / 24))
  return (await canDrawText()) ? `${drawText(letter)}:text='%{pts\\:hms}':x=${letter}:y=${letter}` : 'null'
}

const drawText = (letter: number) =>
  `drawtext=font='Noto Sans CJK SC':fontsize=${letter}:fontcolor=white:line_spacing=${Math.round(letter / 4)}` +
  `:box=1:boxcolor=black@0.45:boxborderw=${Math.round(letter / 3)}`

let drawsText: Promise<boolean> | undefined

/** Some builds of ffmpeg come without letters; their pictures do without words. */
function canDrawText() {
  drawsText ??= promisify(execFile)('ffmpeg', ['-hide_banner', '-filters']).then(({ stdout }) =>
    stdout.includes(' drawtext '),
  )
  return drawsText
}
