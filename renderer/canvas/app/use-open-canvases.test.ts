/*
 * Checks how several open canvases are opened, held still and saved together. The views are plain
 * objects that log to `events`, so the tests can compare the order in which saving, pausing and
 * dropping happen across canvases.
 */
import { expect, test } from 'vitest'
import { useOpenCanvases, type CanvasViewHandle } from './use-open-canvases.ts'

/** Views of canvases whose names say how they fare: "unreadable" and "unsaved" ones fail. */
function openCanvases() {
  const events: string[] = []
  const failing = async (path: string, name: string) => {
    if (path === name) throw new Error(name)
  }
  const viewOf = (runtimeKey: string, path: string): CanvasViewHandle => ({
    ...({} as Pick<CanvasViewHandle, 'canvas' | 'look' | 'changes'>),
    runtimeKey,
    opened: failing(path, 'unreadable'),
    retainedNodes: () => [{ id: path }],
    notice: '',
    createCanvasCopy: () => Promise.reject(new Error('not copied here')),
    saveBusy: false,
    async flushSave(whilePaused) {
      await failing(path, 'unsaved')
      events.push(`${path} saved`)
      // Awaited between the two log entries, so a nested pause shows up as entries enclosed by
      // this view's own.
      await whilePaused?.()
      events.push(`${path} goes on`)
    },
    latestRevision: seen => seen,
    cancelSave: () => void events.push(`${path} dropped`),
  })
  // Views are built anew from `open` on each call, and each keeps the path it was built with. The
  // callback may name `canvases` because it first runs after the assignment.
  const canvases = useOpenCanvases(() => canvases.open.value.map(({ key, path }) => viewOf(key, path)))
  return { canvases, events }
}

test('a canvas that can’t be read leaves the one before in front', async () => {
  const { canvases } = openCanvases()
  await canvases.show('a')
  await expect(canvases.show('unreadable')).rejects.toThrow('unreadable')
  expect(canvases.shown.value).toBe('a')
  expect(canvases.isOpen('unreadable')).toBe(false)
})

test('while files move, all canvases are saved and keep still', async () => {
  const { canvases, events } = openCanvases()
  await canvases.show('a')
  await canvases.show('b')
  await canvases.flushSave(() => {
    events.push('move')
    canvases.moved('b', 'c')
    canvases.close('a')
  })
  // Each view's save wraps the one before it in the list: b is outermost, then a, then the move.
  // They resume from the inside out. The last entry still says b, since that view was built before
  // the rename to c.
  expect(events).toEqual(['b saved', 'a saved', 'move', 'a dropped', 'a goes on', 'b goes on'])
  expect(canvases.shown.value).toBe('c')
})

test('what can’t be saved comes to the front, and the others are saved', async () => {
  const { canvases, events } = openCanvases()
  for (const path of ['unsaved', 'a', 'b']) await canvases.show(path)
  await expect(canvases.saveAll()).rejects.toThrow('unsaved')
  // The last one shown, b, was in front and saved well, so the front passes to the one that
  // failed.
  expect(canvases.shown.value).toBe('unsaved')
  expect(events).toEqual(expect.arrayContaining(['a saved', 'b saved']))
})
