/*
 * Checks the wording users get for models: identifiers go through the name table, group labels
 * through a filter, and locales through a tag match that picks a description's language.
 */
import { expect, test } from 'vitest'
import { customerModelGroupLabel, customerModelName } from './model-display.ts'
import { MODEL_DESCRIPTIONS, modelDescription, modelProfileLocale } from './model-profiles.ts'

// Surrounding spaces go before the lookup; a list must hold exactly two strings, so "[1,2]" parses
// yet gives no name.
test.each([
  ['doubao-seedance-2-0-260128', 'seedance-2.0'],
  [' seedance-2-5 ', 'seedance-2.5'],
  ['gpt-image-2', 'gpt-image-2'],
  [['quorvex', 'gemini-3-pro-image'], 'nano-banana-pro'],
  ['["quorvex","gemini-3-pro-image"]', 'nano-banana-pro'],
  ['[1,2]', ''],
  ['{"id":"x"}', ''],
  ['[broken', ''],
  [7, ''],
])('%j is called %j', (identifier, name) => {
  expect(customerModelName(identifier)).toBe(name)
})

test('a group shows no internal details', () => {
  expect(customerModelGroupLabel(' Images ', '')).toBe('Images')
  expect(customerModelGroupLabel('connect ECONNREFUSED 127.0.0.1:80', null)).toBeNull()
})

test('descriptions speak the reader’s language', () => {
  const locales = 'zh-Hant-HK zh_HK zhtw zh-SG pt-PT tl ja-JP in'.split(' ').map(modelProfileLocale)
  expect(locales.join(' ')).toBe('zh-TW zh-TW zh-TW zh-CN pt-BR fil ja en')
  // Stored under the longer id, but found below by its public name.
  const japanese = MODEL_DESCRIPTIONS['gemini-nano-banana-2.1']!.ja
  expect(modelDescription('nano-banana-2.1', 'ja-JP')).toBe(japanese)
  // Only the table's own keys are searched, so an inherited property name finds nothing.
  expect(modelDescription('toString', 'en')).toBe('')
})
