/*
 * Turns a list of measured points into a field of intensities and its RGBA texels. Each usable
 * point becomes an amplitude from 0 to 1 within the value range and a centre in texels, and
 * splatGaussian adds its spot to one shared Float32Array. When all the spots are laid, colorize
 * looks each intensity up in a colour table. A plane is treated as a volume one texel deep, so
 * both go through the same code.
 */
import type { JsonRecord } from '#contracts/json'
import { clamp, numeric, ownField, recordsOf } from '#renderer/scene-engine/basics/values'
import { buildColorLut, HEAT_STOPS_PLANE, HEAT_STOPS_VOLUME, type ColorStops } from './heat-colors.ts'

export type HeatFieldOptions = {
  points?: unknown
  valueKey?: string
  valueRange?: { min: number; max: number }
  /** Points are fractions of the size, or lengths from the corner. */
  coordinateMode?: 'normalized' | 'pixel'
  composition?: 'add' | 'max'
  /** A spot's standard deviation, in texels. */
  sigmaPixels?: number
  sigmaScaleWithValue?: boolean
  sigmaBasePixels?: number
  /** Divides the field by its peak. */
  normalizeField?: boolean
  lut?: Uint8Array
  colormapStops?: ColorStops
  lutSize?: number
  planeWidth?: number
  planeHeight?: number
  planeDepth?: number
}

type FieldSize = { texWidth: number; texHeight: number; texDepth?: number }
type Axes = [x: number, y: number, z: number]

/** Lays a Gaussian spot on the field for each point, and colours the field. */
export function buildHeatField(options: HeatFieldOptions & FieldSize) {
  const { points, valueKey, planeWidth = 1, planeHeight = 1, planeDepth = 1 } = options
  // A range taken from the points puts the lowest one at its minimum, and that point then leaves
  // no spot.
  const { min, max } = options.valueRange ?? heatValueRange(points, valueKey)
  const size = [options.texWidth, options.texHeight, options.texDepth ?? 1].map(side =>
    Math.max(1, Math.floor(side)),
  ) as Axes
  // Places are divided by these lengths, so a length of 1 leaves a fraction as it is.
  const lengths =
    options.coordinateMode === 'normalized'
      ? [1, 1, 1]
      : [planeWidth, planeHeight, planeDepth > 0 ? planeDepth : 1]
  const intensity = new Float32Array(size[0] * size[1] * size[2])
  for (const point of recordsOf(points)) {
    const value = valueOf(point, valueKey)
    const place = [numeric(point.x), numeric(point.y), numeric(point.z) ?? 0]
    // A missing z has already become 0, but a missing x or y drops the point. The check on max
    // also keeps the division below from meeting a range of zero or less.
    if (value === undefined || value <= min || max <= min || place.includes(undefined)) continue
    const amplitude = Math.min(1, (value - min) / (max - min))
    // Fractions run from the first texel to the last, hence the size less one: 0.5 on 9 texels is
    // texel 4. Places outside are moved to the edge.
    const center = lengths.map((length, axis) =>
      length > 0 ? clamp(place[axis]! / length, 0, 1) * (size[axis]! - 1) : 0,
    )
    splatGaussian(
      intensity,
      size,
      center as Axes,
      amplitude,
      spotWidth(amplitude, size, options),
      options.composition,
    )
  }
  const stops = options.colormapStops ?? (size[2] > 1 ? HEAT_STOPS_VOLUME : HEAT_STOPS_PLANE)
  const lut = options.lut ?? buildColorLut(stops, options.lutSize)
  return { rgba: colorize(intensity, lut, options.normalizeField !== false), intensity }
}

export const buildHeatField2D = (options: HeatFieldOptions & FieldSize) =>
  buildHeatField({ ...options, texDepth: 1 })

function heatValueRange(points: unknown, valueKey?: string) {
  const values = recordsOf(points).flatMap(point => valueOf(point, valueKey) ?? [])
  if (values.length === 0) return { min: 0, max: 1 }
  // Reducing, unlike spreading the list into Math.min, has no limit on the number of points.
  const min = values.reduce((least, value) => Math.min(least, value))
  const max = values.reduce((most, value) => Math.max(most, value))
  // Equal values get room on both sides: if each is 7, the range is 6 to 8 and each amplitude 0.5.
  return min === max ? { min: min - 1, max: max + 1 } : { min, max }
}

/**
 * The fallbacks apply to null or undefined. Something else that isn't a number under valueKey
 * doesn't fall through to `value`.
 */
function valueOf(point: JsonRecord, valueKey = 'value') {
  return numeric(ownField(point, valueKey) ?? point.value ?? point.temperature)
}

function spotWidth(amplitude: number, size: Axes, options: HeatFieldOptions) {
  const { sigmaPixels, sigmaScaleWithValue, sigmaBasePixels = 80 } = options
  // With scaling, sigmaPixels is ignored: an amplitude of 0.25 on a base of 80 gives 20. In a
  // volume of 256 by 256 by 8 texels that is then cut to 10, the least that the cap can be.
  const width = Math.max(
    0.5,
    sigmaScaleWithValue ? sigmaBasePixels * amplitude : (sigmaPixels ?? sigmaBasePixels),
  )
  // in a volume the work grows with the cube of the width
  return size[2] > 1 ? Math.min(width, clamp(0.28 * Math.min(...size), 10, 72)) : width
}

function splatGaussian(
  field: Float32Array,
  size: Axes,
  center: Axes,
  amplitude: number,
  sigma: number,
  composition = 'add',
) {
  // Three deviations out the weight is down to about 0.011, so the rest of the field is left
  // alone.
  const reach = Math.ceil(3 * sigma)
  // a Gaussian is the product of one along each axis, which spares an exponential for every texel
  const along = (axis: 0 | 1 | 2) => {
    // The span is clipped to the field. With 9 texels, a centre at 8 and a sigma of 1, it starts
    // at 5 and has 4 weights.
    const first = Math.max(0, Math.floor(center[axis] - reach))
    const length = Math.min(size[axis] - 1, Math.ceil(center[axis] + reach)) - first + 1
    const weightAt = (_: unknown, step: number) =>
      Math.exp(-((first + step - center[axis]) ** 2) / (2 * sigma ** 2))
    return { first, weights: Float64Array.from({ length }, weightAt) }
  }
  const [x, y, z] = [along(0), along(1), along(2)]
  for (const [layer, layerWeight] of z.weights.entries())
    for (const [row, rowWeight] of y.weights.entries()) {
      // x runs fastest, then y, then z, the order in which three's data textures expect their
      // texels.
      const start = ((z.first + layer) * size[1] + y.first + row) * size[0] + x.first
      for (let column = 0; column < x.weights.length; column++) {
        const amount = amplitude * layerWeight * rowWeight * x.weights[column]!
        const before = field[start + column]!
        field[start + column] = composition === 'max' ? Math.max(before, amount) : before + amount
      }
    }
}

function colorize(field: Float32Array, lut: Uint8Array, normalize: boolean) {
  // A field without spots has a peak of 0, and dividing by 1 instead keeps NaN out of the lookup.
  const peak = (normalize && field.reduce((most, value) => Math.max(most, value), 0)) || 1
  // The copy has a buffer of its own that starts at offset 0, so a table that is a view into a
  // larger buffer works too. Its length must be a multiple of 4, or the constructor throws. Each
  // colour then moves as one 32-bit word.
  const colors = new Uint32Array(Uint8Array.from(lut).buffer)
  const texels = new Uint32Array(field.length)
  for (let texel = 0; texel < field.length; texel++)
    texels[texel] = colors[Math.floor(Math.min(1, field[texel]! / peak) * (colors.length - 0.001))]!
  return new Uint8Array(texels.buffer)
}
