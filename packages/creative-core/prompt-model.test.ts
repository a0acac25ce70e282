import { expect, test } from 'vitest'
import { readMarkup, writeTag, type PromptTag } from './prompt-markup.ts'
import { isPromptModel, promptModelToText, type PromptItem } from './prompt-model.ts'

test.each<[string, PromptItem[], string]>([
  [
    'an empty field gives its placeholder',
    [
      { type: 'Write', text: 'x ' },
      { type: 'Mention', id: '', name: 'cat' },
      { type: 'Input', key: 'k', placeholder: 'style', text: '' },
    ],
    'x @catstyle',
  ],
  [
    'a tag gives its marker, a source nothing',
    [
      {
        type: 'Custom',
        html: '<b class="segmentSourceIntro">in <i class="imageReference" data-reference-id="a" data-value="{{ref 1}}">Video 1</i></b>cut <span class="segmentRangeReference" data-value="{{segment:1}}">00:01</span>',
      },
    ],
    'cut {{segment:1}}',
  ],
  [
    'markup of no tag is its text',
    [{ type: 'Custom', html: '<img src=x onerror=alert(1)>a &lt;b&gt;<svg onload=alert(1)></svg>' }],
    'a <b>',
  ],
])('in plain text, %s', (_, line, text) => {
  expect(promptModelToText([line, [{ type: 'Write', text: '2' }]])).toBe(`${text}\n2`)
})

test.each<PromptTag>([
  {
    kind: 'reference',
    id: '%5B%22a%22%5D',
    value: '{{ref 1}}',
    name: 'Image <1> & "2"',
    avatar: '/a?b=1&c="',
  },
  { kind: 'reference', id: 'a', value: '', name: 'Image 1 (gone)', disconnected: 'Connect "it" again' },
  { kind: 'range', id: '1', value: '{{segment:1}}', name: '00:01–00:04' },
  {
    kind: 'source',
    parts: ['In ', { kind: 'reference', id: 'a', value: '{{ref 1}}', name: 'Video 1' }, ', change'],
  },
])('markup gives back the tag %o', tag => {
  expect(readMarkup(writeTag(tag))).toEqual([tag])
})

test('records of another shape are no prompt', () => {
  const fitting = [
    [
      { type: 'Write', text: '' },
      { type: 'Input', key: '', placeholder: '' },
    ],
    [],
  ]
  expect(isPromptModel(fitting)).toBe(true)
  for (const wrong of [
    {},
    [{}],
    [[{ type: 'Write' }]],
    [[{ type: 'toString' }]],
    [[{ type: 'Custom', html: 1 }]],
  ])
    expect(isPromptModel(wrong), JSON.stringify(wrong)).toBe(false)
})
