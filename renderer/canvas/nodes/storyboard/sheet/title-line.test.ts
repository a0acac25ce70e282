import { expect, test } from 'vitest'
import { titleLine } from './title-line.ts'

test.each([
  ['The Keeper\n\nDusk.', 'The Keeper'],
  ['# The Keeper\n\nDusk.', 'The Keeper'],
  ['**The *Keeper***\nDusk.', 'The Keeper'],
  ['---\nDusk.', ''],
  ['Dusk. The keeper lights his lamp.', ''],
  [`${'Waves hit the rocks. '.repeat(3)}\nThen it is dark.`, ''],
])('the title of %j is %j', (text, title) => expect(titleLine(text)).toBe(title))
