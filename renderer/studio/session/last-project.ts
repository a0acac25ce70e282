import { DEFAULT_PROJECT } from '#renderer/shell'

const key = (owner: string) => `quorvex.project.${owner}`

/** The project that an account had open last. */
export function readLastProject(owner: string) {
  try {
    return localStorage.getItem(key(owner)) || DEFAULT_PROJECT
  } catch {
    return DEFAULT_PROJECT
  }
}

export function keepLastProject(owner: string, project: string) {
  try {
    if (owner) localStorage.setItem(key(owner), project)
  } catch {
    // the next start opens the default one
  }
}
