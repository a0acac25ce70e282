/*
 * Checks the record that carries a choice from the library to the studio: what replaces what, what
 * survives being taken, and what expires. Each test gets an empty storage in memory and a clock
 * that moves only when told, so stored times can be compared exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  clearLibraryHandoff,
  returnLibraryHandoff,
  selectLibraryCase,
  takeLibraryHandoffs,
} from './library-handoff.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 })
  const stored = new Map<string, string>()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a second thought of the same kind replaces the first, and another kind starts anew', () => {
  const first = selectLibraryCase({ type: 'prompt', text: 'a fox' })
  vi.advanceTimersByTime(60_000)
  const second = selectLibraryCase({ type: 'prompt', text: 'two foxes' })
  // The id and the end of the ten minutes stay, so choosing again doesn't prolong them.
  expect(second).toEqual({ ...first, text: 'two foxes', selectedAt: 1_060_000 })

  const video = selectLibraryCase({ type: 'video', sources: ['1', '2', '3', '4', '5'] })
  expect(video.handoffId).not.toBe(first.handoffId)
  expect(takeLibraryHandoffs()).toEqual([{ ...video, sources: ['1', '2', '3', '4'] }])
})

test('each one that the studio has taken stays until it is there; one that failed gives way to the next choice', () => {
  const choose = (title: string) => selectLibraryCase({ type: 'video', sources: [] }, title).handoffId
  const onTheirWay = () => takeLibraryHandoffs().map(({ title }) => title)
  const first = choose('Foxes')
  onTheirWay()
  const second = choose('Hares')
  expect(onTheirWay()).toEqual(['Foxes', 'Hares'])
  returnLibraryHandoff(second)
  expect(onTheirWay()).toEqual(['Foxes', 'Hares'])
  // The last look took "Hares" again, so it has to be returned once more before "Owls" can take
  // its place and id.
  returnLibraryHandoff(second)
  choose('Owls')
  clearLibraryHandoff(first)
  expect(onTheirWay()).toEqual(['Owls'])
})

test('an old selection is refused once, then forgotten', () => {
  selectLibraryCase({ type: 'reference', images: [{ url: 'a' }, { url: 'b' }] })
  // Exactly ten minutes is already too late. The refusal drops the old entry, so the same call
  // then succeeds.
  vi.advanceTimersByTime(600_000)
  const again = () => selectLibraryCase({ type: 'reference', images: [{ url: 'c' }] })
  expect(again).toThrow('这次选择已过期')
  expect(again()).toMatchObject({ images: [{ url: 'c' }] })
  expect(() => selectLibraryCase({ type: 'prompt', text: 'x'.repeat(64_001) })).toThrow('提示词太长')
})
