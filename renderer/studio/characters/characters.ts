import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { isRecord } from '#contracts/json'
import { isPlainWorkspacePath, previewUrl, type WorkspaceFileReference } from '#renderer/shell'

/** Reference pictures under one name, which generation nodes on any canvas can use. */
export type Character = {
  id: string
  name: string
  projectId: string
  projectName: string
  description: string
  createdAt?: string
  updatedAt?: string
  images: { path: string }[]
}

/** Two projects may have characters with the same id. */
export const characterKey = ({ projectId, id }: Character) => `${projectId}:${id}`

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** Those that can be told apart and named, the latest change first. */
export function readCharacters(items: unknown[]): Character[] {
  const characters = items.filter(isRecord).flatMap(item => {
    const [id, name, projectId] = [text(item.id), text(item.name), text(item.projectId)]
    if (id === undefined || name === undefined || projectId === undefined) return []
    const images = (Array.isArray(item.images) ? item.images : []).filter(
      image => image?.path && text(image.path),
    )
    const projectName = text(item.projectName) ?? ''
    const description = text(item.description) ?? ''
    const times = { createdAt: text(item.createdAt), updatedAt: text(item.updatedAt) }
    return [{ id, name, projectId, projectName, description, ...times, images }]
  })
  const changed = ({ updatedAt, createdAt }: Character) => Date.parse(updatedAt ?? createdAt ?? '') || 0
  return characters.sort((a, b) => changed(b) - changed(a))
}

export function findCharacters(characters: Character[], search: string, locale?: string) {
  const wanted = search.trim().toLocaleLowerCase(locale)
  return characters.filter(({ name, description, projectName }) =>
    [name, description, projectName].join(' ').toLocaleLowerCase(locale).includes(wanted),
  )
}

/** The project file of a picture; pictures may also lie on the web. */
export const imageFile = ({ projectId }: Character, path?: string): WorkspaceFileReference | undefined =>
  path && isPlainWorkspacePath(path) ? { path, project: projectId } : undefined

export function imageUrl(character: Character, path: string) {
  const file = imageFile(character, path)
  return file ? previewUrl(`${WORKSPACE_FILE_ROUTE}?${new URLSearchParams(file)}`) : path
}
