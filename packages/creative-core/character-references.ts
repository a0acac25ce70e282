import { recordOf, recordsOf } from '#contracts/json'
import { workspaceFileReference, type ReferenceScope } from '#contracts/workspace/workspace-reference'

/** Where a project keeps its saved characters. */
export const CHARACTERS_PATH = 'assets/characters.json'

/** The project files that saved characters show; throws when the text is not JSON. */
export function characterFileReferences(text: string, scope: ReferenceScope): string[] {
  return recordsOf(recordOf(JSON.parse(text)).items)
    .flatMap(character => recordsOf(character.images))
    .map(image => workspaceFileReference(image.path, scope))
    .flatMap(reference => (reference?.sameScope ? [reference.path] : []))
}
