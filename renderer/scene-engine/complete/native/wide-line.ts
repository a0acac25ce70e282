import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { windowSize } from '#renderer/scene-engine/basics/platform'
import { finite, listOf, numeric, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import { readColorNumber } from '#renderer/scene-engine/builders/colors'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Viewport } from '#renderer/scene-engine/runtime/cameras'
import { Line2 } from 'three/addons/lines/Line2.js'
import { LineGeometry } from 'three/addons/lines/LineGeometry.js'
import { LineMaterial } from 'three/addons/lines/LineMaterial.js'

/** By hand, since the object parser can't read one. */
export function buildWideLine(record: ObjectRecord, viewport?: Viewport) {
  const positions = listOf(recordOf(record.geometry).positions).map(value => numeric(value) ?? 0)
  if (positions.length < 6) {
    sceneLogger.warn(
      '[nativeObjectBuilder] Line2 requires geometry.positions (at least 2 points):',
      record.name,
    )
    return undefined
  }
  const whole = positions.slice(0, positions.length - (positions.length % 3))
  return createWideLine(whole, record, viewport)
}

export function createWideLine(
  positions: number[],
  record: ObjectRecord,
  { width, height }: Viewport = windowSize(),
) {
  const { color, linewidth, transparent, opacity, worldUnits } = recordOf(record.material)
  const material = new LineMaterial({
    color: readColorNumber(color) ?? 0xffffff,
    linewidth: finite(linewidth) ?? 1,
    transparent: transparent === true,
    opacity: finite(opacity) ?? 1,
    worldUnits: worldUnits === true,
  })
  material.resolution.set(width, height)
  const geometry = new LineGeometry().setPositions(positions)
  const line = new Line2(trackDisposable(geometry), trackDisposable(material)).computeLineDistances()
  line.name = trimmed(record.name)
  return line
}
