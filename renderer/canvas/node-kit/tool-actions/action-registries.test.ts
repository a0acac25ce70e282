/*
 * Runs registry actions against a small view object that the tests alter while an action waits, to
 * see when a second run is refused and when a running one is broken off.
 */
import { expect, test } from 'vitest'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { createNodeActionRegistry } from './action-registries.ts'

function open() {
  const node = { id: 'one' } as GraphNode
  const view = { active: true, node }
  const registry = createNodeActionRegistry(
    { scope: () => 'canvas', active: () => view.active, findNode: () => view.node },
    ['crop'],
  )
  // The handler waits for this promise, so a test can change things mid-action; assertCurrent runs
  // only after finish().
  const { promise, resolve: finish } = Promise.withResolvers<void>()
  const unregister = registry.register(node, {
    available: () => true,
    run: (_action, { assertCurrent }) => promise.then(assertCurrent),
  })
  return { node, view, registry, finish, unregister }
}

test('a node runs one action at a time', async () => {
  const { node, registry, finish } = open()
  const first = registry.run(node, 'crop')
  expect(await registry.run(node, 'crop')).toBe(false)
  finish()
  expect(await first).toBe(true)
  expect(registry.candidates('crop')).toEqual([node])
})

// The change falls between run and finish. In the second row the copy keeps the id, so only the
// object's identity tells the nodes apart.
test.each<[string, (opened: ReturnType<typeof open>) => unknown]>([
  ['the user turns to another canvas', ({ view }) => (view.active = false)],
  ['another node takes its id', ({ view }) => (view.node = { ...view.node })],
  ['its body goes', ({ unregister }) => unregister()],
  ['the view closes', ({ registry }) => registry.dispose()],
])('an action stops when %s', async (_name, change) => {
  const opened = open()
  const running = opened.registry.run(opened.node, 'crop')
  change(opened)
  opened.finish()
  await expect(running).rejects.toThrow('原节点已变化')
  expect(opened.registry.candidates('crop')).toEqual([])
})
