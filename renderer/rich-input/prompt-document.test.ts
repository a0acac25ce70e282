import { expect, test } from 'vitest'
import { writeTag, type PromptTag } from '#creative-core/prompt-markup'
import type { PromptItem, PromptModel } from '#creative-core/prompt-model'
import { documentToModel, modelToDocument } from './prompt-document.ts'

const write = (text = ''): PromptItem => ({ type: 'Write', text })
const custom = (tag: PromptTag): PromptItem => ({ type: 'Custom', html: writeTag(tag) })
const image: PromptTag = { kind: 'reference', id: 'a', value: '{{ref 1}}', name: 'Image 1', avatar: '/a?b&c' }
const gone: PromptTag = { ...image, id: 'b', disconnected: 'Connect it' }

test.each<[string, PromptModel]>([
  ['an empty prompt', [[write()]]],
  ['lines, empty ones too', [[write('  one ')], [write()], [write('<b>two</b>')], [write()]]],
  ['tags side by side', [[write(), custom(image), write(), custom(gone), write(' and')]]],
  [
    'ranges of a video',
    [
      [
        write(),
        custom({ kind: 'source', parts: ['In ', image, ', '] }),
        write('red'),
        custom({ kind: 'range', id: '1', value: '{{segment:1}}', name: '00:01–00:02' }),
        write('blue'),
      ],
    ],
  ],
  [
    'items of other kinds',
    [
      [
        write('a'),
        { type: 'Mention', id: 'x', name: 'cat' },
        write(),
        { type: 'Input', key: 'k', placeholder: 'style' },
        write(),
        { type: 'Select', id: 'x', name: 'n', key: 'k' },
        write(),
        { type: 'Trigger', id: 'x', name: 'n', key: '/' },
        write('z'),
      ],
    ],
  ],
])('the editor gives back %s', (_, model) => {
  expect(documentToModel(modelToDocument(model))).toEqual(model)
})

test('unknown markup becomes text', () => {
  const html = '<b onclick="x">bold</b><script>x</script>'
  expect(documentToModel(modelToDocument([[{ type: 'Custom', html }]]))).toEqual([[write('boldx')]])
})
