/** The characters that the user keeps. */

export {
  announceCharacterChange,
  type CharacterAction,
  characterImageFiles,
  fetchWorkspaceCharacters,
  onCharacterChange,
  postCharacterAction,
} from './character-client.ts'
export { default as DamagedCharacters } from './damaged-characters.vue'
export {
  type Character,
  type CharacterImage,
  characterImageFile,
  characterImageUrl,
  characterKey,
  findCharacters,
} from './characters.ts'
