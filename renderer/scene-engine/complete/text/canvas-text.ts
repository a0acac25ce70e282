// i18n-ignore-file: the measuring text is no message
import type { JsonRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { clamp, isFilledList, numeric } from '#renderer/scene-engine/basics/values'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import { applyUiTextureSampling } from '#renderer/scene-engine/complete/textures/sampling'
import { CanvasTexture } from 'three'

/** Lengths are in CSS pixels. The sampling fields of a record may stand beside these. */
export type CanvasTextOptions = JsonRecord & {
  str: unknown
  width: unknown
  height: unknown
  /**
   * Kept free on every side, and 0 where it isn't given.
   */
  padding?: unknown
  /**
   * Where the text starts. Without x and y the padding takes their place.
   */
  x?: unknown
  y?: unknown
  /**
   * The browser's own ratio is used where none is given, and the result is never below 1.
   */
  devicePixelRatio?: unknown
  /** A colour, or the stops of a gradient from the top left: colours, or pairs of an offset and a colour. */
  backgroundColor?: unknown
  borderRadius?: unknown
  font?: string
  fillStyle?: string
  textBaseline?: CanvasTextBaseline
  textAlign?: CanvasTextAlign
  /**
   * Taken from the font where it isn't given.
   */
  lineHeight?: unknown
  /**
   * Without it, the height alone limits the lines.
   */
  maxLines?: unknown
}

/**
 * Joins a full-width character, a capital and a descender, so the measured height reaches both
 * above and below the baseline.
 */
const MEASURING_TEXT = '国Mg'

/** Text as a texture: wrapped by character, as Chinese is, and cut with "..." where it doesn't fit. */
export function drawCanvasText(options: CanvasTextOptions, runtimeScope?: Scope) {
  // The least value is also the fallback: a width of -5 and a missing one both give 1.
  const length = (value: unknown, least: number) => Math.max(least, numeric(value) ?? least)
  const [width, height] = [length(options.width, 1), length(options.height, 1)]
  const padding = length(options.padding, 0)
  const ratio = length(options.devicePixelRatio ?? globalThis.devicePixelRatio, 1)
  const canvas = document.createElement('canvas')
  // The bitmap holds more pixels than the CSS size shows: 200 by 50 at a ratio of 2 is 400 by 100.
  Object.assign(canvas, { width: Math.round(width * ratio), height: Math.round(height * ratio) })
  Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` })
  const context = canvas.getContext('2d')!
  // Lets the drawing below count in CSS pixels. It must follow the sizing, because setting a
  // canvas's width or height resets its context.
  context.scale(ratio, ratio)
  fillBackground(context, width, height, options.backgroundColor, length(options.borderRadius, 0))

  const {
    font = '14px sans-serif',
    fillStyle = '#000000',
    textBaseline = 'top',
    textAlign = 'left',
  } = options
  // Comes after the background, which sets a fillStyle of its own, and before the line height and
  // wrapping, which measure with this font.
  Object.assign(context, { font, fillStyle, textBaseline, textAlign })
  const x = numeric(options.x) ?? padding
  const y = numeric(options.y) ?? padding
  // The left edge moves with x and the right margin stays the padding: width 200, x 20 and padding
  // 10 leave 170.
  const usableWidth = Math.max(1, width - x - padding)
  const usableHeight = Math.max(1, height - 2 * padding)
  const lineHeight = lineHeightOf(context, options.lineHeight)
  const most = options.maxLines == null ? Infinity : Math.max(1, numeric(options.maxLines) ?? Infinity)
  // A height of 100 with a padding of 10 and lines of 20 has room for 4. One line is drawn even
  // where the box is lower than that.
  const fitting = clamp(Math.floor(usableHeight / lineHeight), 1, most)
  const lines = cutLines(wrapText(context, String(options.str ?? ''), usableWidth), fitting)

  // The canvas reads x as the centre, right or left edge of a line according to textAlign, so the
  // anchor has to move with it.
  const lineX = textAlign === 'center' ? x + usableWidth / 2 : isAtEnd(textAlign) ? x + usableWidth : x + 0.5
  // The middle, bottom and alphabetic baselines work out their own start and pass over y. The
  // others begin at y.
  const firstY = { middle: middle(), bottom: bottom(), alphabetic: bottom() }[textBaseline as string] ?? y
  for (const [index, line] of lines.entries()) context.fillText(line, lineX, firstY + index * lineHeight)

  const texture = trackDisposable(new CanvasTexture(canvas))
  texture.needsUpdate = true
  return applyUiTextureSampling(texture, options, { runtimeScope })

  function middle() {
    const block = Math.max(lineHeight, lines.length * lineHeight)
    // Centres the block inside the padding, then goes down half a line because y marks the middle
    // of a line. Height 100, padding 10 and two lines of 20 give 10 + 20 + 10 = 40.
    return padding + (Math.max(lineHeight, height - 2 * padding) - block) / 2 + lineHeight / 2
  }
  function bottom() {
    // The last line rests on the bottom padding and the others stack above it: height 100, padding
    // 10 and three lines of 20 start at 50 and end at 90.
    return height - padding - (lines.length - 1) * lineHeight
  }
}

/** Of the longest line. */
export function measureWidth(lines: string[], font: string) {
  const context = document.createElement('canvas').getContext('2d')!
  context.font = font
  // Needs at least one line, since the maximum of an empty list is -Infinity.
  return Math.ceil(Math.max(...lines.map(line => context.measureText(line).width)))
}

const isAtEnd = (align: string) => align === 'right' || align === 'end'

function fillBackground(
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
  color: unknown,
  radius: number,
) {
  // With no colour the canvas stays see-through behind the text.
  if (color == null || color === '' || color === 'transparent') return
  context.fillStyle = isFilledList(color) ? gradientOf(context, width, height, color) : String(color)
  if (radius === 0) return context.fillRect(0, 0, width, height)
  context.beginPath()
  // Half the shorter side is the most, so that corners don't overlap: a radius of 40 on 100 by 50
  // becomes 25.
  traceRoundedRectangle(context, width, height, Math.min(radius, width / 2, height / 2))
  context.fill()
}

function gradientOf(context: CanvasRenderingContext2D, width: number, height: number, stops: unknown[]) {
  const gradient = context.createLinearGradient(0, 0, width, height)
  for (const [index, stop] of stops.entries()) {
    // Stops without an offset are spread evenly, so three colours land at 0, 0.5 and 1. The
    // maximum keeps a single colour from dividing 0 by 0.
    const [offset, color] = Array.isArray(stop) ? stop : [index / Math.max(1, stops.length - 1), stop]
    // addColorStop throws for an offset outside 0 to 1, hence the clamp.
    gradient.addColorStop(clamp(numeric(offset) ?? 0, 0, 1), String(color))
  }
  return gradient
}

function traceRoundedRectangle(
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
  radius: number,
) {
  // Runs clockwise from the top left. Each corner bends towards the rectangle's own corner point,
  // which comes close to a circular arc but isn't one.
  context.moveTo(radius, 0)
  context.lineTo(width - radius, 0)
  context.quadraticCurveTo(width, 0, width, radius)
  context.lineTo(width, height - radius)
  context.quadraticCurveTo(width, height, width - radius, height)
  context.lineTo(radius, height)
  context.quadraticCurveTo(0, height, 0, height - radius)
  context.lineTo(0, radius)
  context.quadraticCurveTo(0, 0, radius, 0)
  context.closePath()
}

function lineHeightOf(context: CanvasRenderingContext2D, given: unknown) {
  // A 14px font gives 16.8.
  const fromFont = 1.2 * Number(/(\d+(?:\.\d+)?)px/.exec(context.font)?.[1] ?? 14)
  // A given height that can't be read falls back to the font's. The minimum of 1 keeps the
  // division that counts fitting lines from dividing by 0.
  if (given != null) return Math.max(1, numeric(given) ?? fromFont)
  const { actualBoundingBoxAscent, actualBoundingBoxDescent } = context.measureText(MEASURING_TEXT)
  // The sum is made before the fallback applies, so a height of 0, or NaN where the metrics are
  // missing, gives way to the font's.
  return actualBoundingBoxAscent + actualBoundingBoxDescent || fromFont
}

function wrapText(context: CanvasRenderingContext2D, text: string, width: number) {
  return text.split(/\r\n|\n/).flatMap(paragraph => {
    // Begins with an empty line, so that a blank paragraph still takes up a row.
    const lines = ['']
    // Iterating a string goes by code point, which keeps a surrogate pair in one piece.
    for (const character of paragraph) {
      const line = lines.at(-1)! + character
      // At 14 pixels a character and a width of 30, two fit and the third, at 42, starts a new
      // line. An empty line takes its first character however wide it is, so no line is left blank
      // before it.
      if (lines.at(-1) !== '' && context.measureText(line).width > width) lines.push(character)
      else lines[lines.length - 1] = line
    }
    return lines
  })
}

function cutLines(lines: string[], most: number) {
  const kept = lines.slice(0, most)
  // Split by code point, so the cut doesn't halve a pair. The last kept line gives up one
  // character for the dots, and "abcd" becomes "abc...". A line of a single character stays as it
  // is.
  const last = [...(kept.at(-1) ?? '')]
  if (kept.length < lines.length && last.length > 1)
    kept[kept.length - 1] = `${last.slice(0, -1).join('')}...`
  return kept
}
