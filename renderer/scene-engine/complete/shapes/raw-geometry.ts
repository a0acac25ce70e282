/*
 * Builds a three.js geometry from plain lists of numbers, or answers with a code and a message.
 * Positions are read first, because the vertex count they give is what indices, normals and UVs
 * are held against. Unusable positions or a broken limit refuse the mesh before any geometry is
 * made, while UVs of the wrong length are merely left out.
 */
import { isRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { isFilledList, isFiniteNumber, listOf, recordOf } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { BufferAttribute, BufferGeometry } from 'three'

/** So that a list written by a model stays within what any graphics card indexes. */
const MOST_VERTICES = 65_536
const MOST_TRIANGLES = 131_072

/**
 * The undefined members let a caller take all three fields apart and tell success from failure by
 * testing geometry alone.
 */
type Built = { geometry: BufferGeometry; code?: undefined; error?: undefined }
type Failed = { geometry?: undefined; code: string; error: string }

/** Over a limit, it is refused whole and never cut down. */
export function buildBufferGeometry(record: ObjectRecord): Built | Failed {
  const { positions, indices, normals, uvs } = recordOf(record.geometry)
  const points = readTriples(positions)
  if (!points) return { code: 'E_BUFFER_MESH_MISSING_POSITIONS', error: 'missing or invalid positions' }
  const vertices = points.length / 3
  // Undefined means there is no index, and the vertices then form triangles in the order they
  // stand, three at a time.
  const index = readIndices(indices)
  const error = brokenLimit(vertices, index)
  if (error) return { code: 'E_BUFFER_MESH_LIMIT_EXCEEDED', error }

  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(points, 3))
  if (index) geometry.setIndex(new BufferAttribute(index, 1))
  const directions = readTriples(normals)
  // Given normals count when there is one for each vertex. They are computed where the record
  // brings none.
  if (directions?.length === points.length)
    geometry.setAttribute('normal', new BufferAttribute(directions, 3))
  else if (!isFilledList(normals)) geometry.computeVertexNormals()
  const places = readPairs(uvs)
  if (places.length === vertices * 2) geometry.setAttribute('uv', new BufferAttribute(places, 2))
  return { geometry: trackDisposable(geometry) }
}

function brokenLimit(vertices: number, index: Uint32Array | undefined) {
  const triangles = index ? index.length / 3 : vertices / 3
  // Without an index the highest vertex used is the last one, so the range check can't fail. The
  // reduce avoids spreading a long list into arguments, which can overflow the stack.
  const maxIndex = index ? index.reduce((most, entry) => Math.max(most, entry), 0) : vertices - 1
  if (vertices > MOST_VERTICES) return `vertex count ${vertices} exceeds ${MOST_VERTICES}`
  if (triangles > MOST_TRIANGLES) return `triangle count ${triangles} exceeds ${MOST_TRIANGLES}`
  return maxIndex >= vertices ? `index out of range (maxIndex=${maxIndex}, vertices=${vertices})` : ''
}

/** Flat, or a list of points. */
function readTriples(list: unknown) {
  const entries = listOf(list)
  // The first entry decides how the whole list is read. Nine numbers are the least that make a
  // triangle.
  const numbers =
    typeof entries[0] === 'number'
      ? entries.map(Number).filter(isFiniteNumber)
      : entries.flatMap(pointOf).map(Number)
  // one point that is no number makes the library lose the whole mesh
  const isUsable = numbers.length >= 9 && numbers.length % 3 === 0 && numbers.every(isFiniteNumber)
  return isUsable ? Float32Array.from(numbers) : undefined
}

/**
 * A missing coordinate stays undefined and turns into NaN in readTriples, which refuses the list:
 * [0, 1] isn't taken for a point at z 0.
 */
function pointOf(point: unknown): unknown[] {
  if (Array.isArray(point)) return [point[0], point[1], point[2]]
  return isRecord(point) ? [point.x, point.y, point.z] : []
}

/**
 * A nested entry with fewer than two numbers adds nothing, and a longer one loses what follows its
 * first two.
 */
function readPairs(list: unknown) {
  const numbers = listOf(list).flatMap(entry =>
    Array.isArray(entry) ? (entry.length < 2 ? [] : entry.slice(0, 2)) : [entry],
  )
  return Float32Array.from(numbers.map(Number))
}

function readIndices(list: unknown) {
  const numbers = listOf(list)
    .map(entry => Math.floor(Number(entry)))
    .filter(isFiniteNumber)
  // The unsigned array turns -1 into 4294967295, which brokenLimit then reports as out of range.
  return numbers.length >= 3 && numbers.length % 3 === 0 ? Uint32Array.from(numbers) : undefined
}
