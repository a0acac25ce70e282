import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { Area } from '#runtime-core/routes'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** The list of projects and what can be done with a whole one. */
export function createProjectsArea({
  store,
  files,
  systemTrash,
  projectHolders,
  tasks,
}: RuntimeServices): Area {
  const body = async ({ request, helpers }: RouteCall) => (await helpers.readJson(request)) as JsonRecord

  /** Agents stop before the files are looked at: what they were doing leaves some. */
  async function remove(id: string) {
    const { name } = await store.project(id)
    const prepared = []
    try {
      for (const holder of projectHolders) prepared.push(await holder.prepareProjectRemoval(id))
      await removeFiles(id, name)
    } catch (error) {
      for (const removal of prepared) removal.cancel()
      throw error
    }
    await Promise.all(prepared.map(removal => removal.finish()))
  }

  /** They go to the system's trash first; a change meanwhile keeps the project. */
  async function removeFiles(id: string, name: string) {
    const { entries, filesRevision } = await files.listSnapshot(id)
    if (entries.length) await systemTrash.put(name, id, entries)
    await files.withDeferredBytes(async () => {
      const current = await files.listSnapshot(id)
      if (current.filesRevision !== filesRevision)
        throw failure('目录内文件已更新，操作未执行，请重新选择后操作', 409)
      await files.removeProject(id, { preserveDefault: true })
    })
  }

  return {
    handle: routeTable({
      'GET /api/imagine/workspace/projects': async () => {
        const [projects, counts] = [await store.projects(), await files.fileCounts()]
        return {
          projects: projects.map(project => ({ ...project, fileCount: counts.get(project.id) ?? 0 })),
        }
      },
      /** What a removal would cancel. */
      'GET /api/imagine/workspace/projects/unfinished': ({ url }) =>
        tasks.unfinished(url.searchParams.get('id') ?? ''),
      'POST /api/imagine/workspace/projects': async call => ({
        project: await store.createProject((await body(call)).name),
      }),
      'POST /api/imagine/workspace/projects/open': async call => ({
        project: await store.openProject(String((await body(call)).id)),
      }),
      'POST /api/imagine/workspace/projects/rename': async call => {
        const { id, name } = await body(call)
        return { ok: true, project: await store.renameProject(String(id), name) }
      },
      'POST /api/imagine/workspace/projects/remove': async call => {
        await remove(String((await body(call)).id))
        return { ok: true }
      },
    }),
  }
}
