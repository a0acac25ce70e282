import { onScopeDispose } from 'vue'
import { charactersApi } from '#contracts/api/characters'
import { failure } from '#contracts/errors'
import { assetExtension } from '#contracts/workspace/asset-name'
import { tellPage } from '#renderer/page'
import { ask } from '#renderer/requests'
import { getWorkspaceScope, workspaceOwnerHeaders } from '#renderer/scope'
import { characterImageUrl, readCharacters, type Character } from './characters.ts'

export type CharacterAction = { action: 'rename'; name: string } | { action: 'delete' }

const CHANGED = 'quor-character-library-changed'

/** The characters of all the user's projects. */
export async function fetchWorkspaceCharacters(signal?: AbortSignal) {
  return readCharacters((await ask(charactersApi.list, {}, { signal })).items)
}

/** The projects whose file of characters can't be read. */
export const fetchDamagedCharacters = async () => (await ask(charactersApi.list)).damaged

/** Such a file stays in its project, and makes room for a new one. */
export async function setCharactersAside(projectId: string) {
  await ask(charactersApi.change, { action: 'setAside', projectId, id: '' })
  announceCharacterChange()
}

export async function postCharacterAction({ projectId, id }: Character, action: CharacterAction) {
  await ask(charactersApi.change, { ...action, projectId, id })
  announceCharacterChange()
}

export const announceCharacterChange = () => tellPage(CHANGED)

/** Listens until the component that calls it is gone. */
export function onCharacterChange(listener: () => void) {
  window.addEventListener(CHANGED, listener)
  onScopeDispose(() => window.removeEventListener(CHANGED, listener))
}

/** A character's first pictures as files, named after it. */
export async function characterImageFiles(character: Character, count: number, signal?: AbortSignal) {
  const images = character.images.slice(0, Math.max(0, count))
  const name =
    character.name
      .replace(/[\\/:*?"<>|\0-\x1f\x7f]+/g, ' ')
      .trim()
      .slice(0, 60) || 'character'
  const files: File[] = []
  for (const { path, mime } of images) {
    const address = new URL(characterImageUrl(character, path), location.href)
    // they hold the account's token
    const headers = address.origin === location.origin ? workspaceOwnerHeaders(getWorkspaceScope().owner) : {}
    const reply = await fetch(address, { headers, cache: 'no-store', signal })
    if (!reply.ok) {
      await reply.body?.cancel()
      throw failure('角色图片读取失败', reply.status)
    }
    const picture = await reply.blob()
    const type = picture.type.startsWith('image/') ? picture.type : mime || 'image/png'
    const number = images.length > 1 ? ` ${files.length + 1}` : ''
    files.push(new File([picture], `${name}${number}.${assetExtension(type) || 'png'}`, { type }))
  }
  return files
}
