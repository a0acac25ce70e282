import type { GenerationStatus } from '#contracts/generation/generation-records'
import { get, post, text } from './endpoint.ts'

export type Project = {
  id: string
  name: string
  /** Account projects come and go with the signed-in account. */
  source: 'local' | 'account'
  createdAt: string
  lastOpenedAt: string | null
}
export type ListedProject = Project & { fileCount: number }

/** A generation that is yet to end, and the folder for which it is made. */
export type UnfinishedJob = { requestId: string; directory: string; status: GenerationStatus }

const PROJECTS = '/api/imagine/workspace/projects'

export const projectsApi = {
  list: get(PROJECTS).gives<{ projects: ListedProject[] }>(),
  create: post(PROJECTS, { name: text }).gives<{ project: Project }>(),
  open: post(`${PROJECTS}/open`, { id: text }).gives<{ project: Project }>(),
  rename: post(`${PROJECTS}/rename`, { id: text, name: text }).gives<{ ok: true; project: Project }>(),
  /** The generations that would be cancelled with it. */
  unfinished: get(`${PROJECTS}/unfinished`, { id: text }).gives<{ jobs: UnfinishedJob[] }>(),
  remove: post(`${PROJECTS}/remove`, { id: text }).gives<{ ok: true }>(),
}
