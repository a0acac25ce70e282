import { projectsApi } from '#contracts/api/projects'
import type { Area } from '#runtime-core/http/routes'
import { apiRoutes } from '#runtime/api-routes'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** The list of projects and what can be done with a whole one. */
export function createProjectsArea({
  store,
  files,
  systemTrash,
  projectHolders,
  tasks,
}: RuntimeServices): Area {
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

  /** A project's files go to the system's trash first; a change until then keeps the project. */
  async function removeFiles(id: string, name: string) {
    const { entries, filesRevision } = await files.listSnapshot(id)
    let reopen = () => {}
    const close = async () => {
      reopen = await files.closeProject(id, filesRevision)
    }
    try {
      await (entries.length ? systemTrash.put(name, id, entries, close) : close())
      await files.removeProject(id, { preserveDefault: true })
    } finally {
      reopen()
    }
  }

  return {
    handle: routeTable(
      apiRoutes(projectsApi, {
        async list() {
          const [projects, counts] = [await store.projects(), await files.fileCounts()]
          return {
            projects: projects.map(project => ({ ...project, fileCount: counts.get(project.id) ?? 0 })),
          }
        },
        create: async ({ name }) => ({ project: await store.createProject(name) }),
        open: async ({ id }) => ({ project: await store.openProject(id) }),
        rename: async ({ id, name }) => ({ ok: true, project: await store.renameProject(id, name) }),
        unfinished: ({ id }) => tasks.unfinished(id),
        async remove({ id }) {
          await remove(id)
          return { ok: true }
        },
      }),
    ),
  }
}
