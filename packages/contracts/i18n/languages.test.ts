/*
 * Checks how language tags of varying spelling are mapped to interface languages, request catalogs
 * and number formats, and where each mapping falls back.
 */
import { expect, test } from 'vitest'
import {
  intlLocale,
  normalizeLanguage,
  normalizeLocale,
  pickLanguage,
  resolveLanguageSetting,
} from './languages.ts'

// A written script outweighs the region, so `zh-Hans-TW` is simplified. `tl` and `in` are
// withdrawn codes, and `pa-Arab` fails because its script isn't the usual one for `pa`.
test.each([
  ['zh-HK', 'zh-TW'],
  ['zh_TW', 'zh-TW'],
  ['zh-Hans-TW', 'zh-CN'],
  ['zh-SG', 'zh-CN'],
  ['tl-PH', 'fil'],
  ['in', 'id'],
  ['en-GB', 'en'],
  ['pa-Arab', undefined],
  ['de', undefined],
  [7, undefined],
])('the interface speaks %s as %s', (tag, language) => expect(normalizeLanguage(tag)).toBe(language))

test('a request may ask for any language, but not for one in a foreign script', () => {
  expect(['de-AT', 'sr-Latn', 'zh-Hant', 'no language'].map(normalizeLocale)).toEqual([
    'de',
    undefined,
    'zh-TW',
    undefined,
  ])
})

test('preferences and settings always end at a language we speak', () => {
  // No preferences at all give Chinese; preferences that we can't meet give English.
  expect([pickLanguage(), pickLanguage(['de']), pickLanguage(['de', 'ja-JP'])]).toEqual(['zh-CN', 'en', 'ja'])
  // Blank settings stay empty, which keeps "nothing chosen" apart from an unknown language, and
  // "System" is recognised in any letter case.
  const settings = ['', ' ', 'de', 'zh_tw', 'System']
  const languages = settings.map(setting => resolveLanguageSetting(setting, ['xx', 'pt-BR']))
  expect(languages).toEqual(['', '', 'en', 'zh-TW', pickLanguage(['pt-BR'])])
  expect(['en', 'xx', 'ja', 'fa'].map(intlLocale)).toEqual(['en-US', 'en-US', 'ja', 'fa-u-nu-latn'])
})
