/*
 * Reads the list at once and again after each change, where a new read aborts the one before it. A
 * list that was read stays in place while the next read runs or if it fails.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { fetchWorkspaceCharacters, onCharacterChange, type Character } from '#renderer/characters'

/** The characters of all projects, kept fresh while the calling component is there. */
export function useCharacterList() {
  const characters = shallowRef<Character[]>()
  const failed = shallowRef<unknown>()
  let reading: AbortController | undefined

  async function load() {
    reading?.abort()
    const { signal } = (reading = new AbortController())
    failed.value = undefined
    try {
      characters.value = await fetchWorkspaceCharacters(signal)
    } catch (error) {
      // An aborted read was overtaken or is no longer wanted; its rejection must not appear as a
      // failure of the read that followed.
      if (!signal.aborted) failed.value = error
    }
  }

  void load()
  onCharacterChange(load)
  onScopeDispose(() => reading?.abort())
  return { characters, failed, load }
}
