// Outlines that a person or a model writes as lists of points.
import { isRecord } from '#contracts/json'
import { clamp, kindKey, listOf, recordOf } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { Path, Shape, Vector2 } from 'three'

export type ContourCheck = { ok: boolean; warn?: boolean; code?: string }

/** How far a point may be from an edge and still touch it. */
const TOUCH = 1e-9

/** The outline stands in the record's `shape`, or in the record itself. */
export const outlineOf = (record: ObjectRecord) => (isRecord(record.shape) ? record.shape : record)

/** Empty with fewer than three usable points. */
function readContour(contour: unknown) {
  const points = listOf(contour)
    .map(point => (Array.isArray(point) ? point : [recordOf(point).x, recordOf(point).y]))
    .filter(([x, y]) => x != null && y != null)
    .map(([x, y]) => new Vector2(Number(x), Number(y)))
    .filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y))
  // an outline closes by itself, yet many repeat its first point at the end
  if (points.length > 1 && points.at(-1)!.equals(points[0]!)) points.pop()
  return points.length < 3 ? [] : points
}

const holesOf = (outline: ObjectRecord) =>
  listOf(outline.holes)
    .map(readContour)
    .filter(hole => hole.length > 0)

export function validateShapeContour(outline: ObjectRecord, record: ObjectRecord): ContourCheck {
  const contour = readContour(outline.contour)
  if (contour.length === 0) return { ok: false, code: 'E_SHAPE_CONTOUR_INVALID' }
  const { selfIntersect } = recordOf(record.shapeValidation ?? outline.shapeValidation)
  const mode = kindKey(selfIntersect)
  if (mode === 'off' || ![contour, ...holesOf(outline)].some(crossesItself)) return { ok: true }
  const code = 'E_SHAPE_CONTOUR_SELF_INTERSECT'
  return mode === 'warn' ? { ok: true, warn: true, code } : { ok: false, code }
}

export function buildShape(outline: ObjectRecord) {
  const shape = new Shape(readContour(outline.contour))
  shape.holes = holesOf(outline).map(hole => new Path(hole))
  return shape
}

/** A closed outline whose edges cross, or touch elsewhere than at their common corner. */
function crossesItself(points: Vector2[]) {
  const edges = points.map((from, index) => [from, points[(index + 1) % points.length]!] as const)
  return edges.some(([a, b], first) =>
    edges.some(([c, d], second) => {
      const areNeighbours = second === first + 1 || (first === 0 && second === edges.length - 1)
      return second > first && !areNeighbours && edgesMeet(a, b, c, d)
    }),
  )
}

function edgesMeet(a: Vector2, b: Vector2, c: Vector2, d: Vector2) {
  const sides = [turn(a, b, c), turn(a, b, d), turn(c, d, a), turn(c, d, b)] as const
  const touches = [isBetween(c, a, b), isBetween(d, a, b), isBetween(a, c, d), isBetween(b, c, d)]
  if (sides.some((side, index) => side === 0 && touches[index])) return true
  return sides[0] > 0 !== sides[1] > 0 && sides[2] > 0 !== sides[3] > 0
}

const turn = (p: Vector2, q: Vector2, r: Vector2) => (q.x - p.x) * (r.y - p.y) - (q.y - p.y) * (r.x - p.x)

function isBetween(point: Vector2, from: Vector2, to: Vector2) {
  return (['x', 'y'] as const).every(axis => {
    const [least, most] = [Math.min(from[axis], to[axis]) - TOUCH, Math.max(from[axis], to[axis]) + TOUCH]
    return clamp(point[axis], least, most) === point[axis]
  })
}
