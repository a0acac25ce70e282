// i18n-ignore-file: for the operator who moves a database
import { resolve, sep } from 'node:path'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { tableColumns } from '#workspace-core/table-columns'
import { contentColumns } from './table-forms.ts'

export type IndexRow = {
  user: string
  project: string
  path: string
  mime: string
  size: number
  storage: string
  blob: string | null
}

/** The index in any of its forms. A folder comes before what lies in it. */
export async function indexRows(db: SqliteDatabase) {
  const columns = await tableColumns(db, 'workspace_files')
  if (!columns.length) return []
  const { storage, size, blob } = contentColumns(columns)
  return db.all<IndexRow>(
    `SELECT user_id AS user, ${columns.includes('project_id') ? 'project_id' : "'default'"} AS project, path, mime,
       ${size} AS size, ${storage} AS storage, ${blob} AS blob
     FROM workspace_files ORDER BY user, project, length(path), path`,
  )
}

/** Where a row's bytes lie without projects, and with them. */
export function placesOf(root: string, { user, project, path }: IndexRow) {
  const userFolder = within(resolve(root), user, user)
  const projectFolder = within(userFolder, project, `${user}/${project}/${path}`)
  return {
    userFolder,
    scoped: within(projectFolder, path, `${user}/${project}/${path}`),
    legacy: within(userFolder, path, `${user}/${path}`),
  }
}

function within(folder: string, path: string, shown: string) {
  const place = resolve(folder, path)
  if (!place.startsWith(folder + sep)) throw new Error(`路径越界：${shown}`)
  return place
}
