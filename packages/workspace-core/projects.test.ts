/*
 * Checks that a generated id passes the rule for given ones, and that texts unfit for a folder
 * name are refused.
 */
import { expect, test } from 'vitest'
import { newProjectId, projectId } from './projects.ts'

test('a new id is a name for a folder, as any id must be', () => {
  const id = newProjectId()
  expect([id, projectId(` ${id} `)]).toEqual([expect.stringMatching(/^[\da-f]{24}$/), id])
  expect(newProjectId()).not.toBe(id)
  // The last one is a single character over the limit of 64.
  for (const other of ['', '_trash', '.', 'a/b', '一', 'a'.repeat(65)])
    expect(() => projectId(other)).toThrow('项目 id 无效')
})
