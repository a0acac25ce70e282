import type { GenerationJob } from '#contracts/generation/generation-records'
import { get } from './endpoint.ts'

/** Times are ISO texts. `summaryFrom` and `summaryTo` ask how many generations lie between them. */
export type HistoryQuery = {
  page?: number | string
  limit?: number | string
  model?: string
  kind?: string
  from?: string
  to?: string
  summaryFrom?: string
  summaryTo?: string
  /** What the answer is for. */
  view?: 'list'
}

/** The project's generations, the newest first. */
export const historyApi = {
  list: get('/api/imagine/history').takes<HistoryQuery>().gives<{
    items: GenerationJob[]
    page: number
    limit: number
    total: number
    summary: { runs: number } | null
  }>(),
}
