/*
 * Connects the HTTP routes for ordering images and videos, for following jobs and for the history
 * to the shared task service. Image and video orders go through one set of handlers that differ
 * only in the kind they pass on. The handlers keep no state: they ask projectNow() for the project
 * whenever a request comes in.
 */
import { generationJobsApi, imageGenerationApi, videoGenerationApi } from '#contracts/api/generation'
import { historyApi } from '#contracts/api/history'
import type { GenerationEstimate } from '#contracts/generation/generation-records'
import type { JsonRecord } from '#contracts/json'
import { outlivePage } from '#runtime-core/http/outlive-page'
import { projectNow } from '#runtime-core/http/request-project'
import type { Area } from '#runtime-core/http/routes'
import { apiRoutes } from '#runtime/api-routes'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'
import type { TaskKind } from '#runtime/tasks/task-record'

/** References may lie inside the request, in Base64. */
const REQUEST_BYTES = 256 * 1024 * 1024

/** Ordering images and videos, following them and finding them again. */
export function createGenerationArea({ tasks, projectHolders }: RuntimeServices): Area {
  projectHolders.add(tasks)
  // A job is addressed by its id together with the project of the current request. Reading the
  // project once, while the area is built, would tie every later request to that one.
  const reference = (id: string) => ({ request_id: id, project_id: projectNow() })

  const ordering = (kind: TaskKind) => ({
    estimate: async (order: JsonRecord) =>
      (await tasks.estimate(projectNow(), kind, order)) as GenerationEstimate,
    order: (order: JsonRecord) => tasks.submit(projectNow(), kind, order),
    // A search goes by output directory, for callers that have no job id to ask with.
    find: async ({ outputDirectory }: { outputDirectory: string }) => ({
      ok: true as const,
      task: await tasks.findForNode(projectNow(), kind, outputDirectory),
    }),
    job: ({ id }: { id: string }) => tasks.status(reference(id)),
  })

  return {
    handle: outlivePage(
      routeTable({
        ...apiRoutes(imageGenerationApi, ordering('image'), REQUEST_BYTES),
        ...apiRoutes(videoGenerationApi, ordering('video'), REQUEST_BYTES),
        ...apiRoutes(generationJobsApi, {
          cancel: ({ id }) => tasks.cancel(reference(id)),
          restore: ({ id }) => tasks.restore(reference(id)),
          // Without the fallback, String would turn a missing path into the word "undefined" and
          // pass it on like a real one.
          referenceUrl: ({ path, fit }) =>
            tasks.referenceUrl(projectNow(), { path: String(path ?? ''), fit }),
        }),
        ...apiRoutes(historyApi, { list: query => tasks.history(projectNow(), query) }),
      }),
    ),
    accountChanged: () => tasks.accountChanged(),
  }
}
