/*
 * Follows references through a prompt's life: numbered as they arrive, turned from markers into
 * tags, renumbered, cut off, connected again and copied. A tag is tied to its reference by key, so
 * its number may change while its meaning stays.
 */
import { expect, test } from 'vitest'
import { promptModelFromText, promptModelToText, type PromptModel } from '#creative-core/prompt-model'
import type { TargetInputValue } from './data-flow.ts'
import {
  assertPromptReferencesConnected,
  promptModelWithReferences,
  promptReferenceItems,
  remapPromptModelReferences,
} from './prompt-references.ts'

const arriving = (source: string, dataType: string) =>
  ({ source, sourceHandle: 'out', dataType, value: undefined }) as TargetInputValue
const [image, text, other] = [arriving('a', 'IMAGE'), arriving('b', 'STRING'), arriving('c', 'IMAGE')]
/**
 * The INT value can't be spoken of in a prompt but still takes place 2, which leaves 1, 3 and 4.
 */
const references = promptReferenceItems([image, arriving('n', 'INT'), text, other])

test('a reference has one number, its place, in its name and in its marker', () => {
  expect(references.map(({ name, value }) => [name, value])).toEqual([
    ['图片 1', '{{ref 1}}'],
    ['文本 3', '{{ref 3}}'],
    ['图片 4', '{{ref 4}}'],
  ])
})

test('markers become tags that follow their reference', () => {
  const written = promptModelFromText('{{ref 4}}{{ref 1}} by {{ref 9}}\n')
  const model = promptModelWithReferences(written, references)
  expect(model.map(line => line.map(({ type }) => type))).toEqual([
    ['Write', 'Custom', 'Write', 'Custom', 'Write'],
    ['Write'],
  ])
  expect(promptModelWithReferences(model, references)).toEqual(model)

  // c now arrives first and a second, so the tag written as 4 reads 1, and the one written as 1
  // reads 2.
  const reordered = promptReferenceItems([other, image])
  expect(promptModelToText(promptModelWithReferences(model, reordered))).toBe(
    '{{ref 1}}{{ref 2}} by {{ref 9}}\n',
  )
  // Both tags are still connected; the plain marker with 9 is what fails, as nothing arrives in
  // that place.
  expect(() => assertPromptReferencesConnected(model, reordered)).toThrow('提示词中的参考已断开连接')
  expect(() => assertPromptReferencesConnected(model.slice(1), reordered)).not.toThrow()
})

test('a tag without its reference says so once, until it is back', () => {
  const model = promptModelWithReferences(promptModelFromText('{{ref 1}}'), references)
  const left = promptReferenceItems([text])
  // The second pass meets a tag already marked as disconnected and leaves its name alone.
  const gone = promptModelWithReferences(promptModelWithReferences(model, left), left)
  expect(JSON.stringify(gone).match(/（未连接）/g)).toHaveLength(1)
  expect(() => assertPromptReferencesConnected(gone, left)).toThrow()
  // The key outlives the break, so the tag can be rebuilt in full.
  expect(promptModelWithReferences(gone, references)).toEqual(model)
})

test('a copy speaks of the copied references', () => {
  const model: PromptModel = promptModelWithReferences(
    [[{ type: 'Mention', id: references[0]!.id, name: '' }]],
    references,
  )
  const copied = remapPromptModelReferences(model, new Map([['a', 'a2']]))
  const items = promptReferenceItems([arriving('a2', 'IMAGE')])
  expect(() => assertPromptReferencesConnected(copied, items)).not.toThrow()
  // The copy names a2 only, which the original's references don't contain.
  expect(() => assertPromptReferencesConnected(copied, references)).toThrow()
})
