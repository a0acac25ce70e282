import { clamp, numeric, recordsOf, safeEntries, trimmed } from '#renderer/scene-engine/basics/values'

/** Colours at places from 0 to 1. */
export type ColorStops = { t: number; color: string }[] | Record<number, string>

export const HEAT_STOPS_PLANE = { 0: '#fff', 0.3: '#0349df', 0.6: '#33f900', 0.8: '#e2fa00', 1: '#f00' }

/** A volume's density is its brightest channel, so black is clear. */
export const HEAT_STOPS_VOLUME = { ...HEAT_STOPS_PLANE, 0: '#000000' }

const GREYS = { 0: '#000', 1: '#fff' }

/** RGBA bytes. The first and the last stop's colours go on beyond them. */
export function buildColorLut(given: ColorStops, size = 256) {
  const stops = [readStops(given), readStops(GREYS)].find(list => list.length > 0)!
  const lut = new Uint8Array(size * 4)
  for (let entry = 0; entry < size; entry++) {
    const x = size > 1 ? entry / (size - 1) : 0
    const upper = stops.find(stop => stop.t >= x) ?? stops.at(-1)!
    const lower = stops.findLast(stop => stop.t < x) ?? upper
    const share = upper.t > lower.t ? (x - lower.t) / (upper.t - lower.t) : 0
    const channels = lower.rgb.map((from, channel) => Math.round(from + (upper.rgb[channel]! - from) * share))
    lut.set([...channels, 255], entry * 4)
  }
  return lut
}

/** White for whatever isn't three or six hexadecimal digits. */
function parseHexColor(text: unknown) {
  const written = trimmed(text).replace('#', '').trim()
  const digits = written.length === 3 ? written.replace(/./g, '$&$&') : written
  return [0, 2, 4].map(at => (/^[\da-f]{6}$/i.test(digits) ? parseInt(digits.slice(at, at + 2), 16) : 255))
}

function readStops(stops: ColorStops) {
  const pairs = Array.isArray(stops) ? recordsOf(stops).map(({ t, color }) => [t, color]) : safeEntries(stops)
  return pairs
    .map(([t, color]) => ({ t: clamp(numeric(t) ?? 0, 0, 1), rgb: parseHexColor(color) }))
    .sort((a, b) => a.t - b.t)
}
