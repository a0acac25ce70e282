import { get, optionalText, post, text } from './endpoint.ts'

const CHARACTERS = '/api/imagine/workspace/characters'

/** The characters of all projects. */
export const charactersApi = {
  /** As their projects' files have them. */
  list: get(CHARACTERS).gives<{ items: unknown[] }>(),
  /** The action is "rename", which takes a name, or "delete". */
  change: post(CHARACTERS, { action: text, projectId: text, id: text, name: optionalText }).gives<{
    ok: true
  }>(),
}
