import type { ReferenceHistoryEntry } from './reference-history.ts'

/** A generation's place in life, as the page hears of it. What each means stands in `generation-rules.ts`. */
export type GenerationStatus =
  | 'submitting'
  | 'confirming'
  | 'queued'
  | 'running'
  | 'saving'
  | 'succeeded'
  | 'failed'
  | 'cancelled'
  | 'expired'

/** One image or video generation, as the local server's routes answer it. Further fields of the cloud's are kept. */
export type GenerationJob = {
  ok?: boolean
  requestId?: string
  status?: GenerationStatus
  /** See `isUncertain`. */
  submissionUncertain?: boolean
  submissionPhase?: 'preparing'
  /** The service has turned the order away, and with which answer. */
  refusal?: { status?: number; activeRequestId?: string; errorExplanation?: GenerationErrorExplanation }
  cancellationRequested?: boolean
  model?: string
  modelLabel?: string
  prompt?: string
  referenceHistory?: ReferenceHistoryEntry[]
  /** 0 to 100, also as text with a percent sign. */
  progress?: number | string
  pollAfterMs?: number
  startedAt?: string
  duration?: number
  points?: number
  reservedPoints?: number
  chargedPoints?: number
  /** The account's points after the operation. */
  balance?: number
  error?: string
  errorExplanation?: GenerationErrorExplanation
  images?: GenerationMediaItem[]
  video?: GenerationMediaItem | null
  parameters?: Record<string, unknown>
  delivery?: { target: 'desktop'; status: string }
  savingRetry?: { attempt: number; at: number }
  accessToken?: string
  /** Of an expired job: the results that are safe on this device. */
  localRecovery?: { total: number; saved: number; items: (GenerationMediaItem & { index: number })[] }
  /** When it was ordered. */
  created_at?: string
  /** Only in the history. */
  id?: string
  kind?: 'image' | 'video'
  /** As older records name them. */
  started_at?: string
  reserved_points?: number
  charged_points?: number
}

export type GenerationErrorExplanation = {
  summary?: string
  reason?: string
  action?: string
  billing?: string
  source?: string
  [field: string]: unknown
}

/** One result. `path` is its project file, once it is saved. */
export type GenerationMediaItem = {
  id?: string
  url?: string
  mime?: string
  path?: string
  thumbnailUrl?: string
  downloadSource?: 'platform-player' | 'platform-download'
  /** A saved video has its project file here. */
  metadata?: { workspacePath?: string; [field: string]: unknown }
  [field: string]: unknown
}

/** What the cloud asks for a generation, handed back unchanged when it is ordered. */
export type GenerationQuote = {
  points: number
  currency?: string
  version?: unknown
  [field: string]: unknown
}
export type GenerationEstimate = { points?: number; quote?: GenerationQuote; [field: string]: unknown }

/** What a model takes of pictures. */
export type ImageFit = {
  /** Exactly this size. A picture of another shape lies in its middle. */
  size?: { width: number; height: number }
  /** Without loss, unless that takes too many bytes. */
  png?: boolean
  mimes?: string[]
  maxBytes?: number
  maxEdge?: number
  maxPixels?: number
}
