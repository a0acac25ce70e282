import { failure, statusOf } from '#contracts/errors'
import { isRecord, trimmed, type JsonRecord } from '#contracts/json'
import { CHARACTERS_PATH } from '#creative-core/character-references'
import type { LocalStore } from '#adapters/store/local-store'
import type { DamagedCharacters } from '#contracts/api/characters'
import type { Project } from '#contracts/api/projects'
import type { DesktopWorkspaceFiles } from './workspace-files.ts'

/** A saved character with the project it belongs to. */
export type ProjectCharacter = {
  id: string
  name: string
  description: string
  createdAt: string
  updatedAt: string
  canvasId: string
  groupId: string
  projectId: string
  projectName: string
  images: { path: string; mime?: string }[]
}

/** The status with which a file fails that isn't one of characters. */
const DAMAGED = 422

type CharacterFile = JsonRecord & { items: unknown[] }

/** The characters of all projects. Each project keeps its own in a file that the canvas writes too. */
export class Characters {
  #store: LocalStore
  #files: DesktopWorkspaceFiles

  constructor(store: LocalStore, files: DesktopWorkspaceFiles) {
    this.#store = store
    this.#files = files
  }

  async list(): Promise<{ items: ProjectCharacter[]; damaged: DamagedCharacters[] }> {
    const characters = []
    const damaged = []
    const failures: unknown[] = []
    for (const project of await this.#store.projects()) {
      try {
        const { items } = await this.#read(project.id)
        characters.push(...items.filter(isCharacter).map(item => characterOf(item, project)))
      } catch (error) {
        // one project's broken file must not hide the others' characters
        if (statusOf(error) === 404) continue
        console.warn('[characters]', project.id, error)
        if (statusOf(error) === DAMAGED) damaged.push({ projectId: project.id, projectName: project.name })
        else failures.push(error)
      }
    }
    // but it must not look as if there had never been any
    if (!characters.length && failures.length) throw failures[0]
    return { items: characters, damaged }
  }

  /** A damaged file makes room for a new one. It stays beside it, for whoever can mend it. */
  async setAside(project: string) {
    const error = await this.#read(project).catch((error: unknown) => error)
    if (statusOf(error) !== DAMAGED) throw failure('角色文件没有损坏', 409)
    const { revision } = await this.#files.stat(CHARACTERS_PATH, project)
    const sourceEntries = [{ path: CHARACTERS_PATH, revision }]
    const target = CHARACTERS_PATH.replace('.json', `-damaged-${Date.now()}.json`)
    const move = {
      operation: 'rename',
      path: CHARACTERS_PATH,
      revision,
      target,
      sourceEntries,
      project,
    } as const
    await this.#files.mutate(move)
  }

  rename(project: string, id: unknown, value: unknown) {
    const name = trimmed(value)
    if (!name || [...name].length > 80) throw failure('名称无效')
    const updatedAt = new Date().toISOString()
    return this.#change(project, items =>
      items.map(item => (isCharacter(item) && item.id === id ? { ...item, name, updatedAt } : item)),
    )
  }

  /** Its pictures stay in the project. */
  remove(project: string, id: unknown) {
    return this.#change(project, items => items.filter(item => !(isCharacter(item) && item.id === id)))
  }

  /** Items that we can't read are kept as they are: a newer version may have written them. */
  async #change(project: string, change: (items: unknown[]) => unknown[]) {
    for (let attempt = 1; ; attempt++) {
      const { revision, items, ...file } = await this.#read(project)
      const changed = change(items)
      if (changed.length === items.length && changed.every((item, at) => item === items[at]))
        throw failure('角色不存在', 404)
      try {
        const bytes = Buffer.from(JSON.stringify({ ...file, items: changed }))
        const path = CHARACTERS_PATH
        await this.#files.writeBytes({ path, mime: 'application/json', bytes, revision, project })
        return
      } catch (error) {
        if (statusOf(error) !== 409 || attempt === 3) throw error
      }
    }
  }

  #read(project: string) {
    return readCharacterFile(this.#files, project)
  }
}

/** The characters of a project as they are stored, with whatever else its file holds. */
export async function readCharacterFile(files: Pick<DesktopWorkspaceFiles, 'read'>, project: string) {
  const { bytes, revision } = await files.read(CHARACTERS_PATH, project)
  let file: unknown
  try {
    // whoever changes it writes back what was read
    file = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch (cause) {
    throw failure('角色资产文件不是有效的 JSON', DAMAGED, { cause })
  }
  if (!isRecord(file) || file.version !== 1 || !Array.isArray(file.items))
    throw failure('角色资产文件格式无法识别', DAMAGED)
  return { ...(file as CharacterFile), revision }
}

export function isCharacter(item: unknown): item is JsonRecord & { id: string; name: string } {
  return isRecord(item) && typeof item.id === 'string' && item.id !== '' && typeof item.name === 'string'
}

function characterOf(item: JsonRecord & { id: string; name: string }, project: Project): ProjectCharacter {
  const text = (field: string) => (typeof item[field] === 'string' ? item[field] : '')
  const images = Array.isArray(item.images) ? item.images.filter(isRecord) : []
  return {
    id: item.id,
    name: item.name,
    description: text('description'),
    createdAt: text('createdAt'),
    updatedAt: text('updatedAt'),
    canvasId: text('canvasId'),
    groupId: text('groupId'),
    projectId: project.id,
    projectName: project.name,
    images: images.flatMap(({ path, mime }) =>
      typeof path === 'string' && path.trim()
        ? [{ path, ...(typeof mime === 'string' && mime && { mime }) }]
        : [],
    ),
  }
}
