import { expect, test } from 'vitest'
import { withSuffix } from './entry-names.ts'

test.each([
  ['notes', 'notes.md'],
  ['Scene 1.2 the pier', 'Scene 1.2 the pier.md'],
  ['Take 2.1', 'Take 2.1.md'],
  ['剧本。md', '剧本.md'],
  ['第一场。雪夜', '第一场。雪夜.md'],
  ['剧本.第一集', '剧本.第一集.md'],
  ['data.json', 'data.json'],
  ['.env', '.env'],
])('a new file called %j is %j', (typed, name) => {
  expect(withSuffix(typed)).toBe(name)
})
