import { recall, remember } from '#renderer/page'
import { DEFAULT_PROJECT } from '#renderer/scope'

const key = (owner: string) => `quorvex.project.${owner}`

/** The project that an account had open last. */
export const readLastProject = (owner: string) => recall(key(owner)) || DEFAULT_PROJECT

export function keepLastProject(owner: string, project: string) {
  if (owner) remember(key(owner), project)
}
