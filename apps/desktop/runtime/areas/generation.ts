import { historyApi } from '#contracts/api/history'
import { isRecord } from '#contracts/json'
import { failure } from '#contracts/errors'
import type { ImageFit } from '#media-core/fitted-image'
import { outlivePage } from '#runtime-core/outlive-page'
import { currentProject, DEFAULT_PROJECT_ID } from '#runtime-core/request-project'
import type { Area } from '#runtime-core/routes'
import { apiRoutes } from '#runtime/api-routes'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'
import type { TaskKind } from '#runtime/tasks/task-record'

/** References may lie inside the request, in Base64. */
const REQUEST_BYTES = 256 * 1024 * 1024

/** Ordering images and videos, following them and finding them again. */
export function createGenerationArea({ tasks, projectHolders }: RuntimeServices): Area {
  projectHolders.add(tasks)
  const project = () => currentProject() || DEFAULT_PROJECT_ID
  const reference = ({ params }: RouteCall) => ({ request_id: params.id!, project_id: project() })

  const submit = (kind: TaskKind) => async (call: RouteCall) =>
    tasks.submit(project(), kind, await readRequest(call))
  const estimate = (kind: TaskKind) => async (call: RouteCall) =>
    tasks.estimate(project(), kind, await readRequest(call))
  const findForNode =
    (kind: TaskKind) =>
    async ({ url }: RouteCall) => {
      const directory = url.searchParams.get('outputDirectory') ?? ''
      return { ok: true, task: await tasks.findForNode(project(), kind, directory) }
    }
  const status = (call: RouteCall) => tasks.status(reference(call))

  return {
    handle: outlivePage(
      routeTable({
        'POST /api/imagine/estimate': estimate('image'),
        'POST /api/imagine/video/estimate': estimate('video'),
        'POST /api/imagine/reference-url': async call => {
          const { path, fit } = await readRequest(call)
          return tasks.referenceUrl(project(), { path: String(path ?? ''), fit: fit as ImageFit | undefined })
        },

        'POST /api/imagine/generate': submit('image'),
        'POST /api/imagine/video': submit('video'),
        'GET /api/imagine/generation/node': findForNode('image'),
        'GET /api/imagine/video/node': findForNode('video'),
        'GET /api/imagine/generation/:id': status,
        'GET /api/imagine/video/:id': status,
        'POST /api/imagine/generation/:id/cancel': call => tasks.cancel(reference(call)),
        'POST /api/imagine/generation/:id/restore': call => tasks.restore(reference(call)),
        ...apiRoutes(historyApi, { list: query => tasks.history(project(), query) }),
      }),
    ),
    accountChanged: () => tasks.accountChanged(),
  }
}

async function readRequest({ helpers, request }: RouteCall) {
  const body = await helpers.readJson(request, REQUEST_BYTES)
  if (!isRecord(body)) throw failure('请求格式无效', 400)
  return body
}
