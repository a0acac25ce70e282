import type { GenerationEstimate, GenerationJob, ImageFit } from '#contracts/generation/generation-records'
import type { JsonRecord } from '#contracts/json'
import { get, optionalText, post, text } from './endpoint.ts'

/** What is ordered, as `renderer/generation` makes it of a node's request. The estimate of an order is asked alike. */
type Order = JsonRecord
/** The job that fills a folder; null where none does. */
type Found = { ok: true; task: GenerationJob | null }

const JOBS = '/api/imagine/generation'
const job = { id: text }
/** `access` is a job's own token, where it has one. */
const followed = { ...job, access: optionalText }

export const imageGenerationApi = {
  estimate: post('/api/imagine/estimate').takes<Order>().gives<GenerationEstimate>(),
  order: post('/api/imagine/generate').takes<Order>().gives<GenerationJob>(),
  find: get(`${JOBS}/node`, { outputDirectory: text }).gives<Found>(),
  job: get(`${JOBS}/:id`, followed).gives<GenerationJob>(),
}

const VIDEOS = '/api/imagine/video'

export const videoGenerationApi = {
  estimate: post(`${VIDEOS}/estimate`).takes<Order>().gives<GenerationEstimate>(),
  order: post(VIDEOS).takes<Order>().gives<GenerationJob>(),
  find: get(`${VIDEOS}/node`, { outputDirectory: text }).gives<Found>(),
  job: get(`${VIDEOS}/:id`, followed).gives<GenerationJob>(),
}

/** The same for images and videos. */
export const generationJobsApi = {
  cancel: post(`${JOBS}/:id/cancel`, job).gives<GenerationJob>(),
  /** The project file of a finished video; empty until it is there. */
  restore: post(`${JOBS}/:id/restore`, job).gives<{ path: string }>(),
  /** An address under which the service's models find a project file, in a form that they take. */
  referenceUrl: post('/api/imagine/reference-url')
    .takes<{ path: string; fit?: ImageFit }>()
    .gives<{ url: string }>(),
}
