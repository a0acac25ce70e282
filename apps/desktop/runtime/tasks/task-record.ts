import type { GenerationJob, GenerationStatus } from '#contracts/generation/generation-records'
import type { MediaErrorEvidence } from '#contracts/generation/media-error'
import type { JsonRecord } from '#contracts/json'

export type TaskKind = 'image' | 'video'

/** What names a task in a request. */
export type TaskReference = { request_id: string; project_id: string }

/** One row of the table of generations. */
export type GenerationTaskRecord = TaskReference & {
  /** The project folder that receives the results; for a canvas node it names the node. */
  directory: string
  kind: TaskKind
  /** The cloud account that pays. */
  account: string
  status: GenerationStatus
  result: TaskResult
  created_at: string
}

/** The job as the cloud last told it, and what this device knows beside. */
export type TaskResult = GenerationJob & {
  status: GenerationStatus
  requestFingerprint?: string
  requestFingerprintVersion?: 1
  localDownload?: TaskDownloadRecord
  /** What its account is called, for whoever is signed in when its node asks. */
  orderedBy?: string
  /** The order as it was sent, until there is word of it. */
  order?: JsonRecord
  /** The cloud has said nothing since then but that it doesn't know the job. */
  missing?: { since: number; askAgain?: number }
  /** Its node was told that it is cancelled, and waits for it no more: a result that comes all the same isn't put there. */
  givenUp?: true
  /** Its project has gone: whatever comes of it is dropped. */
  abandoned?: true
  /** What was behind the last failure, masked. For whoever looks into it, never for the page. */
  evidence?: MediaErrorEvidence
  /** The cloud's own affair. */
  routeState?: unknown
}

/** What of a finished job is safe on this device. It grows in the transactions that store the files. */
export type TaskDownloadRecord = {
  version: 1
  requestId: string
  /** The finished job as the cloud told it. */
  source: GenerationJob
  files: TaskFile[]
}

/** One saved result. */
export type TaskFile = {
  index: number
  /** Names the result at the cloud. */
  key: string
  path: string
  mime: string
  revision: string
  size: number
  sha256: string
  /** The cloud's own bytes, where the file was made with them. */
  answer?: { size: number; sha256: string }
}

/** The cloud took the job and then lost sight of it. Its node is free again, but a result would still be saved. */
export const isLost = ({ status, result }: Pick<GenerationTaskRecord, 'status' | 'result'>) =>
  status === 'failed' && result.missing !== undefined
