import { get, optionalText, post, text } from './endpoint.ts'

const CHARACTERS = '/api/imagine/workspace/characters'

export type DamagedCharacters = { projectId: string; projectName: string }

/** The characters of all projects. */
export const charactersApi = {
  /** As their projects' files have them; and the projects whose file can't be read. */
  list: get(CHARACTERS).gives<{ items: unknown[]; damaged: DamagedCharacters[] }>(),
  /** The action is "rename", which takes a name, or "delete"; or "setAside" for a damaged file, which needs no id. */
  change: post(CHARACTERS, { action: text, projectId: text, id: text, name: optionalText }).gives<{
    ok: true
  }>(),
}
