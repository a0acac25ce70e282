/*
 * Runs whole ffmpeg tasks, with real processes, against a project made for the test, and looks at
 * the events, the saved files and what is left behind. `run` is the common path: it puts a request
 * together, gathers the events and checks the temporary folder afterwards, on success and on
 * failure. Results are then measured with `probe`, itself a task of the same kind. A short clip is
 * made once and placed in the project before each test, next to a folder that no command may
 * reach.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { FfmpegCallRecord, FfmpegStreamEvent } from '#contracts/media/ffmpeg'
import { makeMedia, processesWith } from '#media-core/testing/media'
import { runWithLocale } from '#runtime-core/translation'
import { refusal, useProject } from '#workspace-core/testing/project'
import { runFfmpegTask, type FfmpegTask } from './ffmpeg-task.ts'

const project = useProject()
/**
 * Stands in for the system's temporary folder, so that leftovers of a run can be seen.
 */
let temporary: string
let outside: string
let clip: Buffer

beforeAll(() => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-clip-'))
  // Two seconds at 10 frames a second, with a key frame at least every 5 frames, that is every
  // half second. The bytes are kept and the folder goes.
  clip = readFileSync(makeMedia(join(folder, 'a.mp4'), 'testsrc=s=64x48:d=2:r=10', ['-g', '5']))
  rmSync(folder, { recursive: true })
})

beforeEach(async () => {
  temporary = join(project.folder, 'tmp')
  outside = join(project.folder, 'outside')
  for (const folder of [temporary, outside]) mkdirSync(folder)
  // `tmpdir()` reads this variable on POSIX systems when it is called, so it must be set before a
  // run. From a folder made in `temporary`, `../../outside` is the folder that holds the secret
  // clip.
  vi.stubEnv('TMPDIR', temporary)
  writeFileSync(join(outside, 'secret.mp4'), clip)
  await project.files.upsert('a.mp4', 'video/mp4', clip)
})

const call = (method: string, ...args: unknown[]): FfmpegCallRecord => ({ method, args })

/**
 * `more.request` overrides single fields of the request, and other fields of `more` go to the task
 * as they are. An `emit` given there takes the place of the collecting one, so `events` stays
 * empty then.
 */
async function run(calls: FfmpegCallRecord[], operation = call('run'), more: Partial<FfmpegTask> = {}) {
  const events: FfmpegStreamEvent[] = []
  const request = { options: {}, calls, operation, ...more.request }
  const emit = (event: FfmpegStreamEvent) => void events.push(event)
  try {
    await runFfmpegTask({ workspaceFiles: project.files, emit, ...more, request })
  } finally {
    // In `finally`, so a refused, failed or cancelled run must clean up as well.
    expect(readdirSync(temporary)).toEqual([])
  }
  const argsOf = (name: string) => events.findLast(({ event }) => event === name)?.args as unknown[]
  return { events: events.map(({ event }) => event), argsOf }
}

const probe = async (path: string) => {
  const { argsOf } = await run([call('input', path)], call('ffprobe'))
  const { format, streams } = argsOf('result')[0] as {
    format: { duration: string; filename: string }
    streams: { width: number; sample_aspect_ratio: string }[]
  }
  return { ...streams[0]!, duration: Number(format.duration), filename: format.filename }
}

test('trims a clip and reports what it does', async () => {
  const calls = [call('input', 'a.mp4'), call('seekInput', 0.5), call('duration', 1), call('size', '32x24')]
  const { events, argsOf } = await run(calls, call('save', 'cut/b.mp4'))
  expect(events[0]).toBe('start')
  expect(events.slice(-2)).toEqual(['filenames', 'end'])
  expect(argsOf('codecData')).toMatchObject([
    { duration: '00:00:02.00', video: expect.stringContaining('h264') },
  ])
  // One second at 10 frames a second makes 10 frames in the last report.
  expect(argsOf('progress')).toMatchObject([{ frames: 10, percent: expect.any(Number) }])
  expect(argsOf('filenames')).toEqual([['cut/b.mp4']])
  expect(await probe('cut/b.mp4')).toMatchObject({ duration: 1, width: 32, filename: 'cut/b.mp4' })
})

test('grabs frames at even distances and joins clips', async () => {
  const shots = { count: 3, folder: 'out', filename: 'tn.png' }
  // The call names no times, so the clip's duration has to be found first; in 2 seconds the
  // pictures fall at 0.5, 1 and 1.5.
  const grabbed = await run([call('input', 'a.mp4')], call('takeScreenshots', shots))
  expect(grabbed.argsOf('filenames')[0]).toHaveLength(3)
  expect(await project.paths()).toEqual(
    expect.arrayContaining(['out/tn.png', 'out/tn_1.png', 'out/tn_2.png']),
  )

  // The name has a quote, a space and a character beyond ASCII, which the list of joined files has
  // to carry unharmed.
  await project.files.upsert("it's 好.mp4", 'video/mp4', clip)
  await run([call('input', 'a.mp4'), call('input', "it's 好.mp4")], call('mergeToFile', 'joined.mp4'))
  // Two clips of 2 seconds; a precision of 0 digits allows less than half a second of difference.
  expect((await probe('joined.mp4')).duration).toBeCloseTo(4, 0)
})

test('square pixels are the last filter', async () => {
  // `setsar=2` would make the pixels twice as wide, so 1:1 shows that the added filter ran after
  // it.
  const calls = [call('input', 'a.mp4'), call('videoFilters', 'setsar=2'), call('keepPixelAspect')]
  await run([...calls, call('output', 'b.mp4')])
  expect((await probe('b.mp4')).sample_aspect_ratio).toBe('1:1')
})

test('an output that the user saves during the run stays the user’s', async () => {
  await project.put('b.mp4', 'old')
  let saved: unknown
  const emit = ({ event }: FfmpegStreamEvent) => {
    // The user's save begins once the run has started; the promise is kept so that the test can
    // wait for it.
    if (event === 'start') saved = project.put('b.mp4', 'new')
  }
  const calls = [call('input', 'a.mp4'), call('output', 'b.mp4'), call('output', 'c.mp4')]
  await expect(run(calls, undefined, { emit })).rejects.toMatchObject(refusal(409))
  await saved
  expect(await project.text('b.mp4')).toBe('new')
  // The refusal covers the whole run: `c.mp4` had no conflict, yet it is not saved either.
  expect(await project.paths()).toEqual(['a.mp4', 'b.mp4'])
})

test('a cancelled run leaves no process, no folder and no file', async () => {
  const controller = new AbortController()
  // A random name lets `processesWith` find just the process of this test.
  const name = `${crypto.randomUUID()}.mp4`
  const emit = ({ event }: FfmpegStreamEvent) => {
    // Progress may still arrive after the abort, when the process may be gone.
    if (event !== 'progress' || controller.signal.aborted) return
    expect(processesWith(name)).toHaveLength(1)
    controller.abort()
  }
  // Endless repetition read at playing speed: the run cannot finish before it is cancelled.
  const endless = [call('input', 'a.mp4'), call('inputOptions', ['-stream_loop', '-1']), call('native')]
  const running = run(endless, call('save', name), { signal: controller.signal, emit })
  await expect(running).rejects.toMatchObject({ name: 'AbortError', message: 'FFmpeg 任务已取消' })
  // Looked up right after the rejection, so the task must wait for the end of the process before
  // it rejects.
  expect(processesWith(name)).toEqual([])
  expect(await project.paths()).toEqual(['a.mp4'])
})

test('a node’s own files are not replaced for an agent', async () => {
  await project.put('assets/n/a.png', 'old')
  const calls = [call('input', 'a.mp4'), call('frames', 1)]
  const request = {
    options: {},
    calls,
    operation: call('save', 'assets/n/a.png'),
    preserveInternalAssets: true,
  }
  await expect(run([], undefined, { request })).rejects.toMatchObject(refusal(409, '节点内部原件'))
  expect(await project.text('assets/n/a.png')).toBe('old')
})

/** Each would read or write outside the project if it were handed to ffmpeg as it is. */
const hostile: Record<string, (outside: string) => [FfmpegCallRecord[], FfmpegCallRecord?]> = {
  'an absolute input': secret => [[call('input', secret), call('output', 'b.mp4')]],
  'an absolute output': secret => [[call('input', 'a.mp4'), call('output', `${secret}.mp4`)]],
  'several outputs by tee': secret => [
    [call('input', 'a.mp4'), call('outputOptions', ['-map', '0', '-f', 'tee', `[f=mp4]${secret}.mp4`])],
    call('save', 'b.mp4'),
  ],
  'tee under another name': () => [
    [call('input', 'a.mp4'), call('format', 'TEE'), call('map', 0)],
    call('save', 'b.mp4|c.mp4'),
  ],
  'joined addresses': secret => [
    [call('input', 'a.mp4'), call('outputOptions', ['-attach', `concat:a.mp4|${secret}`])],
    call('save', 'b.mkv'),
  ],
  'a second input among the options': () => [
    [call('input', 'a.mp4'), call('outputOptions', ['-i', 'list.m3u8'])],
    call('save', 'b.mp4'),
  ],
  'a playlist as input': () => [[call('input', 'list.m3u8')], call('save', 'b.mp4')],
  'a playlist among joined clips': () => [
    [call('input', 'a.mp4'), call('input', 'list.m3u8')],
    call('concat', 'b.mp4'),
  ],
  'a list of files as input': () => [
    [call('input', 'list.txt'), call('inputFormat', 'concat'), call('inputOptions', ['-safe', '0'])],
    call('save', 'b.mp4'),
  ],
  'wider limits for an input': () => [
    [call('input', 'list.m3u8'), call('inputOptions', ['-format_whitelist', 'hls'])],
    call('save', 'b.mp4'),
  ],
  'a filter that opens media': secret => [
    [call('input', 'a.mp4'), call('complexFilter', `movie=${secret}[m];[0:v][m]overlay`)],
    call('save', 'b.mp4'),
  ],
  'the same, quoted, through a playlist': () => [
    [call('input', 'a.mp4'), call('complexFilter', "mo'v'ie=list.m3u8[m];[0:v][m]overlay")],
    call('save', 'b.mp4'),
  ],
  'subtitles through a playlist': () => [
    [call('input', 'a.mp4'), call('videoFilters', 'subtitles=list.m3u8')],
    call('save', 'b.mp4'),
  ],
  'a graph from a file': () => [
    [call('input', 'a.mp4'), call('outputOptions', ['-filter_script:v', 'graph.txt'])],
    call('save', 'b.mp4'),
  ],
  'filter commands from a file': () => [
    [call('input', 'a.mp4'), call('videoFilters', 'null,sendcmd=f=graph.txt')],
    call('save', 'b.mp4'),
  ],
  'a program library from the project': () => [
    [call('input', 'a.mp4'), call('audioFilters', 'ladspa=file=./graph.txt')],
    call('save', 'b.mp4'),
  ],
  'references inside a film': () => [
    [call('input', 'a.mp4'), call('inputOptions', ['-enable_drefs', '1', '-use_absolute_path', '1'])],
    call('save', 'b.mp4'),
  ],
  'a climb hidden by quotes': () => [
    [call('input', 'a.mp4'), call('videoFilters', "metadata=print:file=.''./.''./outside/written.txt")],
    call('save', 'b.mp4'),
  ],
  'a climb after a protocol': () => [
    [
      call('input', 'a.mp4'),
      call('videoFilters', "metadata=print:file='file:.''./.''./outside/written.txt'"),
    ],
    call('save', 'b.mp4'),
  ],
  'an absolute name hidden by quotes': secret => [
    [call('input', 'a.mp4'), call('videoFilters', `drawtext=textfile=''${secret}`)],
    call('save', 'b.mp4'),
  ],
  'names that a muxer puts together': () => [
    [
      call('input', 'a.mp4'),
      call('outputOptions', '-f hls -var_stream_map v:0,name:. .%v/.%v/outside/x.m3u8'.split(' ')),
    ],
    call('save', 'b.mp4'),
  ],
  'an input whose name is a wildcard': () => [
    [call('input', '%{.%}./%{.%}./outside/a.png')],
    call('save', 'b.mp4'),
  ],
  'a query with a file to write': secret => [
    [call('input', 'a.mp4')],
    call('ffprobe', ['-o', `${secret}.txt`]),
  ],
}

test.each(Object.keys(hostile))('keeps inside the project: %s', async name => {
  const secret = join(outside, 'secret.mp4')
  // The three files written here point to the secret clip, each in a form that ffmpeg can open:
  // playlist, list of files, filter graph.
  const playlist = `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\n${secret}\n#EXT-X-ENDLIST\n`
  await project.put('list.m3u8', playlist)
  await project.put('list.txt', `file '${secret}'\n`)
  await project.put('graph.txt', `movie=${secret}`)
  const before = await project.paths()
  const [calls, operation] = hostile[name]!(secret)
  // a file that is named anywhere is at hand for the command
  const named = call('noAudio', 'list.m3u8', 'list.txt', 'graph.txt')
  // Which refusal fits depends on the case. The last alternative is ffmpeg's own message for a
  // file that it does not find.
  await expect(run([...calls, named], operation)).rejects.toThrow(
    /不能引用工作区以外的路径|只能读写当前工作区|不支持 FFmpeg 参数|引用其他文件的播放列表|filter network: No such file/,
  )
  expect(await project.paths()).toEqual(before)
  expect(readdirSync(outside)).toEqual(['secret.mp4'])
})

test('files that options name are read and written in the project, and a missing one is explained', async () => {
  await project.put('words/a.srt', '1\n00:00:00,000 --> 00:00:01,000\nHello\n')
  const filters = call('videoFilters', 'subtitles=words/a.srt,signalstats,metadata=print:file=stats.txt')
  // `noAudio` ignores its argument, which serves to name the subtitles as a text of their own;
  // inside a filter the name is not enough, as the second run shows. `stats.txt` is saved though
  // no call declares it as an output.
  await run([call('input', 'a.mp4'), call('noAudio', 'words/a.srt'), filters], call('save', 'b.mp4'))
  expect(await project.text('stats.txt')).toContain('YAVG')
  const runAgain = () => run([call('input', 'a.mp4'), filters], call('save', 'c.mp4'))
  await expect(runAgain()).rejects.toThrow(/No such file.*沙箱只会放入/s)
  await expect(runWithLocale('en', runAgain)).rejects.toThrow(/No such file.*available to FFmpeg/s)
})

test('an output without its option is a file of the project, not an address', async () => {
  let connections = 0
  const server = createServer(socket => {
    connections++
    socket.destroy()
  }).listen(0, '127.0.0.1')
  await new Promise(resolve => server.once('listening', resolve))
  const address = `tcp:127.0.0.1:${(server.address() as AddressInfo).port}`
  // The address has no extension from which ffmpeg could choose a format, so one is named;
  // otherwise a failure could come from that alone.
  const calls = [call('input', 'a.mp4'), call('format', 'mpegts')]
  await expect(run(calls, call('save', address))).rejects.toThrow()
  // `-an` takes no value, so ffmpeg would read the address after it as a further output.
  await expect(
    run([...calls, call('outputOptions', ['-an', address])], call('save', 'b.ts')),
  ).rejects.toThrow()
  server.close()
  expect(connections).toBe(0)
})
