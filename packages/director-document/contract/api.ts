/*
 * Describes the HTTP endpoints of the director, so that callers share one statement of method,
 * path, input and answer. Each entry starts with a method and a path, and `takes` and `gives` add
 * the types. Where the path has a parameter, the input carries a field of the same name, either in
 * its type or in a map of `text` fields. Project work and the preview window have separate
 * objects, since a preview has only a share token.
 */
import { get, patch, post, remove, text } from '#contracts/api/endpoint'
import type { JsonRecord } from '#contracts/json'
import type { DirectorAssetIndex, DirectorExternalAssetIndex, ExternalAsset } from './asset-indexes.ts'
import type { DirectorCommandResult, PendingDirectorCommand } from './commands.ts'
import type { DirectorJob, DirectorJobPatch, DirectorJobRequest } from './jobs.ts'
import type { DirectorSession } from './sessions.ts'
import type { DirectorShare, NewDirectorShare, ShareVisibility } from './shares.ts'

/**
 * Both objects build their paths on this prefix.
 */
const DIRECTOR = '/api/imagine/director'

/**
 * Supplies the `:id` of a path.
 */
type Named = { id: string }
type OfNode = { nodeId: string }
/**
 * A registered file is known by its node and path together, for registering as for removing.
 */
type OfFile = OfNode & { path: string }
type OneJob = { job: DirectorJob }
type OneSession = { session: DirectorSession }
/**
 * Project, node and renderer are told once, on opening; later heartbeats name the session by its
 * id alone.
 */
type NewSession = OfNode & {
  rendererSessionId: string
  sourceRevision: string
  state: JsonRecord
  projectId: string
}
/**
 * All three fields go with each beat, so `state` can't be left out when only a revision changed.
 */
type Heartbeat = { revision: number; sourceRevision: string; state: JsonRecord }

/** Receipts, jobs, open editors, registered files and links of a project's director stages. */
export const directorApi = {
  recordCommand: post(`${DIRECTOR}/commands`)
    .takes<PendingDirectorCommand>()
    .gives<{ result: DirectorCommandResult }>(),

  createJob: post(`${DIRECTOR}/jobs`).takes<DirectorJobRequest>().gives<OneJob>(),
  listJobs: get(`${DIRECTOR}/jobs`).takes<OfNode & { limit?: number }>().gives<{ jobs: DirectorJob[] }>(),
  updateJob: patch(`${DIRECTOR}/jobs/:id`).takes<Named & DirectorJobPatch>().gives<OneJob>(),
  resumeJob: post(`${DIRECTOR}/jobs/:id/resume`, { id: text }).gives<OneJob>(),

  openSession: post(`${DIRECTOR}/sessions`).takes<NewSession>().gives<OneSession>(),
  heartbeat: patch(`${DIRECTOR}/sessions/:id`).takes<Named & Heartbeat>().gives<OneSession>(),
  closeSession: remove(`${DIRECTOR}/sessions/:id`, { id: text }).gives<OneSession>(),

  assetIndex: get(`${DIRECTOR}/assets`)
    .takes<OfNode>()
    .gives<{ index: DirectorAssetIndex; revision: string }>(),
  registerAsset: post(`${DIRECTOR}/assets/register`)
    .takes<OfFile & { kind: 'model' | 'panorama'; name: string }>()
    .gives<{ asset: ExternalAsset }>(),
  externalAssets: get(`${DIRECTOR}/external-assets`)
    .takes<OfNode>()
    .gives<{ index: DirectorExternalAssetIndex; revision: string }>(),
  removeExternalAsset: remove(`${DIRECTOR}/external-assets`).takes<OfFile>().gives(),

  createShare: post(`${DIRECTOR}/shares`)
    .takes<OfNode & { expiresInHours?: number }>()
    .gives<NewDirectorShare>(),
  setShareVisibility: patch(`${DIRECTOR}/shares/:id`)
    .takes<Named & { visibility: ShareVisibility }>()
    .gives<{ visibility: ShareVisibility }>(),
}

/** What a preview window reads, which knows no project. */
export const directorSharesApi = {
  read: get(`${DIRECTOR}/shares/:token`, { token: text }).gives<DirectorShare>(),
  asset: get(`${DIRECTOR}/shares/:token/assets/:id`, { token: text, id: text }).gives(),
}
