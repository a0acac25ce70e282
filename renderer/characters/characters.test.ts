/*
 * Checks the pure functions that read, order, search and resolve characters, with loose records as
 * input and no server or DOM.
 */
import { expect, test } from 'vitest'
import { characterKey, findCharacters, characterImageFile, readCharacters } from './characters.ts'

const character = (id: string, projectId: unknown, more: object = {}) => ({
  id,
  name: `Mia ${id}`,
  projectId,
  ...more,
})

test('characters are listed by their last change, and told apart by project and id', () => {
  const all = readCharacters([
    character('a', 'p1', { createdAt: '2026-01-01T00:00:00Z' }),
    character('a', 'p2', { createdAt: '2025-01-01T00:00:00Z', updatedAt: '2026-02-01T00:00:00Z' }),
    character('b', undefined),
    'broken',
  ])
  // The character of p2 was created earlier, but its later update puts it first. The one without a
  // project and the bare string are dropped.
  expect(all.map(characterKey)).toEqual(['p2:a', 'p1:a'])
})

test('a search also finds by project and description', () => {
  const all = readCharacters([
    character('a', 'p1', { projectName: 'Der Wald' }),
    character('b', 'p1', { description: 'lives in the WALD' }),
    character('c', 'p1'),
  ])
  // Trimming and lower case let ' wald ' match both 'Der Wald' and 'WALD'.
  expect(findCharacters(all, ' wald ').map(({ id }) => id)).toEqual(['a', 'b'])
})

test('a picture on the web is no project file', () => {
  // Reading drops the empty path, so two of the three pictures remain.
  const [mia] = readCharacters([
    character('a', 'p1', {
      images: [{ path: 'https://example.com/mia.png' }, { path: '' }, { path: 'mia.png' }],
    }),
  ])
  expect(mia!.images.map(({ path }) => characterImageFile(mia!, path))).toEqual([
    undefined,
    { path: 'mia.png', project: 'p1' },
  ])
})
