/*
 * Wraps the director's server endpoints for jobs, assets, shares, sessions and command receipts.
 * Most calls go through `tryToAsk` and unwrap the one field their callers want, so an answer that
 * never came and an answer without that field look alike: `undefined`, or an empty list for jobs.
 * New jobs and sessions are filed under the project of the current scope.
 */
import type { Endpoint } from '#contracts/api/endpoint'
import type { JsonRecord } from '#contracts/json'
import { directorApi } from '#director-document/contract/api'
import type { PendingDirectorCommand } from '#director-document/contract/commands'
import type { DirectorJobPatch, DirectorJobRequest } from '#director-document/contract/jobs'
import type { DirectorSession } from '#director-document/contract/sessions'
import { SHARE_HOURS, type ShareVisibility } from '#director-document/contract/shares'
import { clamp } from '#director-document/math/vectors'
import { ask } from '#renderer/requests'
import { currentScopeProject, DEFAULT_PROJECT } from '#renderer/scope'

/**
 * Bounds the wait for a receipt, so a server that does not answer ends in a rejection after two
 * seconds.
 */
const RECEIPT_MS = 2000

/**
 * `||` makes an empty project name fall back to the default too, which `??` would let through.
 */
export const directorProjectId = () => currentScopeProject() || DEFAULT_PROJECT

/** None of these records is needed to edit a stage: a call that fails gives nothing. */
const tryToAsk = <Input extends object, Output>(endpoint: Endpoint<Input, Output>, input: Input) =>
  ask(endpoint, input).catch(() => undefined)

/** The one call that fails: its caller must tell a refusal from silence. */
export async function postDirectorCommand(pending: PendingDirectorCommand) {
  const signal = AbortSignal.timeout(RECEIPT_MS)
  return (await ask(directorApi.recordCommand, pending, { signal })).result
}

export async function createDirectorJob(request: Omit<DirectorJobRequest, 'projectId' | 'outputPaths'>) {
  // The project and the empty output list are filled in here, which is why the parameter type
  // leaves both out.
  const job = { ...request, projectId: directorProjectId(), outputPaths: [] }
  return (await tryToAsk(directorApi.createJob, job))?.job
}
/**
 * Without an id no request is sent. The id of a job that could not be created can thus be handed
 * on as `undefined` with no check by the caller.
 */
export const updateDirectorJob = async (id: string | undefined, patch: DirectorJobPatch) =>
  id ? (await tryToAsk(directorApi.updateJob, { id, ...patch }))?.job : undefined
export const resumeDirectorJob = async (id: string) => (await tryToAsk(directorApi.resumeJob, { id }))?.job
/**
 * The limit is held between 1 and 100: 500 asks for 100, and 0 asks for 1.
 */
export const listDirectorJobs = async (nodeId: string, limit = 50) =>
  (await tryToAsk(directorApi.listJobs, { nodeId, limit: clamp(limit, 1, 100) }))?.jobs ?? []

export const readDirectorAssetIndex = (nodeId: string) => tryToAsk(directorApi.assetIndex, { nodeId })
export const readDirectorExternalAssets = (nodeId: string) => tryToAsk(directorApi.externalAssets, { nodeId })
export const registerDirectorAsset = (
  nodeId: string,
  path: string,
  kind: 'model' | 'panorama',
  name: string,
) => tryToAsk(directorApi.registerAsset, { nodeId, path, kind, name })
export const removeDirectorExternalAsset = (nodeId: string, path: string) =>
  tryToAsk(directorApi.removeExternalAsset, { nodeId, path })

export const createDirectorShare = (nodeId: string) =>
  tryToAsk(directorApi.createShare, { nodeId, expiresInHours: SHARE_HOURS })
/**
 * The endpoint takes the share's token under the name `id`.
 */
export const updateDirectorShareVisibility = (token: string, visibility: ShareVisibility) =>
  tryToAsk(directorApi.setShareVisibility, { id: token, visibility })

export async function openDirectorSession(
  rendererSessionId: string,
  nodeId: string,
  sourceRevision: string,
  state: JsonRecord,
) {
  // The project is read at the time of opening, so a later change of scope does not alter the
  // session already sent.
  const session = { rendererSessionId, nodeId, sourceRevision, state, projectId: directorProjectId() }
  return (await tryToAsk(directorApi.openSession, session))?.session
}
/**
 * Sends the revision held by the session it is given, and gives back the session from the answer.
 * `undefined` means that the heartbeat failed or brought no session.
 */
export const heartbeatDirectorSession = async (
  { id, revision }: DirectorSession,
  state: JsonRecord,
  sourceRevision: string,
) => (await tryToAsk(directorApi.heartbeat, { id, revision, state, sourceRevision }))?.session
/**
 * Needs only the id, so a session object with an older revision can still be used to close it.
 */
export const closeDirectorSession = async ({ id }: DirectorSession) =>
  (await tryToAsk(directorApi.closeSession, { id }))?.session
