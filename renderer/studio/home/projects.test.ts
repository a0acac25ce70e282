import { expect, test } from 'vitest'
import { findProjects, freeProjectName, sortProjects, type Project } from './projects.ts'

const projects: Project[] = [
  { id: 'a', name: 'Äpfel', createdAt: '2026-01-03T00:00:00Z' },
  { id: 'b', name: 'Birnen', createdAt: '2026-01-01T00:00:00Z', lastOpenedAt: '2026-01-09T00:00:00Z' },
  { id: 'c', name: 'apricots' },
]
const ids = (found: Project[]) => found.map(({ id }) => id).join('')

test('projects are ordered by use, by age and by name', () => {
  expect(ids(sortProjects(projects, 'recent'))).toBe('bac')
  expect(ids(sortProjects(projects, 'created'))).toBe('abc')
  expect(ids(sortProjects(projects, 'name', 'de'))).toBe('acb')
  expect(ids(findProjects(projects, ' AP '))).toBe('c')
})

test('a new project takes the first free name', () => {
  expect(freeProjectName('未命名', ['未命名', '未命名 2', '未命名 4'])).toBe('未命名 3')
  const all = ['未命名', ...Array.from({ length: 78 }, (_, index) => `未命名 ${index + 2}`)]
  expect(freeProjectName('未命名', all, new Date(2026, 0, 1, 9, 5))).toBe('未命名 95')
})
