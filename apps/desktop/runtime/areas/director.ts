/*
 * Serves the director stages of the current project from stores over the database and the
 * project's files. Most requests pass through route, which checks them, finds the project, calls a
 * store and puts ok beside its answer. Session changes travel through one hub to the event stream,
 * and a timer expires sessions that fell silent. Share routes go round route, since their project
 * comes from the token.
 */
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
import { directorApi, directorSharesApi } from '#director-document/contract/api'
import { directorCommandSchema } from '#director-document/contract/commands'
import { directorNodeIdSchema, NEW_REVISION, revisionSchema } from '#director-document/contract/fields'
import { directorJobCreateSchema, directorJobPatchSchema } from '#director-document/contract/jobs'
import { directorAssetIndexPath, directorModelPath } from '#director-document/contract/paths'
import { directorSessionSchema } from '#director-document/contract/sessions'
import { shareVisibilitySchema } from '#director-document/contract/shares'
import type { Area } from '#runtime-core/http/routes'
import { serveFileContent } from '#runtime-core/http/serve-file'
import { assertWorkspaceRequest } from '#runtime-core/http/workspace-request'
import { LOCAL_USER } from '#runtime-core/local-user'
import { passedOn } from '#runtime/api-routes'
import { type Route, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** An open editor reports every five seconds. */
const SILENCE_MS = 120_000
/**
 * With a limit of 120 seconds and a round each 60, a silent session is expired roughly 120 to 180
 * seconds after its last report.
 */
const EXPIRY_EVERY_MS = 60_000

const ofNode = z.object({ nodeId: directorNodeIdSchema })
const ofFile = ofNode.extend({ path: z.string().min(1).max(500) })
/**
 * Taken from the session's own schema, so that opening and heartbeat accept just what a session
 * may hold. Heartbeat uses revisionSchema for its sourceRevision instead of the one here.
 */
const { rendererSessionId, sourceRevision, revision, state } = directorSessionSchema.shape

/** Receipts, jobs, open editors, registered files and preview links of director stages. */
export function createDirectorArea({ store: db, files }: RuntimeServices): Area {
  // The session store and the event route must share this one hub, or streams would miss what the
  // store announces.
  const hub = createDirectorSessionHub()
  const commands = createDirectorCommandStore(db, files)
  const jobs = createDirectorJobStore(db)
  const sessions = createDirectorSessionStore(db, hub)
  const shares = createDirectorShareStore(db, files)

  // A round at 12:05:00 expires what was last heard of before 12:03:00. Failures are caught here,
  // so the promise never rejects: neither the timer nor stop has to handle an error.
  const expireSilent = () =>
    sessions
      .expireStale(new Date(Date.now() - SILENCE_MS).toISOString())
      .catch(error => console.warn('[director] sessions were not expired', error)) // the next round tries again
  // The first round runs at once, without waiting for the timer, and so also covers sessions left
  // from an earlier run.
  let expiring = expireSilent()
  // Keeps the latest round for stop to wait on. Unref lets the process end although the timer is
  // still set.
  const timer = setInterval(() => (expiring = expireSilent()), EXPIRY_EVERY_MS).unref()

  /** Checks the query, or the body of a change, before any store is touched. */
  const route =
    <Input>(
      schema: z.ZodType<Input>,
      answer: (projectId: string, input: Input, id: string) => Promise<object | void>,
    ): Route =>
    async call => {
      const { request, helpers, url, params } = call
      const reads = request.method === 'GET'
      // Stands before the body is read, so a refused change goes no further.
      if (!reads) assertWorkspaceRequest(request, helpers)
      // Query values arrive as strings, which is why the limit of listJobs is coerced; numbers in
      // a JSON body, such as expiresInHours, are not.
      const input = schema.safeParse(
        reads ? Object.fromEntries(url.searchParams) : await helpers.readJson(request),
      )
      if (!input.success) throw failure('请求格式无效', 400, { cause: input.error })
      // The project is looked up only once the input is valid. An answer without a value spreads
      // to nothing and leaves plain ok. Routes without an id in their path pass an empty one, and
      // setShareVisibility uses the same argument as its token.
      return { ok: true, ...(await answer((await files.scope()).project, input.data, params.id ?? '')) }
    }

  return {
    handle: routeTable({
      ...passedOn(directorApi, {
        recordCommand: route(
          z.object({ command: directorCommandSchema, resultRevision: z.string().max(200) }),
          (projectId, { command, resultRevision }) =>
            commands.recordCommitted(projectId, command, resultRevision),
        ),

        createJob: route(directorJobCreateSchema, jobs.enqueue),
        listJobs: route(
          ofNode.extend({ limit: z.coerce.number().optional() }),
          async (projectId, { nodeId, limit }) => ({ jobs: await jobs.list(projectId, nodeId, limit) }),
        ),
        updateJob: route(directorJobPatchSchema, async (projectId, patch, id) => ({
          job: (await jobs.update(projectId, id, patch)) ?? missing('导演作业不存在'),
        })),
        resumeJob: route(z.unknown(), async (projectId, _, id) => {
          // The job comes first because its nodeId leads to the model file, whose present revision
          // the requeued job is given.
          const { nodeId } = (await jobs.get(projectId, id)) ?? missing('导演作业不存在')
          return {
            job: await jobs.requeue(
              projectId,
              id,
              await revisionOf(files, projectId, directorModelPath(nodeId)),
            ),
          }
        }),

        openSession: route(
          ofNode.extend({ rendererSessionId, sourceRevision, state }),
          async (projectId, request) => ({ session: await sessions.open(projectId, request) }),
        ),
        heartbeat: route(
          z.object({ revision, sourceRevision: revisionSchema, state }),
          async (projectId, beat, id) => ({
            session: (await sessions.heartbeat(projectId, id, beat)) ?? missing('导演会话不存在'),
          }),
        ),
        closeSession: route(z.unknown(), async (projectId, _, id) => ({
          session: (await sessions.close(projectId, id)) ?? missing('导演会话不存在'),
        })),
        assetIndex: route(ofNode, async (projectId, { nodeId }) => {
          const file = await readJsonFile(files, projectId, directorAssetIndexPath(nodeId))
          // A node without an index file gets an empty list under NEW_REVISION, not a 404.
          const none = { schemaVersion: 1, modelRevision: NEW_REVISION, assets: [] }
          return { index: file?.value ?? none, revision: file?.revision ?? NEW_REVISION }
        }),
        registerAsset: route(
          ofFile.extend({
            kind: z.enum(['model', 'panorama']),
            name: z.string().transform(name => name.slice(0, 160)),
          }),
          async (projectId, request) => ({ asset: await registerExternalAsset(files, projectId, request) }),
        ),
        externalAssets: route(ofNode, (projectId, { nodeId }) =>
          readExternalAssets(files, projectId, nodeId),
        ),
        removeExternalAsset: route(ofFile, (projectId, { nodeId, path }) =>
          removeExternalAsset(files, projectId, nodeId, path),
        ),

        createShare: route(
          ofNode.extend({ expiresInHours: z.number().optional() }),
          (projectId, { nodeId, expiresInHours }) => shares.create(projectId, nodeId, expiresInHours),
        ),
        setShareVisibility: route(
          z.object({ visibility: shareVisibilitySchema }),
          async (projectId, { visibility }, token) => ({
            visibility: (await shares.setVisibility(projectId, token, visibility)) ?? missing(SHARE_GONE),
          }),
        ),
      }),
      async 'GET /api/imagine/director/sessions/:id/events'(call) {
        const { response, params } = call
        // An unknown session has to be refused before writeHead, as the status can't be changed
        // afterwards.
        const session =
          (await sessions.get((await files.scope()).project, params.id!)) ?? missing('导演会话不存在')
        // The page may have left during the awaits above. Its close event would then be over, and
        // the wait below would never end.
        if (response.destroyed) return
        // The blank line ends an event. JSON.stringify escapes line breaks, so the data stays on
        // one line.
        const send = (event: object) => response.write(`data: ${JSON.stringify(event)}\n\n`)
        response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' })
        // No await stands between the snapshot and the subscription, so no event can slip in
        // between them or arrive ahead of the snapshot.
        send({ type: 'snapshot', session })
        const unsubscribe = hub.subscribe(session.id, send)
        // Keeps the subscription for as long as the connection lasts. Without the unsubscribe
        // after it, the hub would go on writing to a closed response.
        await new Promise(resolve => response.once('close', resolve))
        unsubscribe()
      },

      // a preview window knows no project: these two take it from the share
      ...passedOn(directorSharesApi, {
        // Says ok itself, since it does not pass through route.
        read: async ({ params }) => ({
          ok: true,
          ...((await shares.resolve(params.token!, LOCAL_USER)) ?? missing(SHARE_GONE)),
        }),
        async asset({ request, response, params }) {
          const { file } =
            (await shares.resolveAsset(params.token!, params.id!, LOCAL_USER)) ?? missing(SHARE_GONE)
          // A stored copy could still be shown after the share has ended.
          const headers = { 'cache-control': 'no-store' }
          // The mime type given here overrides one in the file's record. A false result means that
          // the file was not served, and becomes a 404.
          if (
            !(await serveFileContent(request, response, { ...file, mime: 'model/gltf-binary' }, { headers }))
          )
            missing(SHARE_GONE)
        },
      }),
    }),

    async stop() {
      // Cleared first, so that no new round starts while the current one is awaited. Once stop
      // resolves, that round no longer uses the database.
      clearInterval(timer)
      await expiring
    },
  }
}

const SHARE_GONE = '分享已失效或场景已更新'

/**
 * The return type never lets this stand after ??: the value before it counts as present from there
 * on, and a missing one ends the request with 404.
 */
function missing(message: string): never {
  throw failure(message, 404)
}
