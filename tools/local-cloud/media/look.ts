import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { digest } from '#tools/local-cloud/frame/state'

/** The colours of a prompt, always the same for the same words. */
function promptColors(words: string) {
  const hue = Number.parseInt(digest(words).slice(0, 4), 16) % 360
  return [hslToHex(hue, 0.62, 0.42), hslToHex(hue + 55, 0.68, 0.6)]
}

function hslToHex(hue: number, saturation: number, lightness: number) {
  const channel = (offset: number) => {
    const k = (offset + hue / 30) % 12
    const value =
      lightness - saturation * Math.min(lightness, 1 - lightness) * Math.max(-1, Math.min(k - 3, 9 - k, 1))
    return Math.round(value * 255)
      .toString(16)
      .padStart(2, '0')
  }
  return `0x${channel(0)}${channel(8)}${channel(4)}`
}

/** A soft field of the prompt's colours. Drawn small and scaled up, which takes a tenth of the time. */
export function colorField(words: string, width: number, height: number, motion = '') {
  const scale = 192 / Math.max(width, height)
  const [w, h] = [width, height].map(side => Math.max(8, Math.round(side * scale)))
  const [from, to] = promptColors(words)
  // an end outside the frame would be replaced by a random one
  return `gradients=s=${w}x${h}:n=2:c0=${from}:c1=${to}:x0=0:y0=0:x1=${w! - 1}:y1=${h! - 1}${motion}`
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
  return { letter, text: lines.length > 5 ? `${lines.slice(0, 5).join('\n')} …` : lines.join('\n') }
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
