import { failure, statusOf } from '#contracts/errors'
import { createQueues } from '#contracts/in-turn'
import { isRecord } from '#contracts/json'
import { CHARACTERS_PATH } from '#creative-core/character-references'
import type { CharacterImage } from '#renderer/characters'
import type { WorkspaceFileClient } from '#renderer/files'

export type CharacterAsset = {
  id: string
  name: string
  description: string
  createdAt: string
  updatedAt: string
  canvasId: string
  /** The group on that canvas that it was made of, if any. */
  groupId: string
  images: CharacterImage[]
}

/** A project's characters. Items that we can't read are somebody's all the same, and stay as they are. */
export type CharacterAssetFile = { version: 1; items: unknown[] }

type Files = Pick<WorkspaceFileClient, 'readTextSnapshot' | 'writeText' | 'rename'>

/** By directory. */
const inTurn = createQueues()

/**
 * Changes the file, after all changes before it. A change that gives back the same file writes nothing. With `keptAs`,
 * a damaged file makes room for a new one, and gets the name that is told there.
 */
export function updateCharacterAssetFile(
  directory: string,
  files: Files,
  change: (file: CharacterAssetFile) => CharacterAssetFile,
  keptAs?: (path: string) => void,
) {
  async function attempt() {
    const { file, revision } = await readCharacterAssetFile(files)
    const changed = change(file)
    if (changed !== file) await files.writeText(CHARACTERS_PATH, JSON.stringify(changed), revision)
  }
  async function setAside() {
    const path = CHARACTERS_PATH.replace('.json', `-damaged-${Date.now()}.json`)
    await files.rename(CHARACTERS_PATH, path)
    keptAs!(path)
  }
  return inTurn(directory, () =>
    attempt().catch(async error => {
      if (keptAs && error.cause instanceof SyntaxError) await setAside()
      else if (!hasStatus(error, 409)) throw error
      await attempt()
    }),
  )
}

async function readCharacterAssetFile(
  files: Files,
): Promise<{ file: CharacterAssetFile; revision: string | null }> {
  try {
    const { text, revision } = await files.readTextSnapshot(CHARACTERS_PATH)
    return { file: parseCharacterAssetFile(text), revision }
  } catch (error) {
    if (hasStatus(error, 404)) return { file: { version: 1, items: [] }, revision: null }
    throw error
  }
}

function parseCharacterAssetFile(text: string) {
  let file: unknown
  try {
    file = JSON.parse(text)
  } catch (cause) {
    throw failure('角色资产文件不是有效的 JSON', 422, { cause })
  }
  if (!isRecord(file) || file.version !== 1 || !Array.isArray(file.items))
    throw failure('角色资产文件格式无法识别')
  return file as CharacterAssetFile
}

/** Adds the new ones. One that is stored already and differs is replaced, or with `keepStored` left alone. */
export function mergeCharacterAssets(
  file: CharacterAssetFile,
  characters: readonly CharacterAsset[],
  { keepStored = false } = {},
): CharacterAssetFile {
  let { items } = file
  for (const character of characters) {
    const place = items.findIndex(item => isRecord(item) && item.id === character.id)
    const stored = items[place] as Partial<CharacterAsset> | undefined
    if (!stored) items = [...items, character]
    else if (!keepStored && contentOf(stored) !== contentOf(character))
      items = items.with(place, { ...character, createdAt: stored.createdAt || character.createdAt })
  }
  return items === file.items ? file : { ...file, items }
}

function contentOf({ name, description = '', canvasId, groupId, images }: Partial<CharacterAsset>) {
  const pictures = Array.isArray(images) && images.map(image => [image?.path, image?.mime ?? ''])
  return JSON.stringify([name, description, canvasId, groupId, pictures])
}

const hasStatus = (error: unknown, status: number) => statusOf(error) === status
