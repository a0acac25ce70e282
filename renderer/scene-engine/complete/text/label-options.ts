/*
 * Turns a label record of unknown shape into one set of options that the texture, SDF and mesh
 * builders share. Text and choices fall back to defaults, numbers are clamped into ranges, and the
 * placement fields pass through as they are. The anchor is a fraction of the text's extent, which
 * the SDF path gets as percentages.
 */
import type { JsonRecord } from '#contracts/json'
import { clamp, kindKey, numeric, recordOf, trimmed } from '#renderer/scene-engine/basics/values'

export type LabelMode = 'texture' | 'sdf' | 'mesh'
export type LabelOptions = ReturnType<typeof normalizeTextLabelOptions>

const MODES: LabelMode[] = ['texture', 'sdf', 'mesh']
const ALIGNMENTS = ['left', 'center', 'right'] as const

/** Sizes are in the scene's own units. */
export function normalizeTextLabelOptions(record: unknown) {
  const fields = recordOf(record)
  const { content, anchor, billboard, position, rotation, scale, visible } = fields
  // Undefined means not given or not a number. fontSize and letterSpacing then take a default,
  // while maxWidth and lineHeight stay undefined so that the drawing code can choose. A fontSize
  // of 1000 becomes 512.
  const within = (value: unknown, least: number, most: number) => {
    const number = value == null ? undefined : numeric(value)
    return number === undefined ? undefined : clamp(number, least, most)
  }
  return {
    content: String(content ?? ''),
    mode: MODES.find(mode => mode === kindKey(fields.mode)) ?? 'sdf',
    fontFamily: trimmed(fields.fontFamily) || 'SimHei, sans-serif',
    fontSize: within(fields.fontSize, 0.01, 512) ?? 0.25,
    color: trimmed(fields.color) || '#ffffff',
    align: ALIGNMENTS.find(align => align === kindKey(fields.align)) ?? 'left',
    anchor: readAnchor(anchor),
    maxWidth: within(fields.maxWidth, 0.1, 4096),
    lineHeight: within(fields.lineHeight, 0.5, 8),
    letterSpacing: within(fields.letterSpacing, -1, 4) ?? 0,
    billboard: billboard === true,
    texture: copyOf(fields.texture),
    sdf: copyOf(fields.sdf),
    mesh: copyOf(fields.mesh),
    name: trimmed(fields.name) || 'text',
    ...{ position, rotation, scale, visible },
  }
}

/** As the SDF renderer counts it: from the left and from the top of the text. */
export function textAnchorToPercent(anchor: unknown) {
  const { x, y } = readAnchor(anchor)
  return { anchorX: `${Math.round(x * 100)}%`, anchorY: `${Math.round(y * 100)}%` }
}

function readAnchor(anchor: unknown) {
  const { x, y } = recordOf(anchor)
  return { x: clamp(numeric(x) ?? 0.5, 0, 1), y: clamp(numeric(y) ?? 0.5, 0, 1) }
}

/**
 * The copy is shallow: fields set on it don't reach the record, but nested objects are still
 * shared.
 */
const copyOf = (value: unknown): JsonRecord => ({ ...recordOf(value) })
