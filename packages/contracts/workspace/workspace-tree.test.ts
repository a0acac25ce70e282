/*
 * Holds a folder's stored entries against what was seen at selection; a stale view gives 409 and a
 * malformed snapshot 422.
 */
import { expect, test } from 'vitest'
import { assertWorkspaceTreeSnapshot } from './workspace-tree.ts'

const folder = [
  { path: 'a', mime: 'inode/directory', revision: '1' },
  { path: 'a/x.png', mime: 'image/png', revision: '2' },
]
const seen = folder.map(({ path, revision }) => ({ path, revision }))

test('passes a single file, and a folder that is as it was selected', () => {
  // A lone file at the root passes without a snapshot, which a folder can't do.
  assertWorkspaceTreeSnapshot('a.png', [{ path: 'a.png', mime: 'image/png', revision: '1' }], {})
  assertWorkspaceTreeSnapshot('a', folder, { sourceEntries: seen })
})

// For the added file, one seen entry stands against two stored ones, so the sizes differ. For the
// changed one the sizes agree and revision "3" against "2" decides.
test.each<[string, unknown, number]>([
  ['no snapshot', undefined, 409],
  ['a file that was added since', seen.slice(0, 1), 409],
  ['a file that was removed since', [...seen, { path: 'a/y', revision: '3' }], 409],
  ['a file that was changed since', [seen[0], { path: 'a/x.png', revision: '3' }], 409],
  ['a snapshot that is no list', {}, 422],
  ['a file named twice', [seen[0], seen[0]], 422],
  ['a file outside the folder', [seen[0], { path: 'ab/x.png', revision: '2' }], 422],
  ['a blank revision', [seen[0], { path: 'a/x.png', revision: ' ' }], 422],
])('refuses a folder with %s', (_case, sourceEntries, status) => {
  expect(() => assertWorkspaceTreeSnapshot('a', folder, { sourceEntries })).toThrow(
    expect.objectContaining({ status }),
  )
})
