import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { isRecord } from '#contracts/json'
import { isPlainWorkspacePath, type WorkspaceFileReference } from '#renderer/files'
import { previewUrl } from '#renderer/media'

/** A path of the character's project, or an address. */
export type CharacterImage = { path: string; mime?: string }

/** Reference pictures under one name, which generation nodes on any canvas can use. */
export type Character = {
  id: string
  name: string
  projectId: string
  projectName: string
  description: string
  createdAt?: string
  updatedAt?: string
  images: CharacterImage[]
}

/** Two projects may have characters with the same id. */
export const characterKey = ({ projectId, id }: Character) => `${projectId}:${id}`

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** The characters that can be told apart and named, the latest change first. */
export function readCharacters(items: unknown[]): Character[] {
  const characters = items.filter(isRecord).flatMap(item => {
    const [id, name, projectId] = [text(item.id), text(item.name), text(item.projectId)]
    if (!id || name === undefined || projectId === undefined) return []
    const images = (Array.isArray(item.images) ? item.images : []).filter(image => text(image?.path)?.trim())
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
export const characterImageFile = (
  { projectId }: Character,
  path?: string,
): WorkspaceFileReference | undefined =>
  path && isPlainWorkspacePath(path) ? { path, project: projectId } : undefined

/** With a size, the address of a small copy. */
export function characterImageUrl(character: Character, path: string, size?: number) {
  const file = characterImageFile(character, path)
  if (!file) return path
  const address = `${WORKSPACE_FILE_ROUTE}?${new URLSearchParams(file)}`
  return size ? previewUrl(address, size) : address
}
