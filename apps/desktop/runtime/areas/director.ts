import { z } from 'zod'
import { failure } from '#contracts/errors'
import { createDirectorCommandStore } from '#director-core/command-store'
import {
  readExternalAssets,
  registerExternalAsset,
  removeExternalAsset,
} from '#director-core/external-assets'
import { createDirectorJobStore } from '#director-core/job-store'
import { createDirectorSessionHub } from '#director-core/session-hub'
import { createDirectorSessionStore } from '#director-core/session-store'
import { createDirectorShareStore } from '#director-core/share-store'
import { readJsonFile, revisionOf } from '#director-core/stage-files'
import type { Owner } from '#director-core/tables'
import { directorCommandSchema } from '#director-document/contract/commands'
import { directorNodeIdSchema, NEW_REVISION, revisionSchema } from '#director-document/contract/fields'
import { directorJobCreateSchema, directorJobPatchSchema } from '#director-document/contract/jobs'
import { directorAssetIndexPath, directorModelPath } from '#director-document/contract/paths'
import { directorSessionSchema } from '#director-document/contract/sessions'
import { shareVisibilitySchema } from '#director-document/contract/shares'
import type { Area } from '#runtime-core/routes'
import { serveFileContent } from '#runtime-core/serve-file'
import { assertWorkspaceRequest } from '#runtime-core/workspace-request'
import { type Route, type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** An open editor reports every five seconds. */
const SILENCE_MS = 120_000
const EXPIRY_EVERY_MS = 60_000

const ofNode = z.object({ nodeId: directorNodeIdSchema })
const ofFile = ofNode.extend({ path: z.string().min(1).max(500) })
const { rendererSessionId, sourceRevision, revision, state } = directorSessionSchema.shape

/** Receipts, jobs, open editors, registered files and preview links of director stages. */
export function createDirectorArea({ store: db, files }: RuntimeServices): Area {
  const hub = createDirectorSessionHub()
  const commands = createDirectorCommandStore(db, files)
  const jobs = createDirectorJobStore(db)
  const sessions = createDirectorSessionStore(db, hub)
  const shares = createDirectorShareStore(db, files)

  const expireSilent = () =>
    sessions
      .expireStale(new Date(Date.now() - SILENCE_MS).toISOString())
      .catch(error => console.warn('[director] sessions were not expired', error)) // the next round tries again
  let expiring = expireSilent()
  const timer = setInterval(() => (expiring = expireSilent()), EXPIRY_EVERY_MS).unref()

  async function ownerOf({ context }: RouteCall): Promise<Owner> {
    return { userId: context.userId, projectId: (await files.scope(context.userId)).project }
  }

  /** Checks the query, or the body of a change, before any store is touched. */
  const route =
    <Input>(
      schema: z.ZodType<Input>,
      answer: (owner: Owner, input: Input, id: string) => Promise<object | void>,
    ): Route =>
    async call => {
      const { request, helpers, url, params } = call
      const reads = request.method === 'GET'
      if (!reads) assertWorkspaceRequest(request, helpers)
      const input = schema.safeParse(
        reads ? Object.fromEntries(url.searchParams) : await helpers.readJson(request),
      )
      if (!input.success) throw failure('请求格式无效', 400, { cause: input.error })
      return { ok: true, ...(await answer(await ownerOf(call), input.data, params.id ?? '')) }
    }

  return {
    handle: routeTable({
      'POST /api/imagine/director/commands': route(
        z.object({ command: directorCommandSchema, resultRevision: z.string().max(200) }),
        (owner, { command, resultRevision }) => commands.recordCommitted(owner, command, resultRevision),
      ),

      'POST /api/imagine/director/jobs': route(directorJobCreateSchema, jobs.enqueue),
      'GET /api/imagine/director/jobs': route(
        ofNode.extend({ limit: z.coerce.number().optional() }),
        async (owner, { nodeId, limit }) => ({ jobs: await jobs.list(owner, nodeId, limit) }),
      ),
      'PATCH /api/imagine/director/jobs/:id': route(directorJobPatchSchema, async (owner, patch, id) => ({
        job: (await jobs.update(owner, id, patch)) ?? missing('导演作业不存在'),
      })),
      'POST /api/imagine/director/jobs/:id/resume': route(z.unknown(), async (owner, _, id) => {
        const { nodeId } = (await jobs.get(owner, id)) ?? missing('导演作业不存在')
        return {
          job: await jobs.requeue(owner, id, await revisionOf(files, owner, directorModelPath(nodeId))),
        }
      }),

      'POST /api/imagine/director/sessions': route(
        ofNode.extend({ rendererSessionId, sourceRevision, state }),
        async (owner, request) => ({ session: await sessions.open(owner, request) }),
      ),
      'PATCH /api/imagine/director/sessions/:id': route(
        z.object({ revision, sourceRevision: revisionSchema, state }),
        async (owner, beat, id) => ({
          session: (await sessions.heartbeat(owner, id, beat)) ?? missing('导演会话不存在'),
        }),
      ),
      'DELETE /api/imagine/director/sessions/:id': route(z.unknown(), async (owner, _, id) => ({
        session: (await sessions.close(owner, id)) ?? missing('导演会话不存在'),
      })),
      async 'GET /api/imagine/director/sessions/:id/events'(call) {
        const { response, params } = call
        const session = (await sessions.get(await ownerOf(call), params.id!)) ?? missing('导演会话不存在')
        if (response.destroyed) return
        const send = (event: object) => response.write(`data: ${JSON.stringify(event)}\n\n`)
        response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' })
        send({ type: 'snapshot', session })
        const unsubscribe = hub.subscribe(session.id, send)
        await new Promise(resolve => response.once('close', resolve))
        unsubscribe()
      },

      'GET /api/imagine/director/assets': route(ofNode, async (owner, { nodeId }) => {
        const file = await readJsonFile(files, owner, directorAssetIndexPath(nodeId))
        const none = { schemaVersion: 1, modelRevision: NEW_REVISION, assets: [] }
        return { index: file?.value ?? none, revision: file?.revision ?? NEW_REVISION }
      }),
      'POST /api/imagine/director/assets/register': route(
        ofFile.extend({
          kind: z.enum(['model', 'panorama']),
          name: z.string().transform(name => name.slice(0, 160)),
        }),
        async (owner, request) => ({ asset: await registerExternalAsset(files, owner, request) }),
      ),
      'GET /api/imagine/director/external-assets': route(ofNode, (owner, { nodeId }) =>
        readExternalAssets(files, owner, nodeId),
      ),
      'DELETE /api/imagine/director/external-assets': route(ofFile, (owner, { nodeId, path }) =>
        removeExternalAsset(files, owner, nodeId, path),
      ),

      'POST /api/imagine/director/shares': route(
        ofNode.extend({ expiresInHours: z.number().optional() }),
        (owner, { nodeId, expiresInHours }) => shares.create(owner, nodeId, expiresInHours),
      ),
      'PATCH /api/imagine/director/shares/:id': route(
        z.object({ visibility: shareVisibilitySchema }),
        async (owner, { visibility }, token) => ({
          visibility: (await shares.setVisibility(owner, token, visibility)) ?? missing(SHARE_GONE),
        }),
      ),
      // a preview window knows no project: these two take it from the share
      'GET /api/imagine/director/shares/:token': async ({ context, params }) => ({
        ok: true,
        ...((await shares.resolve(params.token!, context.userId)) ?? missing(SHARE_GONE)),
      }),
      async 'GET /api/imagine/director/shares/:token/assets/:id'({ request, response, context, params }) {
        const { file } =
          (await shares.resolveAsset(params.token!, params.id!, context.userId)) ?? missing(SHARE_GONE)
        const headers = { 'cache-control': 'no-store' }
        if (!(await serveFileContent(request, response, { ...file, mime: 'model/gltf-binary' }, { headers })))
          missing(SHARE_GONE)
      },
    }),

    async stop() {
      clearInterval(timer)
      await expiring
    },
  }
}

const SHARE_GONE = '分享已失效或场景已更新'

function missing(message: string): never {
  throw failure(message, 404)
}
