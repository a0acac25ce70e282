import { realpath, rmdir } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'
import { failure } from '#contracts/errors'
import { DEFAULT_PROJECT_ID } from '#runtime-core/http/request-project'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { FileIndex } from './file-index.ts'
import type { FileScope } from './file-scope.ts'
import { filesRoot, statusOf } from './media-root.ts'

/** Where earlier versions kept a project's files under their own names, and users may have put theirs. */
export class ProjectFolders {
  /** Projects that are about to go: no file is put into them any more. */
  readonly closed = new Set<string>()
  #index: FileIndex

  constructor(index: FileIndex) {
    this.#index = index
  }

  async assertProject({ project }: FileScope) {
    if (this.closed.has(project)) throw failure('项目不存在', 503)
    if (project === DEFAULT_PROJECT_ID) return
    const sql = 'SELECT 1 FROM projects WHERE user_id = ? AND id = ?'
    if (!(await this.#index.database.get(sql, LOCAL_USER, project))) throw failure('项目不存在', 404)
  }

  /** The place of a path on disk. Links on the way, or in the place itself, could lead out of the project. */
  async file({ project }: FileScope, path: string) {
    const root = join(filesRoot(), project)
    const file = join(root, ...path.split('/'))
    if ((await statusOf(file))?.isSymbolicLink()) throw failure('文件路径无效')
    const [realRoot, realParent] = await Promise.all([root, dirname(file)].map(realPathOf))
    const inside = !realRoot || !realParent || `${realParent}${sep}`.startsWith(`${realRoot}${sep}`)
    if (!inside) throw failure('文件路径无效')
    return file
  }

  /** Removes folders that a change has emptied, the project's own too. */
  async prune(folder: string) {
    for (let at = folder; at.startsWith(`${filesRoot()}${sep}`); at = dirname(at)) {
      try {
        await rmdir(at)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return // still in use
      }
    }
  }
}

function realPathOf(path: string) {
  return realpath(path).catch(() => undefined) // nothing there yet
}
