/*
 * Works out the canvas font and spacing from a panel's text fields, holding each number within
 * limits. Fitting estimates from character counts and measures nothing.
 */
import { clamp, numeric, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { PanelRecord } from './panel-record.ts'

type Size = { width: number; height: number }

/** Font, line height and padding of a text panel; with `autoFit`, the text fills the panel. */
export function resolvePanelTextStyle(record: PanelRecord, { width, height }: Size) {
  const style = recordOf(record.textStyle)
  const least = clamp(numeric(style.minFontPx) ?? 10, 6, 120)
  // The lower limit wins: a maximum below the minimum is raised to it.
  const most = clamp(numeric(style.maxFontPx) ?? 72, least, 160)
  const given = numeric(record.fontSizePx) ?? numeric(style.fontSizePx) ?? 14
  const family = trimmed(style.fontFamily) || trimmed(record.fontFamily) || 'SimHei'
  const fitRatio = clamp(numeric(style.fitRatio) ?? 0.72, 0.3, 0.96)
  const padding = clamp(numeric(style.padding) ?? 5, 0, 64)
  const ownLineHeight = style.lineHeight == null ? undefined : numeric(style.lineHeight)
  const fixed = ownLineHeight === undefined ? undefined : clamp(ownLineHeight, 8, 180)
  // Clamped again after fitting, so a very long text stops at the minimum and may run past the
  // panel.
  const size = clamp(style.autoFit === true ? fitting(clamp(given, least, most)) : given, least, most)
  // Size 14 gives 17; at 6, the two extra pixels win and give 8.
  const lineHeight = fixed ?? Math.max(Math.round(size * 1.2), size + 2)
  return { font: `${size}px ${family}`, lineHeight, padding }

  function fitting(size: number) {
    const lines = record.text.split(/\r\n|\n/)
    const longest = Math.max(1, ...lines.map(line => line.length))
    const lineRatio = Math.max(1.1, fixed === undefined ? 1.22 : fixed / size)
    const inside = (side: number) => Math.max(1, side - 2 * padding) * fitRatio
    // A character is taken to be 0.62 of the font size wide. The tighter of width and height
    // decides.
    return Math.min(inside(width) / (longest * 0.62), inside(height) / (lines.length * lineRatio))
  }
}
