import { isFiniteNumber, trimmed } from '#renderer/scene-engine/basics/values'
import { Color } from 'three'

/** A colour as CSS writes it, or as a 24-bit number. */
export const readColor = (value: unknown) => (isFiniteNumber(value) ? value : trimmed(value) || undefined)

/** Nothing for a text that names no colour. */
export function readColorNumber(value: unknown) {
  const written = readColor(value)
  if (typeof written !== 'string') return written
  const color = new Color(NaN, NaN, NaN).set(written)
  return Number.isNaN(color.r) ? undefined : color.getHex()
}
