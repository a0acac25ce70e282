import type { JsonRecord } from '#contracts/json'
import type {
  DirectorAssetIndex,
  DirectorExternalAssetIndex,
  ExternalAsset,
} from '#director-document/contract/asset-indexes'
import type { DirectorCommandResult, PendingDirectorCommand } from '#director-document/contract/commands'
import { NEW_REVISION } from '#director-document/contract/fields'
import type { DirectorJob, DirectorJobPatch, DirectorJobRequest } from '#director-document/contract/jobs'
import { DIRECTOR_API } from '#director-document/contract/paths'
import type { DirectorSession } from '#director-document/contract/sessions'
import { SHARE_HOURS, type NewDirectorShare, type ShareVisibility } from '#director-document/contract/shares'
import { clamp } from '#director-document/math/vectors'
import { requestJson } from '#renderer/requests'
import { currentScopeProject, DEFAULT_PROJECT } from '#renderer/scope'

const RECEIPT_MS = 2000

export const directorProjectId = () => currentScopeProject() || DEFAULT_PROJECT

const send = <Reply>(method: string, path: string, body?: object, signal?: AbortSignal) =>
  requestJson(`${DIRECTOR_API}/${path}`, {
    method,
    body: body && JSON.stringify(body),
    signal,
  }) as Promise<Reply>

/** None of these records is needed to edit a stage: a call that fails gives nothing. */
const ask = <Reply>(method: string, path: string, body?: object) =>
  send<Reply>(method, path, body).catch(() => undefined)

const one = (kind: string, id: string) => `${kind}/${encodeURIComponent(id)}`
const ofNode = (kind: string, nodeId: string) => `${kind}?nodeId=${encodeURIComponent(nodeId)}`

/** The one call that fails: its caller must tell a refusal from silence. */
export async function postDirectorCommand(pending: PendingDirectorCommand) {
  const reply = await send<{ result?: DirectorCommandResult }>(
    'POST',
    'commands',
    pending,
    AbortSignal.timeout(RECEIPT_MS),
  )
  return reply.result
}

const askJob = async (method: string, path: string, body?: object) =>
  (await ask<{ job: DirectorJob }>(method, path, body))?.job

export const createDirectorJob = (request: Omit<DirectorJobRequest, 'projectId' | 'outputPaths'>) =>
  askJob('POST', 'jobs', { ...request, projectId: directorProjectId(), outputPaths: [] })
export const updateDirectorJob = async (id: string | undefined, patch: DirectorJobPatch) =>
  id ? askJob('PATCH', one('jobs', id), patch) : undefined
export const resumeDirectorJob = (id: string) => askJob('POST', `${one('jobs', id)}/resume`)
export const listDirectorJobs = async (nodeId: string, limit = 50) =>
  (await ask<{ jobs?: DirectorJob[] }>('GET', `${ofNode('jobs', nodeId)}&limit=${clamp(limit, 1, 100)}`))
    ?.jobs ?? []

async function readIndex<Index>(kind: string, nodeId: string) {
  const reply = await ask<{ index?: Index; revision?: string }>('GET', ofNode(kind, nodeId))
  return reply?.index ? { index: reply.index, revision: reply.revision || NEW_REVISION } : undefined
}

export const readDirectorAssetIndex = (nodeId: string) => readIndex<DirectorAssetIndex>('assets', nodeId)
export const readDirectorExternalAssets = (nodeId: string) =>
  readIndex<DirectorExternalAssetIndex>('external-assets', nodeId)
export const registerDirectorAsset = (
  nodeId: string,
  path: string,
  kind: 'model' | 'panorama',
  name: string,
) => ask<{ asset?: ExternalAsset }>('POST', 'assets/register', { nodeId, path, kind, name })
export const removeDirectorExternalAsset = (nodeId: string, path: string) =>
  ask('DELETE', 'external-assets', { nodeId, path })

export const createDirectorShare = (nodeId: string) =>
  ask<NewDirectorShare>('POST', 'shares', { nodeId, expiresInHours: SHARE_HOURS })
export const updateDirectorShareVisibility = (token: string, visibility: ShareVisibility) =>
  ask<{ visibility: ShareVisibility }>('PATCH', one('shares', token), { visibility })

const askSession = async (method: string, path: string, body?: object) =>
  (await ask<{ session: DirectorSession }>(method, path, body))?.session

export const openDirectorSession = (
  rendererSessionId: string,
  nodeId: string,
  sourceRevision: string,
  state: JsonRecord,
) =>
  askSession('POST', 'sessions', {
    rendererSessionId,
    nodeId,
    sourceRevision,
    state,
    projectId: directorProjectId(),
  })
export const heartbeatDirectorSession = (
  { id, revision }: DirectorSession,
  state: JsonRecord,
  sourceRevision: string,
) => askSession('PATCH', one('sessions', id), { revision, state, sourceRevision })
export const closeDirectorSession = ({ id }: DirectorSession) => askSession('DELETE', one('sessions', id))
