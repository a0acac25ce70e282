import type { ListedProject } from '#contracts/api/projects'
import { DEFAULT_PROJECT } from '#renderer/scope'

export type ProjectOrder = 'recent' | 'created' | 'name'

export const lastUsed = ({ lastOpenedAt, createdAt }: ListedProject) => lastOpenedAt || createdAt || ''
const time = (date?: string) => Date.parse(date ?? '') || 0

export function sortProjects(projects: ListedProject[], order: ProjectOrder, locale?: string) {
  const compare: Record<ProjectOrder, (a: ListedProject, b: ListedProject) => number> = {
    recent: (a, b) => time(lastUsed(b)) - time(lastUsed(a)),
    created: (a, b) => time(b.createdAt) - time(a.createdAt),
    name: (a, b) => a.name.localeCompare(b.name, locale),
  }
  return projects.toSorted(compare[order])
}

/**
 * The project whose works are shown: the open one. Where none is open, as after the last one was deleted, it is the one
 * before it: otherwise all that the user has made would seem gone.
 */
export function shownProject(open: string, projects: ListedProject[]) {
  const isOpen = open !== DEFAULT_PROJECT || projects.some(({ id }) => id === open)
  return isOpen ? open : (sortProjects(projects, 'recent')[0]?.id ?? open)
}

export function findProjects(projects: ListedProject[], search: string) {
  const text = search.trim().toLowerCase()
  return projects.filter(({ name }) => name.toLowerCase().includes(text))
}

/** A name that no other project has: the base, or the base and a number. */
export function freeProjectName(base: string, taken: string[], now = new Date()) {
  for (let number = 1; number < 80; number++) {
    const name = number === 1 ? base : `${base} ${number}`
    if (!taken.includes(name)) return name
  }
  return `${base} ${now.getHours()}${now.getMinutes()}`
}
