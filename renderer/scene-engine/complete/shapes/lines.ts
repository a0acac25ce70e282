/*
 * Turns a record's points into a line object and adds it to the parent. A line width in the
 * record's material sends it down the wide path, which falls back to the plain one for separate
 * segments and loops. Both paths flatten the points first and give up with undefined when there
 * are none. They end in the same step, which names, places and adds the object.
 */
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, numeric, recordOf, recordsOf } from '#renderer/scene-engine/basics/values'
import { readColor } from '#renderer/scene-engine/builders/colors'
import { addRecordObject, applyRecordPlacement } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { createWideLine } from '#renderer/scene-engine/complete/native/wide-line'
import {
  BufferAttribute,
  BufferGeometry,
  Line,
  LineBasicMaterial,
  LineLoop,
  LineSegments,
  type Object3D,
} from 'three'

/**
 * Holds just the topologies that differ from one connected line, so a miss in this map means an
 * ordinary Line.
 */
const TOPOLOGIES = new Map<string, typeof Line>([
  ...['linesegments', 'line_segments', 'segments'].map(name => [name, LineSegments] as const),
  ...['lineloop', 'line_loop', 'loop'].map(name => [name, LineLoop] as const),
])

/** Thin, unless the record gives a width. */
export const createLineObject = (record: ObjectRecord, parent: Object3D) =>
  (recordOf(record.material).linewidth ? createLine2 : createLine)(record, parent)

function createLine(record: ObjectRecord, parent: Object3D) {
  const positions = positionsOf(record)
  if (positions.length === 0) return undefined
  const { color, transparent, opacity, linecap, linejoin, fog } = recordOf(record.material)
  const material = new LineBasicMaterial({
    color: readColor(color) ?? '#ffffff',
    transparent: Boolean(transparent),
    opacity: numeric(opacity) ?? 1,
    linecap: linecap === 'butt' || linecap === 'square' ? linecap : 'round',
    linejoin: linejoin === 'bevel' || linejoin === 'miter' ? linejoin : 'round',
    fog: Boolean(fog ?? true),
  })
  // Three numbers make a vertex, which relies on positionsOf writing x, y and z for every point it
  // reads.
  const geometry = new BufferGeometry().setAttribute(
    'position',
    new BufferAttribute(Float32Array.from(positions), 3),
  )
  const Topology = TOPOLOGIES.get(topologyOf(record)) ?? Line
  return addLine(new Topology(trackDisposable(geometry), trackDisposable(material)), record, parent)
}

/** Of adjustable width. */
function createLine2(record: ObjectRecord, parent: Object3D) {
  const positions = positionsOf(record)
  if (positions.length === 0) return undefined
  // Asked before a wide line is built, since that path draws a connected line and would join up
  // what the record wants separate or closed.
  if (TOPOLOGIES.has(topologyOf(record))) {
    const topology = String(record.topology ?? record.lineTopology)
    sceneLogger.warn(
      `[createLine2] topology ${topology} topology does not support adjustable line width, fell back to createLine`,
    )
    return createLine(record, parent)
  }
  return addLine(createWideLine(positions, record), record, parent)
}

function addLine<T extends Object3D>(line: T, record: ObjectRecord, parent: Object3D) {
  line.name = String(record.name || 'newLine')
  // An objType the record already carries wins over the plain 'line'.
  Object.assign(line, { objType: record.objType || 'line' })
  return addRecordObject(applyRecordPlacement(line, record), record, parent)
}

const topologyOf = ({ topology, lineTopology }: ObjectRecord) => kindKey(topology ?? lineTopology)

/**
 * A coordinate that can't be read becomes 0 and its point stays, so the length remains a multiple
 * of three: x 1 and z 2 without a y give 1, 0, 2.
 */
const positionsOf = ({ points }: ObjectRecord) =>
  recordsOf(points).flatMap(({ x, y, z }) => [x, y, z].map(value => numeric(value) ?? 0))
