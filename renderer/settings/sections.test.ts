/*
 * Checks which section a panel name opens and which sections a search finds. The first searches
 * run on the untranslated keys and expect the exact list, the last ones on the English texts and
 * expect only that the right section is among the results.
 */
import { expect, test } from 'vitest'
import { loadMessageCatalog, setMessageLanguage, translateUi } from '#renderer/i18n'
import { findSections, sectionOf } from './sections.ts'

test.each([
  ['shortcuts', 'shortcuts'],
  ['language:more:still', 'language'],
  ['unknown', 'ui'],
  [undefined, 'ui'],
])('panel %s opens %s', (panel, id) => expect(sectionOf(panel).id).toBe(id))

test.each([
  [' 画布 ', ['canvas', 'shortcuts', 'nodes', 'mcp']],
  ['强调色', ['ui']],
  ['插件', ['nodes', 'mcp']],
  ['ai', ['languageModel', 'mediaModel', 'personalization']],
  ['什么都没有', []],
])('“%s” finds %j', (search, ids) => {
  // The ids must come in the order of the settings list. “ 画布 ” loses its spaces, then finds
  // canvas, shortcuts and nodes through their group's label, and mcp through its description.
  expect(found(search, key => key)).toEqual(ids)
})

test.each([
  ['dark', 'ui'],
  ['dark mode', 'ui'],
  ['font size', 'ui'],
  ['undo', 'shortcuts'],
  ['zoom', 'shortcuts'],
  ['trash', 'storage'],
  ['backup', 'storage'],
  ['api key', 'languageModel'],
  ['provider', 'languageModel'],
  ['sign in', 'languageModel'],
  ['plugin', 'nodes'],
  ['token', 'mcp'],
  ['codex', 'mcp'],
  ['command', 'computer'],
  ['memory', 'personalization'],
  ['update', 'about'],
])('the everyday word “%s” finds %s', async (search, id) => {
  await loadMessageCatalog('en')
  setMessageLanguage('en')
  expect(found(search, key => translateUi(key))).toContain(id)
})

function found(search: string, translate: (key: string) => string) {
  return findSections(search, translate).flatMap(({ sections }) => sections.map(({ id }) => id))
}
