import { isRecord } from '#contracts/json'
import { workspaceFileReference, type ReferenceScope } from '#contracts/workspace/workspace-reference'

/** Where a project keeps its saved characters. */
export const CHARACTERS_PATH = 'assets/characters.json'

/** The project files that saved characters show; throws when the text is not JSON. */
export function characterFileReferences(text: string, scope: ReferenceScope): string[] {
  const file: unknown = JSON.parse(text)
  return listIn(file, 'items')
    .flatMap(character => listIn(character, 'images'))
    .map(image => workspaceFileReference(isRecord(image) ? image.path : undefined, scope))
    .flatMap(reference => (reference?.sameScope ? [reference.path] : []))
}

function listIn(value: unknown, key: string): unknown[] {
  const list = isRecord(value) ? value[key] : undefined
  return Array.isArray(list) ? list : []
}
