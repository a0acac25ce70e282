import { expect, test } from 'vitest'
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
  const found = findSections(search, key => key, 'zh-CN')
  expect(found.flatMap(({ sections }) => sections.map(({ id }) => id))).toEqual(ids)
})
