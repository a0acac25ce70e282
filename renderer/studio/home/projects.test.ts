/*
 * Checks the pure project helpers on three small projects that differ in name, age and use:
 * ordering, search, the project shown when none is open, and free names.
 */
import { expect, test } from 'vitest'
import type { ListedProject } from '#contracts/api/projects'
import { findProjects, freeProjectName, shownProject, sortProjects } from './projects.ts'

const project = (id: string, name: string, createdAt: string, lastOpenedAt: string | null = null) =>
  ({ id, name, createdAt, lastOpenedAt, source: 'local', fileCount: 1 }) as const
const projects: ListedProject[] = [
  project('a', 'Äpfel', '2026-01-03T00:00:00Z'),
  project('b', 'Birnen', '2026-01-01T00:00:00Z', '2026-01-09T00:00:00Z'),
  project('c', 'apricots', ''),
]
const ids = (found: ListedProject[]) => found.map(({ id }) => id).join('')

test('projects are ordered by use, by age and by name', () => {
  // b was opened on the 9th, a counts by its creation on the 3rd, and c has no date at all, which
  // counts as 0.
  expect(ids(sortProjects(projects, 'recent'))).toBe('bac')
  expect(ids(sortProjects(projects, 'created'))).toBe('abc')
  // German sorting treats Ä like A, so "Äpfel" comes before "apricots": f precedes r.
  expect(ids(sortProjects(projects, 'name', 'de'))).toBe('acb')
  expect(ids(findProjects(projects, ' AP '))).toBe('c')
})

test('where no project is open, the one before it shows what the user has made', () => {
  expect(shownProject('default', projects)).toBe('b')
  expect(shownProject('default', [...projects, project('default', '', '')])).toBe('default')
  expect([shownProject('default', []), shownProject('new', projects)]).toEqual(['default', 'new'])
})

test('a new project takes the first free name', () => {
  expect(freeProjectName('未命名', ['未命名', '未命名 2', '未命名 4'])).toBe('未命名 3')
  // The base and the numbers 2 to 79 are taken, so the search runs out and the time 9:05 is added
  // unpadded, as 95.
  const all = ['未命名', ...Array.from({ length: 78 }, (_, index) => `未命名 ${index + 2}`)]
  expect(freeProjectName('未命名', all, new Date(2026, 0, 1, 9, 5))).toBe('未命名 95')
})
