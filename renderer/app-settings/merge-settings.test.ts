/*
 * Checks how changes made on a page join a stored record that the page hadn't read yet. Each row
 * gives a base, the page's current state and the sections expected to differ, and the shared
 * record supplies everything else.
 */
import { expect, test } from 'vitest'
import { mergeSettings } from './merge-settings.ts'

const MINE = 'quorvex.promptPresets.mine'
/**
 * The `future` section and the `grid` store are in none of the rows, so they show that unknown
 * values survive.
 */
const stored = {
  changedAt: 5,
  ui: { language: 'de', theme: 'dark', fontScale: 110 },
  general: { canvasShortcuts: { undo: 'mod+u' } },
  nodes: { disabledNodeTypes: ['remote-audioNode'] },
  stores: { [MINE]: [{ id: 'a' }, { id: 'b' }], grid: 1 },
  future: { kept: true },
}

/** What the page began with, what it has become there, and what is then new in the stored record. */
test.each([
  ['nothing', {}, {}, {}],
  ['a trifle on an empty page', {}, { stores: { panel: 'assets' } }, { stores: { panel: 'assets' } }],
  [
    'a look, which is stored as it was shown',
    {},
    { ui: { language: 'system', theme: 'light', fontScale: 100, radius: 16, visualVersion: 2 } },
    { ui: { language: 'de', theme: 'light', fontScale: 110 } },
  ],
  [
    'a saved prompt',
    {},
    { stores: { [MINE]: [{ id: 'new' }] } },
    { stores: { [MINE]: [{ id: 'new' }, { id: 'a' }, { id: 'b' }] } },
  ],
  [
    'one that was deleted, and one that others have added',
    { stores: { [MINE]: [{ id: 'a' }] } },
    { stores: { [MINE]: [] } },
    { stores: { [MINE]: [{ id: 'b' }] } },
  ],
  [
    'a shortcut',
    {},
    { general: { canvasShortcuts: { redo: 'mod+r' } } },
    { general: { canvasShortcuts: { redo: 'mod+r', undo: 'mod+u' } } },
  ],
  [
    'a kind of node',
    {},
    { nodes: { disabledNodeTypes: ['remote-clipEditNode'] } },
    { nodes: { disabledNodeTypes: ['remote-clipEditNode', 'remote-audioNode'] } },
  ],
])('%s joins what is stored', (_name, base, current, changed) => {
  // In the look row, language and font scale equal the defaults that fill the empty base, so the
  // stored 'de' and 110 win, while the theme 'light' differs from 'system' and is taken.
  const merged = mergeSettings(stored, base, current)
  // Arrays must match in length here, so a deleted prompt that came back would fail its row.
  expect(merged).toMatchObject(changed)
  const untouched = Object.entries(stored).filter(([section]) => !(section in current))
  expect(merged).toMatchObject(Object.fromEntries(untouched))
  // Some rows change `stores` itself, which the check of untouched sections then skips.
  expect(merged).toMatchObject({ stores: { grid: 1 } })
})
