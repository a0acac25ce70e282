import { describe, expect, test } from 'vitest'
import { seededRandom } from '#tests/support/seeded-random'
import { withImport } from './list-changes.ts'
import { indexMediaSources, matchStoryboardAssets } from './storyboard-assets.ts'
import { changedClips, formatStoryboardDuration, groupShotsIntoClips } from './storyboard-clips.ts'
import {
  normalizeStoryboard,
  storyboardDefaultSettings as settings,
  type StoryboardColumn,
  type StoryboardShot,
} from './storyboard-document.ts'
import { withColumns } from './storyboard-edits.ts'
import { importStoryboardText, type ImportFormat } from './storyboard-import.ts'
import { buildStoryboardPrompt, estimateSpeechSeconds } from './storyboard-prompts.ts'
import {
  applyStoryboardChanges,
  normalizeStoryboardShot as shot,
  type StoryboardOperation,
} from './storyboard-shots.ts'
import { exportStoryboardTable } from './storyboard-table.ts'
import { parseCsvRows } from './table-rows.ts'

const columns: StoryboardColumn[] = [
  { id: 'cost', label: 'Cost, in | "€"', type: 'number', options: [] },
  { id: 'day', label: '日', type: 'option', options: ['one', 'two'] },
]
const board = normalizeStoryboard({
  columns,
  shots: ['a', 'b', 'c'].map(id => shot({ id, custom: { cost: 1 } })),
})
const refused = (name: string) => expect.objectContaining({ code: `storyboard:${name}` })

describe('edits', () => {
  test('apply in order, and leave other shots the same objects', () => {
    const shots = applyStoryboardChanges(board, [
      { op: 'insert', shot: { id: 'd' }, before: 'b' },
      { op: 'move', id: 'a' },
      { op: 'move', id: 'c', before: 'c' },
      { op: 'update', id: 'b', changes: { custom: { day: 'two' }, durationSeconds: 600 } },
      { op: 'delete', id: 'c' },
    ])
    expect(shots).toMatchObject([{ id: 'd', durationSeconds: 5 }, { id: 'b' }, { id: 'a' }])
    expect(shots[1]!.custom).toEqual({ day: 'two' })
    expect(shots[2]).toBe(board.shots[0])
  })

  const update = (changes: Partial<StoryboardShot>) => ({ op: 'update', id: 'a', changes }) as const
  test.each<[string, StoryboardOperation]>([
    ['duration', update({ durationSeconds: 0 })],
    ['duration', update({ durationSeconds: 600.5 })],
    ['textLimit', update({ sound: 'x'.repeat(20_001) })],
    ['columnValue', update({ custom: { other: 'x' } })],
    ['columnValue', update({ custom: { cost: '1' } })],
    ['columnValue', update({ custom: { day: 'three' } })],
    ['duplicate', { op: 'insert', shot: { id: 'b' } }],
    ['duplicate', { op: 'insert', shot: { id: '__proto__' } }],
    ['changed', { op: 'insert', shot: {}, before: 'gone' }],
  ])('are refused: %s', (name, operation) => {
    expect(() => applyStoryboardChanges(board, [operation])).toThrow(refused(name))
  })

  test('of columns take their values along, and imports may not redefine one', () => {
    const change = withColumns(board, {
      columns: [columns[1]!],
      fieldOrder: ['day', 'cost', 'day'],
      hiddenFields: [],
    })
    expect([change.fieldOrder, change.shots![0]!.custom]).toEqual([['day'], {}])
    const append = (column: StoryboardColumn) =>
      withImport(board, { screenplay: '', shots: [], columns: [column] }, 'append', indexMediaSources([]))
    expect(append(columns[0]!).columns).toEqual(columns)
    expect(() => append({ ...columns[0]!, type: 'text' })).toThrow(refused('columnValue'))
  })

  test('a stored board of any shape can be read', () => {
    const read = normalizeStoryboard({
      shots: [null, { id: 'a', scene: 3 }],
      settings: { duration: '7', x: 1 },
      images: [],
    })
    expect(read).toMatchObject({ shots: [{ id: 'a', scene: '', references: [] }], images: {} })
    expect(read.settings).toEqual(settings)
  })
})

test('neighbours of one segment make one clip, which changes when one of them leaves it', () => {
  const shots = ['1', '1', '', '1'].map((segment, index) => shot({ id: `s${index}`, scene: 'A', segment }))
  expect(groupShotsIntoClips(shots, 'direct').map(({ key, duration }) => key + ':' + duration)).toEqual([
    's0:10',
    's2:5',
    's3:5',
  ])
  expect(groupShotsIntoClips(shots, 'keyframe')).toHaveLength(4)
  const [before, after] = [shots, shots.with(1, { ...shots[1]!, segment: '2' })].map(shots =>
    normalizeStoryboard({ shots }),
  )
  expect(changedClips(before!, after!, 'video').map(({ key }) => key)).toEqual(['s0', 's1'])
  expect([5, 65.5, 600, 0.04].map(formatStoryboardDuration)).toEqual(['0:05', '1:05.5', '10:00', '0:00'])
})

describe('prompts', () => {
  const run = {
    shotSize: 'Close-up',
    camera: 'Low angle',
    description: 'A man runs',
    dialogue: 'Bob: Hello there',
    sound: 'rain',
  }
  const ann = { speaker: 'Ann', dialogue: '「Hi」', durationSeconds: 3, shotSize: '近景' }
  const references = [{ index: 2, role: 'other', label: 'Map' }] as const

  test.each([
    [
      'video',
      [run],
      '0–5s Close-up, Low angle: A man runs. Bob says: "Hello there" Sound: rain.\n\nReferences: {{ref 2}} Map (reference)',
    ],
    ['image', [run], 'Close-up, Low angle: A man runs.\n\nReferences: {{ref 2}} Map (reference)'],
    [
      'video',
      [{ description: 'a\nb', durationSeconds: 2.5 }, ann],
      '0–2.5s a，b。\n2.5–5.5s 近景。Ann说：「Hi」\n\n参考：{{ref 2}} Map（参考）',
    ],
    ['video', [{ shotSize: 'Wide' }], ''],
  ] as const)('for a %s', (kind, shots, prompt) => {
    expect(
      buildStoryboardPrompt(
        shots.map(each => shot(each)),
        kind,
        settings,
        references,
      ),
    ).toBe(prompt)
  })

  test('follow a template', () => {
    const templated = { ...settings, imageTemplate: '{description} {id} {durationSeconds}' }
    expect(buildStoryboardPrompt([shot(run)], 'image', templated)).toBe('A man runs {id} 5')
  })

  test('speech takes its time', () => {
    expect(['你好，世界', "I don't know", '……!'].map(text => estimateSpeechSeconds(text, settings))).toEqual([
      3, 3, 0,
    ])
  })
})

test('assets are found by name or tag, where only one fits, and a character with all numbered pictures', () => {
  const labels = ['ann', 'SCN-2 Harbor', 'Hat', 'hat', 'Eva 1', 'Eva 2', 'Ida 1', 'ida 1']
  const media = indexMediaSources(
    labels.map(label => ({ nodeId: label, handle: 'image', type: 'IMAGE', label })),
  )
  expect(matchStoryboardAssets('Ann CHR-1、scn-2；Hat, Boat, eva, Eva 2, Ida', media)).toMatchObject({
    matches: [
      { nodeId: 'ann', role: 'character' },
      { nodeId: 'SCN-2 Harbor', role: 'scene' },
      { nodeId: 'Eva 1' },
      { nodeId: 'Eva 2' },
      { nodeId: 'Eva 2' },
    ],
    missing: ['Hat', 'Boat', 'Ida'],
  })
})

test('a copy means the pictures that were copied with it, then those of its original', () => {
  const pictures = { Mara: ['', 'film', 'film/2'], Leo: ['', 'film'], Ida: ['', 'film/2'], Eva: ['else'] }
  const sources = Object.entries(pictures).flatMap(([label, copies]) =>
    copies.map(copy => ({
      nodeId: `${label} ${copy}`.trim(),
      handle: 'image',
      type: 'IMAGE' as const,
      label,
      copiedWith: copy || undefined,
    })),
  )
  const meant = (copiedWith?: string) =>
    matchStoryboardAssets('Mara, Leo, Ida, Eva', indexMediaSources(sources, copiedWith)).matches.map(
      ({ nodeId }) => nodeId,
    )
  expect(meant()).toEqual(['Mara', 'Leo', 'Ida', 'Eva else'])
  expect(meant('film')).toEqual(['Mara film', 'Leo film', 'Ida', 'Eva else'])
  expect(meant('film/2')).toEqual(['Mara film/2', 'Leo film', 'Ida film/2', 'Eva else'])
  expect(meant('film/3')).toEqual(meant('film'))
})

describe('import', () => {
  test.each(['csv', 'markdown'] as const)('reads back an export as %s', format => {
    const description = '　 a | b \\| "c",\n<br> &#38; **e** d\\'
    const shots = [
      shot({
        scene: 'Den',
        description,
        durationSeconds: 2.5,
        references: [{ nodeId: 'n', role: 'prop' }],
        custom: { cost: 0, day: 'two' },
      }),
      shot({ dialogue: '—', sound: '无' }),
    ]
    expect(importStoryboardText(exportStoryboardTable({ shots, columns }, format), 9)).toEqual({
      screenplay: '',
      columns,
      shots: shots.map(each => ({ ...each, id: expect.any(String) })),
    })
  })

  test.each<[string, ImportFormat, Partial<StoryboardShot>[]]>([
    [
      '\ufeff时长,机位,机位运镜\r\n2-5,高,推\r\n约3.5秒\r\n5-5,,\r\n,,',
      'auto',
      [{ durationSeconds: 3, camera: '高 · 推' }, { durationSeconds: 3.5 }, { durationSeconds: 9 }],
    ],
    [
      '## 场次 1 客厅\n### 片段 2\n|画面|\n|--|\n|a|\n## 场次 2\n|Shot Size|\n|:--:|\n|b|',
      'auto',
      [
        { scene: '场次 1 客厅', segment: '片段 2', description: 'a' },
        { scene: '场次 2', segment: '', shotSize: 'b' },
      ],
    ],
    ['|场景|镜头描述|\n|--|--|\n|海上|浪|', 'auto', [{ scene: '海上', description: '浪' }]],
    [
      '| # | Shot | Picture |\n|--|--|--|\n| 1 | Wide | A fox |\n| 2 | Close-up | Snow |',
      'auto',
      [
        { shotSize: 'Wide', description: 'A fox' },
        { shotSize: 'Close-up', description: 'Snow' },
      ],
    ],
    [
      '| # | Shot | Sec |\n|--|--|--|\n| 1 | A fox runs | 3 |',
      'auto',
      [{ description: 'A fox runs', durationSeconds: 3 }],
    ],
    [
      'Mine:\n\n| Shot | s |\n|---|--:|\n| 1 | boat<br>comes | 4 |\n| 2 | sea | 1:10 |',
      'auto',
      [
        { description: 'boat\ncomes', durationSeconds: 4 },
        { description: 'sea', durationSeconds: 70 },
      ],
    ],
    [
      '| Shot | Seconds | Who | 画面描述（场景） | Camera |\n|--|--|--|--|--|\n| 1 | 4 | Ann | **winds** rise | low |\n| 2 | 3 | | | |',
      'auto',
      [
        { description: 'Ann · winds rise', durationSeconds: 4, camera: 'low' },
        { description: '', durationSeconds: 3 },
      ],
    ],
    [
      'Shot\tTime\tWhat happens\n1\t0:00\tA fox\n2\t0:04\tSnow',
      'auto',
      [{ description: 'A fox', durationSeconds: 4 }, { description: 'Snow' }],
    ],
    [
      'Scene,Time,Ratio,What happens\nKitchen,9:00,9:16,Ann eats',
      'auto',
      [{ description: '9:00 · 9:16 · Ann eats', durationSeconds: 9 }],
    ],
    [
      'Intro\n1. **Opening**\n2. Chase\non foot\n# End',
      'auto',
      [{ description: 'Opening' }, { description: 'Chase on foot' }],
    ],
    ['"One, broken\nquote\n\nTwo', 'auto', [{ description: '"One, broken quote' }, { description: 'Two' }]],
    ['Ann: Hello', 'shots', [{ description: 'Ann: Hello' }]],
    ['# Only\n\n## headings', 'shots', []],
    [
      'A fox wakes\nMara: Not tonight.\nIt leaves',
      'auto',
      [{ description: 'A fox wakes' }, { description: 'Mara: Not tonight.' }, { description: 'It leaves' }],
    ],
    [
      'Description, in short\tSeconds\tVisual\n"A ""fox""\nwakes"\t1:30\tin snow\n\t0:04–0:06.5\tB',
      'auto',
      [
        { durationSeconds: 90, description: 'in snow' },
        { durationSeconds: 2.5, description: 'B' },
      ],
    ],
    [
      '1\tWide\tA fox wakes\t0:12\n2.\tIt leaves',
      'auto',
      [
        { durationSeconds: 12, description: 'Wide · A fox wakes' },
        { durationSeconds: 9, description: 'It leaves' },
      ],
    ],
    ['1\tA fox\t4', 'auto', [{ durationSeconds: 4, description: 'A fox' }]],
    [
      'Shot;Description;Seconds\n1;A fox, slowly;4,5\n2;It leaves;1 min 30 s\n3;Snow;00:00:04:12',
      'auto',
      [
        { durationSeconds: 4.5, description: 'A fox, slowly' },
        { durationSeconds: 90 },
        { durationSeconds: 4 },
      ],
    ],
    ['Script, draft 2\n\nA fox', 'auto', [{ description: 'Script, draft 2' }, { description: 'A fox' }]],
    ['Wide: a fox\n特写：雪', 'auto', [{ description: 'Wide: a fox' }, { description: '特写：雪' }]],
    [
      '0:04–0:09 A fox\n[0-3.5 sec]: Snow\n5-6 men\n9:00-21:00 Rain',
      'auto',
      [
        { durationSeconds: 5, description: 'A fox' },
        { durationSeconds: 3.5, description: 'Snow' },
        { durationSeconds: 9, description: '5-6 men' },
        { durationSeconds: 9, description: '9:00-21:00 Rain' },
      ],
    ],
    [
      '00:00 A fox\n00:05 Snow',
      'auto',
      [
        { durationSeconds: 5, description: 'A fox' },
        { durationSeconds: 9, description: 'Snow' },
      ],
    ],
    [
      '[0:00] A fox\n【0:05】Snow\n(0:08) Rain',
      'auto',
      [{ durationSeconds: 5 }, { durationSeconds: 3, description: 'Snow' }, { durationSeconds: 9 }],
    ],
    [
      '1\n00:00:00,000 --> 00:00:03,500\nA fox?\n\n2\n00:00:03,500 --> 00:00:05,000\nSnow.',
      'auto',
      [
        { durationSeconds: 3.5, description: 'A fox?' },
        { durationSeconds: 1.5, description: 'Snow.' },
      ],
    ],
    ['| Visual | Length (s) |\n|--|--|\n| A fox | 1:30 |', 'auto', [{ durationSeconds: 90 }]],
    ['• A fox\n• Snow', 'auto', [{ description: 'A fox' }, { description: 'Snow' }]],
    [
      '| 画面 | 台词 | 旁白 | 备注 |\n|--|--|--|--|\n| 雪 | 走吧 | 夜 | 黄昏 | 更多 |\n\n如有变化',
      'auto',
      [
        {
          description: '雪 · 更多',
          dialogue: '走吧\n夜',
          custom: { 'column:备注': '黄昏 · 如有变化' },
        },
      ],
    ],
    [
      'Title card: THE FOX\t\nA fox, 5 m away\t3s',
      'auto',
      [{ description: 'Title card: THE FOX' }, { description: 'A fox, 5 m away', durationSeconds: 3 }],
    ],
    [
      'The Fox,,\n分镜号,时间,说明\n1,0~12秒,黄昏\n2,12~19秒,冷蓝\n合计,19秒,',
      'auto',
      [
        { scene: 'The Fox', description: '黄昏', durationSeconds: 12 },
        { description: '冷蓝', durationSeconds: 7 },
      ],
    ],
    [
      'Sure! Here is your film:\n\n## Scene 4: Harbour\n\n**Shot 1 (0–3s):** A fox\n- *Sound:* wind\n- Notes: dusk\n\n---\n\n**Shot 2** (4s)\n- **Visual:** Snow\n\nLet me know!',
      'auto',
      [
        {
          ...{ scene: 'Scene 4: Harbour', description: 'A fox', durationSeconds: 3 },
          ...{ sound: 'wind', custom: { 'column:Notes': 'dusk' } },
        },
        { scene: 'Scene 4: Harbour', description: 'Snow', durationSeconds: 4 },
      ],
    ],
    [
      '风格：水墨\n\n镜头一：雪\n镜头一转，海\n【镜头2】近景 | 5秒 | 狐\n第三镜 浪，4秒',
      'auto',
      [
        { description: '雪 镜头一转，海', custom: { 'column:备注': '风格：水墨' } },
        { description: '近景 | 狐', durationSeconds: 5 },
        { description: '浪', durationSeconds: 4 },
      ],
    ],
    [
      '### Scene 1: Pier (0:00-0:05)\nVisual: waves\nScene 2: Sea\nVisual: a boat\nVisual: rain',
      'auto',
      [
        { scene: 'Scene 1', description: 'Pier · waves', durationSeconds: 5 },
        { scene: 'Scene 2', description: 'Sea · a boat · rain' },
      ],
    ],
    [
      '1、10秒后，雪\n2) 1\\) 2\\~3 s &amp; <beat> (4s)\n',
      'auto',
      [{ description: '10秒后，雪' }, { description: '1) 2~3 s & <beat>', durationSeconds: 4 }],
    ],
    [
      '## 1. Dawn\n1. A fox\n2. Snow\n## 2. Dusk\n1. It leaves',
      'auto',
      [
        { scene: '1. Dawn', description: 'A fox' },
        { scene: '1. Dawn', description: 'Snow' },
        { scene: '2. Dusk', description: 'It leaves' },
      ],
    ],
    [
      '第一幕 清晨\n1. 狐\n第二幕 傍晚\n1. 雪',
      'auto',
      [
        { scene: '第一幕 清晨', description: '狐' },
        { scene: '第二幕 傍晚', description: '雪' },
      ],
    ],
    [
      '镜头1\n【画面】狐\n【音效】风\n镜头2\n【画面】雪\n【结尾】黑',
      'auto',
      [
        { description: '狐', sound: '风' },
        { description: '雪\n【结尾】黑', sound: '' },
      ],
    ],
    [
      '| Den | It sleeps |\n|--|--|\n| Sea | It swims |',
      'auto',
      [{ description: 'Sea · It swims', custom: { 'column:Notes': 'Den · It sleeps' } }],
    ],
    [
      'My shots:\n\nShot\tVisual\tLength\n1\tA fox\t4s\n2\tSnow\t3s\n\nAll at night.',
      'auto',
      [
        { description: 'A fox', durationSeconds: 4 },
        { description: 'Snow', durationSeconds: 3, custom: { 'column:Notes': 'All at night.' } },
      ],
    ],
    ['1A - Wide\n2 - A fox\n3 - Snow', 'auto', [{}, { description: 'A fox' }, {}]],
    [
      'Shot,Who,What,How long\n1,Ann,runs,4 s\nTotal,all at night,4 s',
      'auto',
      [{ description: 'Ann · runs', durationSeconds: 4, custom: { 'column:Notes': 'all at night' } }],
    ],
    ['第4场 港口\n- 浪\n- 船\n- 雨', 'auto', [{ scene: '第4场 港口', description: '浪' }, {}, {}]],
    ['开场：狐\n结尾：雪', 'auto', [{ description: '开场：狐' }, { description: '结尾：雪' }]],
    ['\n\n2,A fox,5\n \n\n', 'auto', [{ description: 'A fox', durationSeconds: 5 }]],
    [
      'Anna, 30\n12,50\nChapter 3, 1984',
      'auto',
      [{ description: 'Anna, 30' }, { description: '12,50' }, { description: 'Chapter 3, 1984' }],
    ],
    ['A fox,5\nSnow,3', 'auto', [{ description: 'A fox', durationSeconds: 5 }, { durationSeconds: 3 }]],
    ['Size 12,50\nSize 3,5', 'auto', [{ description: 'Size 12,50' }, { description: 'Size 3,5' }]],
    ['5s,A fox\n0-3s,Snow', 'auto', [{ description: 'A fox', durationSeconds: 5 }, { durationSeconds: 3 }]],
    [
      '1. A fox, 4s\n2. Wide 3,5s: snow',
      'auto',
      [{ description: 'A fox' }, { description: 'Wide 3,5s: snow' }],
    ],
    ['Description\nA fox\nSnow', 'csv', [{ description: 'A fox' }, { description: 'Snow' }]],
    [
      '1. Wide, 4 s: Mara (woman, 30s) runs\n2. Snow, 3s.\n3. A man, 40s',
      'auto',
      [
        { description: 'Wide: Mara (woman, 30s) runs', durationSeconds: 4 },
        { description: 'Snow', durationSeconds: 3 },
        { description: 'A man, 40s', durationSeconds: 9 },
      ],
    ],
    [
      '1. Talk (20 min)\n2. Sea | 3 seconds.\n3. Fog. Duration: 4s. Birds',
      'auto',
      [
        { description: 'Talk (20 min)' },
        { durationSeconds: 3 },
        { description: 'Fog. Birds', durationSeconds: 4 },
      ],
    ],
    [
      'Sure, it rains.\n\nI hope so.',
      'auto',
      [{ description: 'Sure, it rains.' }, { description: 'I hope so.' }],
    ],
    [
      '<p style="text-align: justify;">A <u>boat</u> comes &amp; goes</p>\n\n<table style="min-width: 50px;"><tbody><tr><th colspan="1"><p>Description</p></th></tr><tr><td><p>one</p><p>two</p></td></tr></tbody></table>',
      'auto',
      [{ description: 'one\ntwo' }],
    ],
    [
      'Sure! Here’s a shot list:\n\n```markdown\n| Shot | Description | Est. Duration |\n|--|--|--|\n| 1 | A fox | 3–5 seconds |\n| 2 | Snow | 2–4 seconds |\n```\n\nLet me know if you’d like any changes.',
      'auto',
      [
        { description: 'A fox', durationSeconds: 4, custom: {} },
        { durationSeconds: 3, custom: {} },
      ],
    ],
    ['```csv\n镜号,画面,时长/秒\n1,狐,4\n```', 'auto', [{ description: '狐', durationSeconds: 4 }]],
    [
      '| 时间 | 画面 |\n|--|--|\n| 0-3秒（开头） | 雪 |\n| 3-8秒（展示） | 狐 |',
      'auto',
      [
        { description: '雪', durationSeconds: 3, custom: { 'column:时间': '0-3秒（开头）' } },
        { description: '狐', durationSeconds: 5 },
      ],
    ],
    [
      'TC In\tTC Out\tVideo\tSetup time\n1:00:00:00\t1:00:04:12\tA fox\t20 min\n1:00:02:00\t1:00:07:00\tSnow\t5 min',
      'auto',
      [
        { description: 'A fox', durationSeconds: 4, custom: { 'column:Setup time': '20 min' } },
        { durationSeconds: 5 },
      ],
    ],
    [
      '## 第5场 阁楼\n5.1 雪落在窗上\n5.2 她醒来',
      'auto',
      [{ scene: '第5场 阁楼', description: '雪落在窗上' }, { description: '她醒来' }],
    ],
    [
      '镜号：1\n时间：0-3秒（开头）\n画面：雪\n\n🎬 Shot 2\n画面：狐',
      'auto',
      [{ description: '雪', durationSeconds: 3 }, { description: '狐' }],
    ],
    [
      'Shot 1\n\nWide on the pier.\n\nAll at night.',
      'auto',
      [{ description: 'Wide on the pier.', custom: { 'column:Notes': 'All at night.' } }],
    ],
    [
      'Scene\tShot\tDescription\tSound/Music\tDuration\nPier\t1\tA fox\twind\t3\n\t2\tSnow\t\t4\n\t\t\t\t7',
      'auto',
      [
        { scene: 'Pier', description: 'A fox', sound: 'wind', durationSeconds: 3 },
        { scene: 'Pier', description: 'Snow', durationSeconds: 4 },
      ],
    ],
    [
      'VIDEO\tAUDIO\n:00-:05 A street\tVO: Look.\n:05-:12 A (red) door\t—',
      'auto',
      [
        { description: 'A street', sound: 'VO: Look.', durationSeconds: 5 },
        { description: 'A (red) door', sound: '', durationSeconds: 7 },
      ],
    ],
    [
      '| 镜头 | 画面 | 台词 |\n|--|--|--|\n| 镜头1（3秒） | 雪 | （无） |\n| 镜头2（4秒） | 狐 | 没有人 |',
      'auto',
      [
        { description: '雪', dialogue: '', durationSeconds: 3 },
        { description: '狐', dialogue: '没有人', durationSeconds: 4 },
      ],
    ],
    [
      'Plano\tDescripción\tDuración\nUno\tUn gato\t4\nDos\tNieve\t3',
      'auto',
      [
        { description: 'Uno · Un gato', durationSeconds: 4 },
        { description: 'Dos · Nieve', durationSeconds: 3 },
      ],
    ],
    [
      '【开场 0-5s】\n画面：雪\n台词：无\n【结尾 5-12s】\n画面：狐',
      'auto',
      [
        { description: '【开场】 · 雪', dialogue: '', durationSeconds: 5 },
        { description: '【结尾】 · 狐', durationSeconds: 7 },
      ],
    ],
    [
      '分镜1：5s，远景，雪\n镜头1-2：狐\nScene 2, Shot 1.1: 4 seconds, rain\nNegative prompt: blur',
      'auto',
      [
        { description: '远景，雪', durationSeconds: 5 },
        { description: '狐' },
        { scene: 'Scene 2', description: 'rain', durationSeconds: 4 },
      ],
    ],
    [
      '1. 3s, a fox\n2. 5 seconds: all it takes\n3. 雪，4秒；',
      'auto',
      [
        { description: 'a fox', durationSeconds: 3 },
        { description: '5 seconds: all it takes', durationSeconds: 9 },
        { description: '雪', durationSeconds: 4 },
      ],
    ],
    [
      'Shot\tDescription\tStart\tEnd\n1\tPier\t09:30\t10:15\n2\tSea\t10:15\t11:00',
      'auto',
      [
        { description: 'Pier', durationSeconds: 9, custom: { 'column:End': '10:15' } },
        { description: 'Sea' },
      ],
    ],
    [
      '| 角色 | 年龄 |\n|--|--|\n| 小满 | 8 |\n\n| 镜号 | 画面 |\n|--|--|\n| 1 | 雪 |',
      'auto',
      [{ description: '雪', custom: { 'column:备注': '角色 · 年龄\n小满 · 8' } }],
    ],
    [
      'ACT I\n1️⃣ A fox\n2️⃣ Snow\nACT II\n3️⃣ Rain',
      'auto',
      [
        { scene: 'ACT I', description: 'A fox' },
        { description: 'Snow' },
        { scene: 'ACT II', description: 'Rain' },
      ],
    ],
    [
      'Characters\n- Mara, 34\n- Jon\n\nShot list:\n1. Mara waits\n2. Jon comes',
      'auto',
      [
        { description: 'Mara waits', custom: { 'column:Notes': 'Characters\nMara, 34\nJon' } },
        { description: 'Jon comes' },
      ],
    ],
    [
      '**镜头1**\n\n| 项目 | 内容 |\n|--|--|\n| 画面 | 雪 |\n| 时长 | 3秒 |\n\n| Shot 2 | |\n|--|--|\n| Visual | fog |\n| Length | 4 s |',
      'auto',
      [
        { description: '雪', durationSeconds: 3 },
        { description: 'fog', durationSeconds: 4 },
      ],
    ],
    [
      'Music, then silence.\nA fox, slowly.',
      'auto',
      [{ description: 'Music, then silence.' }, { description: 'A fox, slowly.' }],
    ],
    [
      'Here:\n```json\n{"cast":[{"name":"Mara"}],"scenes":[{"scene":"Pier","shots":[{"shot_size":"Wide","description":"Fog","duration":4,"dialogue":null},{"description":"Sea","duration":"3s"}]}]}\n```',
      'auto',
      [
        { scene: 'Pier', shotSize: 'Wide', description: 'Fog', durationSeconds: 4, dialogue: '' },
        { scene: 'Pier', description: 'Sea', durationSeconds: 3, custom: { 'column:cast': 'Mara' } },
      ],
    ],
    ['Start: Fog\nEnd: Sea', 'auto', [{ description: 'Start: Fog' }, { description: 'End: Sea' }]],
    ['"Wide.\n\nGulls."\tIda\nSnow\tJon', 'auto', [{ description: 'Wide.\n\nGulls. · Ida' }, {}]],
    ['## 第5场 阁楼\n1. 雪', 'auto', [{ scene: '第5场 阁楼', description: '雪' }]],
    [
      'Scene 1: Pier\n\nWaves.\n\nScene 2: Sea\n\nA boat.',
      'auto',
      [{ description: 'Pier Waves.' }, { scene: 'Scene 2', description: 'Sea A boat.' }],
    ],
    [
      '## Shot 1\n### Visual\nFog\n### Sound\nHorn\n## Shot 2\nSea',
      'auto',
      [{ description: 'Fog', sound: 'Horn' }, { description: 'Sea' }],
    ],
    [
      '| Description | Prep |\n|--|--|\n| Fog | 5 min |',
      'auto',
      [{ durationSeconds: 9, custom: { 'column:Prep': '5 min' } }],
    ],
    [
      'Hi, here:\n```csv\nShot,Visual,Length\n1,Fog,3\n2,Sea,4\n3,Boat,2\n```',
      'auto',
      [{ scene: '', description: 'Fog', durationSeconds: 3 }, {}, { description: 'Boat', custom: {} }],
    ],
    ['1\nA fox\n\n2\nSnow', 'auto', [{ description: 'A fox' }, { description: 'Snow' }]],
    [
      'Night.\n\n0-3s: A fox\n3-5s: Snow\n\nHappy to see Anna, he waves.\n\nI can also shoot on Friday.\n\nLet me know if anything changes, she says.',
      'auto',
      [
        { description: 'A fox', custom: { 'column:Notes': 'Night.' } },
        {
          description: 'Snow',
          durationSeconds: 2,
          custom: {
            'column:Notes':
              'Happy to see Anna, he waves.\nI can also shoot on Friday.\nLet me know if anything changes, she says.',
          },
        },
      ],
    ],
    [
      'Wide on the lake. 4 seconds.\nPush in. 3 seconds.\nHold 5 seconds.',
      'auto',
      [
        { description: 'Wide on the lake.', durationSeconds: 4 },
        { description: 'Push in.', durationSeconds: 3 },
        { description: 'Hold 5 seconds.', durationSeconds: 5 },
      ],
    ],
    [
      'Hall 4s\nStairs 3s\nLogo',
      'auto',
      [{ description: 'Hall', durationSeconds: 4 }, { durationSeconds: 3 }, { description: 'Logo' }],
    ],
    [
      'My house\n\nIt is empty. Leaves drift\nacross the floor and a door\nopens.',
      'auto',
      [
        {
          description: 'It is empty. Leaves drift across the floor and a door opens.',
          custom: { 'column:Notes': 'My house' },
        },
      ],
    ],
    [
      'My house\n\nWide\nThe hall\n\nClose\nA drawer',
      'auto',
      [{ description: 'Wide The hall' }, { description: 'Close A drawer' }],
    ],
    [
      '以下分镜均为竖屏。\n\n一、晨起\n1. 雪\n二、出门\n2. 狐\n3. 海\n\n如果下雨，我们再调整分镜。',
      'auto',
      [
        { scene: '一、晨起', description: '雪', custom: { 'column:备注': '以下分镜均为竖屏。' } },
        { scene: '二、出门', description: '狐' },
        { description: '海', custom: { 'column:备注': '如果下雨，我们再调整分镜。' } },
      ],
    ],
    [
      '0:10-0:18 Lena in the rain\n"I counted"\n\n0:18-0:26 A bus\n"every window"',
      'auto',
      [{ description: 'Lena in the rain "I counted"', durationSeconds: 8 }, { durationSeconds: 8 }],
    ],
    [
      'Untitled\n\n1. ext. bus stop, evening\n2. her phone\n3. the bus',
      'auto',
      [{ description: 'ext. bus stop, evening' }, {}, {}],
    ],
  ])('makes shots of %j', (text, format, shots) => {
    expect(importStoryboardText(text, 9, format)).toMatchObject({ shots, screenplay: '' })
  })

  test.each([
    [
      'Nonna\n\ninq. 1 - mare\ninq. 2 - 4s - gatto\ninq. 3 - luna\n\nportare pane',
      'inq. 1 - mare {Nonna} | 4s inq. 2 - gatto | inq. 3 - luna {portare pane}',
    ],
    [
      'for aunty\n⁃ the bells\n⁃ 2 candles\n⁃ lunch, 5 sec\ncharge phone',
      'the bells {for aunty} | 2 candles | 5s lunch {charge phone}',
    ],
    [
      'noon ONLY\n\nfront door\nhall, glide\nkitchen, the island!!\nroof\n\nno dogs',
      'front door {noon ONLY} | hall, glide | kitchen, the island!! | roof {no dogs}',
    ],
    [
      'CEREMONY\nrings\nkiss\nher dad cries\n\nPARTY\ncake\nfirst dance\nsparklers',
      '[CEREMONY] rings | [CEREMONY] kiss | [CEREMONY] her dad cries | [PARTY] cake | [PARTY] first dance | [PARTY] sparklers',
    ],
    ['Snail, 24 fps\nsh010 48f shell\nsh020 36f rain', '2s sh010 shell {Snail, 24 fps} | 1.5s sh020 rain'],
    [
      '1. Beach\n   - sand 4s\n   - kid runs 3s\n2. Pier\n   - bottle 2s',
      '[Beach] 4s sand | [Beach] 3s kid runs | [Pier] 2s bottle',
    ],
    ['1. Beach\n   - sand\n   - kids\n2. Pier\n   - bottle\n   - hat', 'Beach sand kids | Pier bottle hat'],
    ['• Beach\n– sand\n– kids\n• Pier\n– bottle\n– hat', 'Beach – sand – kids | Pier – bottle – hat'],
    [
      '6 seconds each\n\nIMG_0231 tractor\nscan003 first car',
      '6s IMG_0231 tractor {6 seconds each} | 6s scan003 first car',
    ],
    [
      '### Plano 1\n- Imagen: faro\n- Sonido: olas\n- Duración: 4 s\n### Plano 2\n- Imagen: barco\n- Duración: 5 s',
      '4s Plano 1 Imagen: faro Sonido: olas | 5s Plano 2 Imagen: barco',
    ],
    [
      'The sea\n\nShe had never seen it. She walked\nnorth for two days,\nand the roads were empty.\n\nThen she stopped.',
      'She had never seen it. She walked north for two days, and the roads were empty. {The sea} | Then she stopped.',
    ],
    ['1\n0-3s\nFog\n\n2\n3-5s\n3 days later, snow', '3s Fog | 2s 3 days later, snow'],
    ['Shot 1: 3s - 5 friends jump\n镜头2：5秒：3只狗', '3s 5 friends jump | 5s 3只狗'],
    ['1 Wide\n2 4K macro\n3 The clock shows 3:00 - 4s', 'Wide | 4K macro | 4s The clock shows 3:00'],
    [
      '## Dawn\nTea (4s)\nToast (2s)\n\n## Dusk\nA cat (3s)',
      '[Dawn] 4s Tea | [Dawn] 2s Toast | [Dusk] 3s A cat',
    ],
    ['30s spot for a bakery\n\n0-4s Dough\n4-8s Oven', '4s Dough {30s spot for a bakery} | 4s Oven'],
    [
      '小林：\n\n一、猫。\n二、狗。\n三、鱼。\n四、鸟。\n\n周二拍。',
      '猫。 {小林：} | 狗。 | 鱼。 | 鸟。 {周二拍。}',
    ],
    ['Bar\n✅ cake\n✅ 2 hats\n\nHall\n✅ cab', '[Bar] ✅ cake | [Bar] ✅ 2 hats | [Hall] ✅ cab'],
    ['1. Door 3s\n2. Coat 4s\n3. Subtitle: tonight 3s', '3s Door | 4s Coat | 3s Subtitle: tonight'],
    ['1. ### (0-2s)\n2. Visual: fog\n\n2) ### (2-5s)\n3) Visual: sea', '2s fog | 3s sea'],
    [
      'My farm\n\n### Scene 1: Dawn\nBoots.\n\n### Scene 2: Noon\nA dog.\n\n### Scene 3: Dusk\nRain.\n\nWhat do you think?',
      '[Scene 1] Dawn Boots. {My farm} | [Scene 2] Noon A dog. | [Scene 3] Dusk Rain. {What do you think?}',
    ],
    [
      '## Scene 5\n\nAll in the rain.\n\n- a bus\n- a fox\n\n## Scene 4\n\n- chalk',
      '[Scene 5] a bus {All in the rain.} | [Scene 5] a fox | [Scene 4] chalk',
    ],
    [
      '1. Opening (3s)\n- sea\n- piano\n2. Middle (4s)\n- boat\n- drums',
      '3s Opening sea piano | 4s Middle boat drums',
    ],
    [
      'Scene 1: Sea\n🎥 wide\n🎵 waves\nScene 2: Town\n🎥 close\n🎵 bells',
      '[Scene 1] Sea 🎥 wide 🎵 waves | [Scene 2] Town 🎥 close 🎵 bells',
    ],
    [
      'Hook: drawer\nStep 1: empty it\nStep 2: sort\nOutro: link',
      'Hook: drawer | Step 1: empty it | Step 2: sort | Outro: link',
    ],
    ['Fall looks\nLook 1: trench\nLook 2: knit', 'Look 1: trench {Fall looks} | Look 2: knit'],
    ['1. Route 66 - 4s\n2. Only $5 - 8s\n3. Fog - 2s', '4s Route 66 | 8s Only $5 | 2s Fog'],
    [
      'Shot 1\n\nVisual: fog\n\nDuration: 3s\n\nShot 2\n\nVisual: sea\n\nMusic: waves\n\nDuration: 4s\n\nBye!',
      '3s fog | 4s sea {Bye!}',
    ],
    ['Door, 6 s\nRoom 1: bed, 4 s\nRoom 2: bath, 4 s', '6s Door | 4s Room 1: bed | 4s Room 2: bath'],
    [
      '- office\n- team\n- hands\n\nTips:\n- blue shirts\n- before 4 pm\n- lights\n- water',
      'office | team | hands {Tips:\nblue shirts\nbefore 4 pm\nlights\nwater}',
    ],
    [
      'me at the door\nwe hug, 5 sec\nIKEA\nthe end\nmusic: that song',
      'me at the door | 5s we hug | IKEA | the end',
    ],
    ['DRONE OVER VINEYARD\nGRAPES\nSMILE', 'DRONE OVER VINEYARD | GRAPES | SMILE'],
    ['Reel 3\nShot 1 — 5s\nA watch.\nShot 2 — 3s\nA diver.', '5s A watch. {Reel 3} | 3s A diver.'],
    [
      '0:00 drone\n0:06 surfer\nhttps://example.com\n0:10 wave',
      '6s drone | 4s surfer https://example.com | wave',
    ],
    ['A wolf.\nDuration: 5s\n\nThe moon.\nDuration: 4s', '5s A wolf. | 4s The moon.'],
    [
      'Night hunt\n\nOwl - 4 seconds\n\nMouse - 5 seconds\n\nThanks!',
      '4s Owl {Night hunt} | 5s Mouse {Thanks!}',
    ],
    [
      'My farm\n\n1. Dawn\n\nBoots\n\n2. Noon\n\nDog\n\n3. Dusk\n\nRain',
      'Dawn Boots {My farm} | Noon Dog | Dusk Rain',
    ],
    ['Bakery reel, 9s\n\ndough 2s\noven 3s\nbread 4s', '2s dough {Bakery reel, 9s} | 3s oven | 4s bread'],
    ['(3s) Hands (white gloves)\n(4s) Piano (old)', '3s Hands (white gloves) | 4s Piano (old)'],
    [
      'For Sunday\n\nfeeding the ducks\nice cream at the pier',
      'feeding the ducks {For Sunday} | ice cream at the pier',
    ],
    ['1 rabbit\n2 turtle\n4 both wave', 'rabbit | turtle | both wave'],
    [
      'Scene 1: Dawn (4s)\n- boots\n- piano\nScene 2: Noon (6s)\n- dog\n- bells',
      '[Scene 1] 4s Dawn boots piano | [Scene 2] 6s Noon dog bells',
    ],
    ['[Verse 1]\nboots\nhands\n\n[Chorus]\ncrowd\nlights', '[Verse 1] boots hands | [Chorus] crowd lights'],
    ['[boots]\n“Go!”\n\n[snow]\n“Home.”', '[boots] “Go!” | [snow] “Home.”'],
    ['Dawn (4s)\nboots\npiano\n\nNoon (6s)\ndog\nbells', '4s Dawn boots piano | 6s Noon dog bells'],
    [
      '🎬 Scene 1: Dawn\n👢 boots\n🎵 piano\n\n🎬 Scene 2: Noon\n🐕 dog\n🎵 bells',
      '🎬 Scene 1: Dawn 👢 boots 🎵 piano | 🎬 Scene 2: Noon 🐕 dog 🎵 bells',
    ],
    [
      'Scene 1: Dawn\nboots\n\nScene 2: Noon\ndog\n\nTips:\n- light\n- water',
      '[Scene 1] Dawn boots | [Scene 2] Noon dog {Tips:\nlight\nwater}',
    ],
    ['A fox.\nAn owl.\n\nTotal: 9 seconds', 'A fox. | An owl. {Total: 9 seconds}'],
    ['Reel\n\n# Shot 1\n\nboots\n\nslow\n\n# Shot 2\n\ndog\n\nfast', 'boots slow {Reel} | dog fast'],
    [
      'Reel\n\n## Scene 1\n\nboots\n\nslow\n\n## Scene 2\n\ndog',
      '[Scene 1] boots slow {Reel} | [Scene 2] dog',
    ],
    [
      'Scene 1 (4s)\n- boots\n- slow\n- rain\n\nScene 2 (3s)\n- dog\n- fast\n- bells',
      '[Scene 1] 4s boots slow rain | [Scene 2] 3s dog fast bells',
    ],
    ['0-4s\n- boots\n- slow\n4-7s\n- dog\n- fast', '4s boots slow | 3s dog fast'],
    [
      '0:00-0:04\nboots\n\n0:04-0:07\ndog\n\n# Notes\n- light\n- water',
      '4s boots | 3s dog {Notes\nlight\nwater}',
    ],
    [
      'Reel\n\nIt snows.\n\nScene 1: Dawn\nboots\n\nScene 2: Noon\ndog\n\n#snow #fox',
      '[Scene 1] Dawn boots {Reel\nIt snows.} | [Scene 2] Noon dog {#snow #fox}',
    ],
    [
      '# Scene 1\n\nboots\n\nslow\n\n# Scene 2\n\ndog\n\nfast\n\n#snow #fox',
      '[Scene 1] boots slow | [Scene 2] dog fast {#snow #fox}',
    ],
    ['Dawn (4s)\n\nboots\n\nNoon (3s)\n\ndog', '4s Dawn boots | 3s Noon dog'],
    ['4s: boots\n\n3s: A fox.\n\n2s: Rain.', '4s boots | 3s A fox. | 2s Rain.'],
    [
      '1. 雪，5秒左右\n2. Sea, 4 secs or so\n3. He waits 5 seconds or so',
      '5s 雪 | 4s Sea | 5s He waits 5 seconds or so',
    ],
    ['(a fox)\n(snow)', '(a fox) | (snow)'],
    ['All in the rain.\n\n• a bus\n\n• a fox\n\nNo dogs.', 'a bus {All in the rain.} | a fox {No dogs.}'],
    ['0:00-0:05\n\n5-6 men\n\n0:05-0:11\n\nrain', '5s 5-6 men | 6s rain'],
    [
      'Church:\n- rings\n- kiss\nParty:\n- cake\n- cab',
      '[Church:] rings | [Church:] kiss | [Party:] cake | [Party:] cab',
    ],
    ['1. rings\n2. kiss\nBring:\n- lights\n- cake', 'rings | kiss {Bring:\nlights\ncake}'],
    ['1. fox\n2. dog\n\nNotes:\n- rain\n\n3. cat', 'fox | dog {rain} | cat'],
    [
      'Shot 1: fox\nShot 2: dog\n\nNotes:\n- Shot 2: a lamp\n- rain',
      'fox | dog {Notes:\nShot 2: a lamp\nrain}',
    ],
    ['Plan 1 (4 s)\nfox\nPlan 2 (3 s)\nsnow', '4s Plan 1 fox | 3s Plan 2 snow'],
    ['- Hall: a fox\n- Roof: snow\n- Hall: a dog', 'Hall: a fox | Roof: snow | Hall: a dog'],
    ['Net\n4s\nIt is wet.\n\nLunch\n3s\nA fish.', '4s Net It is wet. | 3s Lunch A fish.'],
    [
      'Inn:\n\ndress 3s\nshoes 4s\n\nChurch:\n\nrings 3s\nkiss 4s\ntears 2s',
      '[Inn:] 3s dress | [Inn:] 4s shoes | [Church:] 3s rings | [Church:] 4s kiss | [Church:] 2s tears',
    ],
    [
      'Scene 1: Class\nBoy 1: Where?\nBoy 2: Here.\nBoy 1: Ah!\n\nScene 2: Yard\nBoy 1: Run!',
      '[Scene 1] Class Boy 1: Where? Boy 2: Here. Boy 1: Ah! | [Scene 2] Yard Boy 1: Run!',
    ],
    [
      'Hi Jo,\n\nthanks.\n\n1. fox\n2. dog\n\nNot too fast.\n\nAnna',
      'fox {Hi Jo,\nthanks.} | dog {Not too fast.\nAnna}',
    ],
    ['- fox (3s)\n- dog (4s)\n\nTarget length: 7s', '3s fox | 4s dog {Target length: 7s}'],
    ['Reel:\n- fox, 5 seconds\n- dog\n\nNotes:\n- rain', '5s fox {Reel:} | dog {Notes:\nrain}'],
    ['画面1：0-3秒 雪\n画面2：3-7秒 海', '3s 画面1：雪 | 4s 画面2：海'],
    ['fox 3s 😍\n**dog 4s**\ncat 2s', '3s fox 😍 | 4s dog | 2s cat'],
    ['Hook, 5s\n\nStep 1, 4s\n\nStep 2, 3s\n\nEnd, 2s', '5s Hook | 4s Step 1 | 3s Step 2 | 2s End'],
    ['fox 3s\ndog 4s\ncat 2s\nowl 3s\n12s in all', '3s fox | 4s dog | 2s cat | 3s owl {12s in all}'],
    [
      'Hook: fox\n\nScene 1: dog\n\nScene 2: cat\n\nCTA: owl\n\nTip: rain',
      'Hook: fox | [Scene 1] dog | [Scene 2] cat | CTA: owl {Tip: rain}',
    ],
    [
      'Why? (0-3s): fox\nShot 1 (3-7s): dog\nShot 2 (7-9s): cat\nTip: rain',
      '3s Why?: fox | 4s dog | 2s cat {Tip: rain}',
    ],
    [
      'Intro 0:00-0:04\nfox\n\nVerse 1 0:04-0:07\ndog\n\nVerse 2 0:07-0:09\ncat',
      '4s Intro fox | 3s Verse 1 dog | 2s Verse 2 cat',
    ],
    ['3A fox\n3B dog\n4 cat\n\nThanks!', '3A fox | 3B dog | 4 cat {Thanks!}'],
    ['Saturday: 1. fox 2. dog 3. cat', 'fox {Saturday:} | dog | cat'],
    ['Days: 1. May, 2. May, 3. May\n\n- fox\n- dog', 'fox {Days: 1. May, 2. May, 3. May} | dog'],
    [
      'For: us\nHook: rain\n\n1. fox\n2. dog\n\nEnde: 12 Uhr',
      'fox {For: us\nHook: rain} | dog {Ende: 12 Uhr}',
    ],
    ['Hook: rain\nCTA: sun\n\nShot 1: fox\nShot 2: dog', 'fox {Hook: rain\nCTA: sun} | dog'],
    ['Shot 1: fox (3s)\nShot 2: dog (2s)\n\nCTA: sun', '3s fox | 2s dog {CTA: sun}'],
    [
      '- Verse 1: fox\n- Chorus: dog\n- Verse 2: cat\n- Chorus: owl',
      'Verse 1: fox | Chorus: dog | Verse 2: cat | Chorus: owl',
    ],
    ['Reel, every clip 2 sec\n\n- fox\n- dog', '2s fox {Reel, every clip 2 sec} | 2s dog'],
  ])('a list says by itself how it counts: %j', (text, expected) => {
    const { shots } = importStoryboardText(text, 9)
    const told = shots.map(({ scene, durationSeconds, description, custom }) =>
      [
        scene && `[${scene}]`,
        durationSeconds !== 9 && `${durationSeconds}s`,
        description,
        ...Object.values(custom).map(note => `{${note}}`),
      ]
        .filter(Boolean)
        .join(' '),
    )
    expect(told.join(' | ')).toBe(expected)
  })

  test('shots stay the shots, whatever stands above and below them', () => {
    const words = ['Fuchs', 'Eule', 'Bus']
    const titles = ['Ankunft', 'Ärger', 'Abschied']
    const ways: ((word: string, at: number) => string)[] = [
      (word, at) => `${at + 1}. ${word}`,
      (word, at) => `${at + 1}\ufe0f\u20e3 ${word}`,
      (word, at) => `Bild ${at + 1}: ${word}`,
      (word, at) => `${titles[at]}: ${word}`,
      (word, at) => `**${titles[at]}**\n${word}`,
      (word, at) => `Szene ${at + 1}\n\n${word}`,
      word => `■${word}`,
    ]
    for (const way of ways)
      for (const above of ['', 'Der Hof\n\n', 'Hier die Bilder:\n\n'])
        for (const details of ['', '\nKamera: nah\nTon: Wind', '\n- **Kamera:** nah\n- **Ton:** Wind'])
          for (const below of ['', 'Danke!', '#fuchs #bus', 'Hinweise:\n- Stativ\n- Licht']) {
            const list = words.map((word, at) => way(word, at) + details).join('\n')
            const text = `${above}${list}\n\n${below}`
            const { shots } = importStoryboardText(text, 9)
            const found = shots.map(({ description }) => words.filter(word => description.includes(word)))
            expect(found, text).toEqual(words.map(word => [word]))
          }
  })

  test('however the times of a film are written, each shot is as long as its range', () => {
    const clock = (digits: number) => (seconds: number) => {
      const [minutes, rest] = [Math.floor(seconds / 60), seconds % 60]
      return `${String(minutes).padStart(digits, '0')}:${rest < 10 ? '0' : ''}${rest}`
    }
    const wide = (text: string) =>
      text.replace(/[\d:.]/g, sign => String.fromCharCode(sign.charCodeAt(0) + 0xfee0))
    const times: ((seconds: number) => string)[] = [
      clock(1),
      clock(2),
      seconds => wide(clock(2)(seconds)),
      seconds => `00:${clock(2)(seconds)}`,
      ...['', 's', ' s', ' sec', ' seconds', '秒', ' 秒'].map(unit => (seconds: number) => seconds + unit),
      seconds => `${wide(String(seconds))}秒`,
      seconds => `${Math.floor(seconds / 60)} min ${seconds % 60} s`,
      seconds => `${Math.floor(seconds / 60)}分${seconds % 60}秒`,
    ]
    const signs = '-| - |–| – |—|~|～|〜|→| → | -> | --> | to |至|到'.split('|')
    const frames: ((range: string, words: string) => string)[] = [
      (range, words) => `${range} ${words}`,
      (range, words) => `${range}: ${words}`,
      (range, words) => `[${range}] ${words}`,
      (range, words) => `- **${range}** — ${words}`,
      (range, words) => `1. （${range}）：${words}`,
      (range, words) => `Shot 1 (${range}): ${words}`,
    ]
    const layouts: ((rows: [string, string][], frame: (range: string, words: string) => string) => string)[] =
      [
        (rows, frame) => rows.map(row => frame(...row)).join('\n'),
        rows => ['Duration\tDescription', ...rows.map(row => row.join('\t'))].join('\n'),
        rows => rows.map(([range, words], index) => `${index + 1}\t${words}\t${range}`).join('\n'),
        rows =>
          `| Shot | Time | What happens | Sound |\n|--|--|--|--|\n${rows.map(([range, words], index) => `| ${index + 1} | ${range} | **${words}** | rain |`).join('\n')}`,
      ]
    const random = seededRandom(9)
    const one = <T>(list: readonly T[]) => list[random(list.length)]!
    for (let round = 0; round < 3000; round++) {
      const [time, sign, frame] = [one(times), one(signs), one(frames)]
      const lengths = Array.from({ length: 2 + random(8) }, () => (1 + random(40)) / one([1, 1, 2]))
      let end = 0
      const rows = lengths.map((length, index): [string, string] => [
        `${time(end)}${sign}${time((end += length))}`,
        `fox ${'abcdefghij'[index]}`,
      ])
      const text = one(layouts)(rows, frame)
      const { shots } = importStoryboardText(text, 99)
      expect(
        shots.map(({ durationSeconds, description }) => [durationSeconds, description]),
        text,
      ).toEqual(lengths.map((length, index) => [length, rows[index]![1]]))
    }
  })

  test('the whole list says how it is read', () => {
    const words =
      'A fox wakes|It shows 10 seconds|Mara (woman, 30s) waits|Two men, 5 m apart|狐狸醒来|He says "Go"|Er ruft „Los“'
    const [ends, begins, signs] = [
      ' 4s| 4 sec|, 4s| / 4s| — 4s| (4 sec.)| 4秒|，4秒| 4"| :04|, 4 seconds|\n4s||',
      '4s |4 sec |4秒 |4s - |4s: |[4s] ',
      '|- |1. |1) |1、|① |Shot 1: |镜头1 ',
    ].map(forms => forms.split('|'))
    const random = seededRandom(5)
    const one = <T>(list: readonly T[]) => list[random(list.length)]!
    for (let round = 0; round < 3000; round++) {
      const [sign, end] = [one(signs!), one(ends!)]
      const begin = end ? '' : one([...begins!, ''])
      const scenes = sign && random(2) ? ['Morning', 'At night'] : ['', '']
      const rows = words.split('|').map((description, at) => ({
        ...{ description, scene: scenes[at < 4 ? 0 : 1]! },
        durationSeconds: end || begin ? 1 + random(59) : 99,
      }))
      const lines = rows.map(({ description, scene, durationSeconds: seconds }, at) => {
        const [before, after] = [begin, end].map(form =>
          form.replace(/0?4/, four => String(seconds).padStart(four.length, '0')),
        )
        const number = sign.replace('1', String(at + 1)).replace('①', '①②③④⑤⑥⑦'[at]!)
        const isApart = scene && scene !== rows[at - 1]?.scene
        return `${isApart ? `\n${scene}\n` : ''}${number}${before}${description}${after}`
      })
      const text = one(['', 'My film\n\n', 'Total 90 seconds\n\n']) + lines.join('\n')
      expect(importStoryboardText(text, 99), text).toMatchObject({ screenplay: '', shots: rows })
    }
  })

  test('what a list tells of each shot is no shot, whatever it is called', () => {
    const heads = [
      'Szene 1 (4 s)',
      '**Plan 1 (4 s)**',
      '### 朝 (4 秒)',
      '1. Ofen (4 s)',
      'Ofen (4 s)',
      '[0:00-0:04]',
    ]
    const names = ['Bild: |Ton: ', 'Visuel : |Son : ', '映像：|音：', '**Görsel:** |**Ses:** ']
    for (const head of heads)
      for (const sign of ['', '- ', '• '])
        for (const [shown, heard] of names.map(pair => pair.split('|'))) {
          const next = head.replace('0:04', '0:08').replace('0:00', '0:04').replace(/\b1/, '2')
          const tell = (words: string) => `${sign}${shown}${words}\n${sign}${heard}Piano`
          const text = `${head}\n${tell('fox')}\n\n${next}\n${tell('snow')}`
          const shots = ['fox', 'snow'].map(words => ({
            ...{ description: expect.stringContaining(words), durationSeconds: 4 },
          }))
          expect(importStoryboardText(text, 9), text).toMatchObject({ shots, screenplay: '' })
        }
  })

  test('shots and their seconds are known in the languages of the app', () => {
    const words =
      '镜头 秒,鏡頭 秒鐘,Shot s,カット 秒,샷 초,Кадр сек,Cảnh_quay giây,ช็อต วินาที,शॉट सेकंड,Bidikan detik,Syot s,Kuha segundo,শট সেকেন্ড,شاٹ سیکنڈ,ஷாட் வினாடி,షాట్ సెకన్లు,ਸ਼ਾਟ ਸਕਿੰਟ,لقطة ثوان,نمای ثانیه,Çekim sn'
    for (const [shot, seconds] of words.split(',').map(pair => pair.replace('_', ' ').split(/ (?=\S+$)/))) {
      const text = `${shot} 1 (3 ${seconds}): A fox\n${shot} 2: Snow (4 ${seconds})`
      expect(importStoryboardText(text, 9).shots, text).toMatchObject([
        { description: 'A fox', durationSeconds: 3 },
        { description: 'Snow', durationSeconds: 4 },
      ])
    }
  })

  test.each([
    'A pair of 3s on a die\nTwo 5s on the cards\nA dog',
    'A 2" pipe\nA 4" pipe\nA 1" strip of wood',
    'Woman, 20s\nMan, 50s\nBoy, 10',
    'The bomb shows 10 seconds\nThe bomb shows 5 seconds\nBoom',
    'A sign: "Only $29"\nShe reads: “Only $5”\nHe reads: „Tylko 29”\nA dog',
  ])('takes no time out of the story of %j', text => {
    const shots = text.split('\n').map(description => ({ description, durationSeconds: 9 }))
    expect(importStoryboardText(text, 9)).toMatchObject({ shots })
  })

  test.each([
    ...['9:00 - 17:00 office montage', '8:30–9:15 Breakfast', '09:00 to 12:00 she writes', '22:00～6:00 雪'],
    ...['5-6 men', '5–6 m away a fox', '2 to 3 seconds later it leaves', '7:30 The bus'],
    'hero_v2 waits, if a<b then c>d',
  ])('keeps all words of %j', text => {
    const shot = { description: text, durationSeconds: 9 }
    expect(importStoryboardText(`${text}\nSnow`, 9)).toMatchObject({ shots: [shot, { description: 'Snow' }] })
  })

  test.each([
    ...[
      'INT. HOUSE\n- a door',
      '12A  EXT. SEA - DAY  12A\n\nA boat',
      'INTERIOR. CAR\nrain',
      'I/E. CAR - DAY',
    ],
    ...['安：你好', '第一集', '1. 港口 日 外\n船来了。', '3-1 日 内 客厅\n\n安：走吧。', '# Only'],
    '## INT. BAR\n\nRain.\n\nMAN 1\nHello.\n\nMAN 2\nBye.',
    '第1场 海边 夜 外\n人物：本\n△ 雪\n本：汤？\n本：走。\n风声。\n本：好。\n本：嗯。',
    'Scene 1\nAnna: Dinner!\nBen: Coming!\n\nScene 2\nAnna: Hands?\nBen: Clean!',
  ])('takes %j for a screenplay', text => {
    expect(importStoryboardText(text, 5)).toEqual({ screenplay: text, shots: [], columns: [] })
  })

  test.each<[string, string, ImportFormat]>([
    ['import', 'scene,sound\n"open', 'csv'],
    ['import', 'a,b\n1,2', 'csv'],
    ['import', 'scene,custom:%7B\na,b', 'csv'],
    ['import', '|references|\n|--|\n|[1]|', 'auto'],
    ['duration', 'scene,seconds\na,700', 'auto'],
    ['shotLimit', '- a\n'.repeat(201), 'auto'],
  ])('fails with %s', (name, text, format) => {
    expect(() => importStoryboardText(text, 5, format)).toThrow(refused(name))
  })

  test('no words get lost, however a text is put together', () => {
    const blocks = [
      ...[
        '# $',
        '$',
        '$\n$',
        '$: $',
        '**$ (4s)** – $',
        '- $\n- $',
        '1. $\n\n   $',
        '> $',
        '---',
        '```\n$\n```',
      ],
      ...[
        'Shot 1: $',
        '**镜头2（3秒）**\n- 画面：$\n- $：$',
        '0-3s\n$',
        'Sound: $',
        'Notes:\n- $\n- $',
        '## Scene 2: $',
      ],
      ...[
        '| Visual | $ |\n|--|--|\n| $ | $ | $ |',
        '| 1 | $ |\n| $ | 3s |',
        '<p style="text-align: center;">$</p>',
      ],
      ...[
        '⁃ $\n⁃ $',
        'inq. 1 - $\ninq. 2 - 4s $\ninq. 3 - $ 4s',
        '1 $\n2 $\n3 $\n$',
        '$\n4s\n$\n5s',
        '24 fps\nsh010 48f $\nsh020 24f $',
      ],
    ]
    const random = seededRandom(7)
    for (let round = 0; round < 3000; round++) {
      const words: string[] = []
      const text = Array.from({ length: 1 + random(5) }, () => blocks[random(blocks.length)]!)
        .join(random(3) ? '\n\n' : '\n')
        .replaceAll('$', () => words[words.push(`fox${words.length}x`) - 1]!)
      const read = JSON.stringify(importStoryboardText(text, 5))
      expect(
        words.filter(word => !read.includes(word)),
        text,
      ).toEqual([])
    }
  })

  test('CSV has its own rules for quotes and ends', () => {
    expect(parseCsvRows('a,"b,""c"""x,d"e\n\n"",')).toEqual([['a', 'b,"c"x', 'd"e'], [''], ['', '']])
  })
})
