import { expect, test } from 'vitest'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { findPlacementsBeside } from './add-beside.ts'

test('sixty nodes stand in columns, one shot below the other', () => {
  const graph = { nodes: { value: [] as GraphNode[] } } as CanvasGraph
  const board = { computedPosition: { x: 0, y: 100 }, dimensions: { width: 1000, height: 600 }, data: {} }
  const place = findPlacementsBeside(graph, board as GraphNode)
  const places = Array.from({ length: 60 }, () => place({ width: 700, height: 420 }, { step: 800 }))
  expect(Math.max(...places.map(({ y }) => y + 420))).toBeLessThan(4200)
  expect(places).toEqual(places.toSorted((one, other) => one.x - other.x || one.y - other.y))
  expect(new Set(places.map(({ x }) => x))).toEqual(
    new Set(Array.from({ length: 8 }, (_, column) => 1090 + 800 * column)),
  )
  const wanted = { x: 5000, y: -900 }
  expect(place({ width: 9, height: 9 }, { wanted })).toEqual(wanted)
  expect(place({ width: 9, height: 9 }, { wanted })).not.toEqual(wanted)
})
