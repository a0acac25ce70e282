/*
 * Builds plans from short lists of calls and compares the resulting argument line, file list,
 * refusals and screenshot outputs with expected ones, without running ffmpeg. `planOf` applies the
 * calls in order to a fresh plan, and `lineOf` turns that plan into one text. The tables take a
 * case per row: calls with their line, or a call with the message and status of its refusal.
 */
import { expect, test } from 'vitest'
import { localMediaInputOptions } from '#media-core/media-input'
import { applyCall, commandLine, concatList, emptyPlan, screenshotOutputs } from './ffmpeg-recipe.ts'

type Calls = [method: string, ...args: unknown[]][]

function planOf(calls: Calls) {
  const plan = emptyPlan()
  for (const [method, ...args] of calls) applyCall(plan, { method, args })
  return plan
}

/** The command line without the limits that stand before every input. */
const lineOf = (calls: Calls) =>
  commandLine(planOf(calls), 'list.txt')
    .join(' ')
    .replaceAll(`${localMediaInputOptions('any').join(' ')} `, '')

/**
 * Put before the calls where a test is not about inputs, so that input methods have something to
 * configure.
 */
const clip: Calls = [['input', 'a.mp4']]

// The title of a row is the line it must give. `negate` is missing since a second `videoFilters`
// replaces the first, while the two `map` calls add up; `setsar=1` stands last although
// `keepPixelAspect` was called first; and `-an` stays with b.mp4 because the second `output`
// starts afresh.
test.each<[string, Calls]>([
  [
    '-ss 5 -r 24 -i a.mp4 ./b.mp4',
    [
      ['seekInput', 5],
      ['inputFPS', 24],
      ['save', 'b.mp4'],
    ],
  ],
  [
    '-loop 1 -t 3 -i a.mp4 ./b.mp4',
    [
      ['loop', 3],
      ['save', 'b.mp4'],
    ],
  ],
  [
    '-i a.mp4 -vf hflip,vflip ./b.mp4',
    [
      ['videoFilters', 'negate'],
      ['videoFilters', 'hflip', 'vflip'],
      ['save', 'b.mp4'],
    ],
  ],
  [
    '-i a.mp4 -map 0:v -map 0:a ./b.mp4',
    [
      ['map', '0:v'],
      ['map', '0:a'],
      ['save', 'b.mp4'],
    ],
  ],
  [
    '-i a.mp4 -b:a 128k -b:v 2M -maxrate 2M -minrate 2M -bufsize 2M ./b.mp4',
    [
      ['audioBitrate', 128],
      ['videoBitrate', '2M', true],
      ['save', 'b.mp4'],
    ],
  ],
  [
    '-i a.mp4 -vf scale=8:8,setsar=1 ./b.mp4',
    [['keepPixelAspect'], ['videoFilter', ['scale=8:8']], ['save', 'b.mp4']],
  ],
  [
    '-i a.mp4 -an ./b.mp4 -crf 20 ./c.mp4',
    [['noAudio'], ['output', 'b.mp4'], ['output', 'c.mp4', ['-crf', '20']]],
  ],
  [
    '-i a.mp4 -filter_complex [0:v]split[x][y];[x][y]hstack[v] -map [v] ./b.mp4',
    [
      ['complexFilter', ['[0:v]split[x][y]', '[x][y]hstack[v]'], '[v]'],
      ['save', 'b.mp4'],
    ],
  ],
  [
    '-i a.mp4 -metadata title=a b ./b.mp4',
    [
      ['outputOptions', '-metadata', 'title=a b'],
      ['save', 'b.mp4'],
    ],
  ],
  [
    '-i a.mp4 -vf crop=iw/2:ih/2 ./-y.mp4',
    [
      ['videoFilters', 'crop=iw/2:ih/2'],
      ['save', '-y.mp4'],
    ],
  ],
])('%s', (line, calls) => expect(lineOf([...clip, ...calls])).toBe(line))

test('joined clips are copied as they are, unless a codec is named', () => {
  const calls: Calls = [
    ['input', "it's.mp4"],
    ['input', 'b.mp4'],
    ['mergeToFile', 'c.mp4'],
  ]
  expect(concatList(planOf(calls))).toBe("file 'it'\\''s.mp4'\nfile 'b.mp4'\n")
  // The limits stay in this line, as `concat,` inside them keeps `lineOf` from finding its text,
  // so the patterns are tied to the end alone.
  expect(lineOf(calls)).toMatch(/-f concat -safe 0 -i list.txt -c copy .\/c.mp4$/)
  expect(lineOf([['videoCodec', 'libx264'], ...calls])).toMatch(/-i list.txt -vcodec libx264 .\/c.mp4$/)
})

// `toString` must not be found as a property that objects inherit, and the nested text is refused
// although `outputOptions` would drop the object around it.
test.each<[string, number, Calls[number]]>([
  ['需要先用 input 指定', 422, ['seekInput', 1]],
  ['input必须是工作区文件路径', 422, ['input', ' ']],
  ['只能读写当前工作区内的相对路径文件', 403, ['input', '_a.mp4']],
  ['只能读写当前工作区内的相对路径文件', 403, ['input', "a'\nfile b.mp4"]],
  ['该文件受保护', 403, ['input', 'settings/providers.json']],
  ['size缺少参数', 422, ['size']],
  ['["-map","[v]"]，不要整串写成 "-map [v]"', 422, ['outputOptions', '-map [v]']],
  ['对象滤镜尚未实现', 422, ['complexFilter', [{ filter: 'hflip' }]]],
  ['不支持自动补边', 422, ['autopad']],
  ['FFmpeg 配置方法不可用：toString', 422, ['toString']],
  ['工作区以外的路径：videoFilters', 403, ['videoFilters', 'drawtext=textfile=/etc/hostname']],
  ['工作区以外的路径：outputOptions', 403, ['outputOptions', [{ deep: ['a/../../b'] }]]],
])('refuses with %s', (message, status, call) => {
  const refusal = { status, message: expect.stringContaining(message) }
  expect(() => planOf([call])).toThrow(expect.objectContaining(refusal))
})

test('pictures are taken at even distances or at given times', () => {
  const shots = (duration: number, ...args: unknown[]) =>
    screenshotOutputs(args, duration).map(({ target, options }) => `${target} ${options[0]!.values[0]}`)
  // Three pictures from 8 seconds fall at 25, 50 and 75 %, which is 2, 4 and 6.
  expect(shots(8, { count: 3, folder: 'assets/out' })).toEqual([
    ...['assets/out/tn.png 2', 'assets/out/tn_1.png 4', 'assets/out/tn_2.png 6'],
  ])
  expect(shots(0, { timemarks: [1, '2.5'], filename: 'a.b.jpg' }, 'x')).toEqual([
    'x/a.b.jpg 1',
    'x/a.b_1.jpg 2.5',
  ])
  expect(() => shots(0, 2)).toThrow('需要先探测到媒体时长')
  // `00:01` is no plain number, so it fails just as a share of an unknown duration does.
  expect(() => shots(9, { timemarks: ['00:01'] })).toThrow('需要先探测到媒体时长')
})

test.each([
  ['drawtext', "drawtext=text='Movie night, data: 5 (a sendcmd=off)'"],
  ['arithmetic', 'scale=trunc(iw/2)*2:-2,pad=ih*16/9:ih:(ow-iw)/2:0'],
  ['several streams', '[0:v][1:v]overlay=W/2:H/2,setpts=PTS/2'],
])('lets ordinary filters pass: %s', (_, filter) =>
  expect(lineOf([...clip, ['videoFilters', filter], ['save', 'b.mp4']])).toContain(filter),
)
