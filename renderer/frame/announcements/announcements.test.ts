/*
 * Tests which announcement shows and which dismissals are kept, on a `localStorage` made of a map
 * that is new for each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Announcement } from '#contracts/api/service'
import { currentAnnouncement, dismiss, readDismissed } from './announcements.ts'

const item = (id: string, more: Partial<Announcement> = {}): Announcement => ({
  id,
  version: 1,
  dismissible: true,
  title: id,
  body: '',
  ...more,
})

beforeEach(() => {
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    // A map gives undefined for a missing key, where real storage gives null.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
})

test('a dismissed announcement gives way, until its next version', () => {
  const urgent = item('urgent', { level: 'important' })
  const plain = item('plain')
  expect(currentAnnouncement([plain, urgent], [])).toBe(urgent)
  const dismissed = dismiss(urgent, [])
  // Read back from storage, so this also proves that `dismiss` has saved it.
  expect(currentAnnouncement([plain, urgent], readDismissed())).toBe(plain)
  const next = { ...urgent, version: 2 }
  expect(currentAnnouncement([plain, next], dismissed)).toBe(next)
  // Its key is still the dismissed `urgent@1`, but what can't be dismissed shows regardless.
  const lasting = { ...urgent, dismissible: false }
  expect(currentAnnouncement([lasting, plain], dismissed)).toBe(lasting)
})

test('no more than the last fifty are remembered', () => {
  let dismissed: string[] = []
  // Of `n0@1` to `n59@1` the first ten drop out, which leaves `n10@1` as the oldest.
  for (let number = 0; number < 60; number++) dismissed = dismiss(item(`n${number}`), dismissed)
  expect(readDismissed()).toHaveLength(50)
  expect(readDismissed().at(-1)).toBe('n59@1')
})
