/*
 * Pins what an item loses when it is prepared for display: attribution fields, credit lines,
 * mentions and links of its author, while unrelated text survives.
 */
import { expect, test } from 'vitest'
import { libraryDisplayItem } from './library-display-item.ts'

test('names leave the fields and the texts, and one clean link stays', () => {
  const item = {
    id: '1',
    author: '@Ann',
    sourceUrl: 'https://mobile.x.com/bob/status/1234567890/?s=20',
    caseUrl: 'https://cases.example/1',
    prompt: 'A fox by @ann and @BOB, like @image1 https://t.co/abc\nCredit: Ann\nsee https://example.org',
    title: ['作者：安\n狐狸', ' untouched '],
    translations: { en: 'A fox https://cases.example/1 for me@ann' },
  }
  expect(libraryDisplayItem(item)).toEqual({
    id: '1',
    originalWorkUrl: 'https://x.com/bob/status/1234567890',
    prompt: 'A fox by  and , like @image1 \nsee https://example.org',
    title: ['狐狸', ' untouched '],
    translations: { en: 'A fox  for me@ann' },
  })
  expect(libraryDisplayItem({ tweet_url: 'https://x.com/ann', originalWorkUrl: 'javascript:1' })).toEqual({
    authorProfileUrl: 'https://x.com/ann',
  })
})
