import { clamp, roundTo } from '#director-document/math/vectors'
import { formatSeconds } from '#renderer/i18n'

/** Between the labels and the lanes, half of it on each side of a lane. */
export const LANE_GAP = 20

export const timelineZoomLevel = (zoom: number) =>
  Number.isFinite(zoom) ? clamp(Math.round(zoom * 4) / 4, 1, 8) : 1

/** In pixels. */
export function timelineLayout(width: number, zoom: number) {
  const viewportWidth = Math.max(1, width)
  const labelWidth = clamp(Math.round(viewportWidth * 0.25), 76, 120)
  const visibleLaneWidth = Math.max(1, viewportWidth - labelWidth - LANE_GAP)
  const laneWidth = Math.max(80, visibleLaneWidth) * timelineZoomLevel(zoom)
  const maxScroll = Math.max(0, laneWidth - visibleLaneWidth)
  return {
    viewportWidth,
    labelWidth,
    visibleLaneWidth,
    laneWidth,
    surfaceWidth: labelWidth + LANE_GAP + laneWidth,
    maxScroll,
  }
}

export const timelineTimeAt = (pointerX: number, laneLeft: number, laneWidth: number, duration: number) =>
  Math.min(duration, roundTo(clamp((pointerX - laneLeft) / Math.max(1, laneWidth), 0, 1) * duration, 2))

/** The scroll that shows a time so many pixels from the visible lane's start. */
export const timelineScrollFor = (
  time: number,
  duration: number,
  laneWidth: number,
  visibleWidth: number,
  anchor = visibleWidth / 2,
) => clamp((time / Math.max(0.01, duration)) * laneWidth - anchor, 0, Math.max(0, laneWidth - visibleWidth))

/** Round times at least 64 pixels apart, and the end. */
export function timelineTicks(duration: number, laneWidth: number) {
  const wanted = Math.max(0.01, (duration * 64) / Math.max(1, laneWidth))
  const magnitude = 10 ** Math.floor(Math.log10(wanted))
  const step = Math.max(0.01, magnitude * [1, 2, 5, 10].find(factor => factor * magnitude >= wanted)!)
  const ticks: number[] = []
  for (let index = 0; index < 255 && roundTo(index * step, 8) < duration; index++)
    ticks.push(roundTo(index * step, 8))
  if (ticks.length > 1 && ((duration - ticks.at(-1)!) / duration) * laneWidth < 42) ticks.pop()
  return [...ticks, duration]
}

export const tickLabel = (time: number) => formatSeconds(time, 2)
