import { isFiniteNumber, trimmed } from '#renderer/scene-engine/basics/values'

/** A colour as CSS writes it, or as a 24-bit number. */
export const readColor = (value: unknown) => (isFiniteNumber(value) ? value : trimmed(value) || undefined)
