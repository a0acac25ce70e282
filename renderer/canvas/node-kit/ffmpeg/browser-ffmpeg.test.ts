/*
 * Drives commands through a stubbed fetch that answers with event streams, plain JSON or errors,
 * and looks at both the requests sent and what the caller hears. Making the factory already sends
 * a prepare request, so the first run is the second entry of the sent list.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { FfmpegExecuteRequest } from '#contracts/media/ffmpeg'
import { runFfmpegCommand } from '#renderer/canvas/tools/ffmpeg/run-command'
import { createBrowserFfmpeg } from './browser-ffmpeg.ts'

afterEach(() => vi.unstubAllGlobals())

/**
 * Each event follows a comment line and uses CRLF line ends; event streams allow both, so the
 * reader has to cope with them.
 */
const stream = (...events: [string, ...unknown[]][]) =>
  new Response(
    events
      .map(([event, ...args]) => `: alive\r\n\r\ndata: ${JSON.stringify({ event, args })}\r\n\r\n`)
      .join(''),
    {
      headers: { 'content-type': 'text/event-stream' },
    },
  )

/** A server that misbehaves, as the real one doesn't. */
async function withServer(answer: () => Response | Promise<Response>) {
  const sent: FfmpegExecuteRequest[] = []
  vi.stubGlobal('window', {})
  vi.stubGlobal('fetch', (_: string, { body }: { body: string }) => {
    const request = JSON.parse(body)
    sent.push(request)
    // Preparing and cancelling succeed in every test; the given answer is for the other requests
    // alone.
    return ['prepare', 'cancel'].includes(request.operation.method) ? Response.json({ code: 200 }) : answer()
  })
  return { ffmpeg: await createBrowserFfmpeg('here'), sent }
}

test('a command records its calls, refuses misuse unchanged, and runs again', async () => {
  const { ffmpeg, sent } = await withServer(() =>
    stream(['progress', 1], ['progress', 2], ['end', null, null]),
  )
  const heard: string[] = []
  const twice = (step: number) => heard.push(`on ${step}`)
  // JSON has no undefined: the record holds null in its place and notes the position, here 1.
  const command = ffmpeg('a.mp4').complexFilter('null', undefined, 1)
  command.on('progress', twice).once('progress', (step: number) => heard.push(`once ${step}`))
  // The listener is now there twice, and off takes away one of the two. Step 1 is thus heard by it
  // and by the once listener, step 2 by it alone.
  command.on('progress', twice).off('progress', twice)
  expect(() => command.outputOptions([{ deep: NaN }])).toThrow('可序列化')
  expect(() => command.kill('SIGINT')).toThrow('仅支持取消')

  const running = runFfmpegCommand(command)
  expect(() => command.noAudio()).toThrow('不能修改配置')
  expect(() => command.run()).toThrow('clone()')
  // The clone may run beside its original. It has no listeners, so its progress doesn't show up in
  // what was heard.
  await Promise.all([running, runFfmpegCommand(command.clone().noAudio())])
  expect(heard).toEqual(['on 1', 'once 1', 'on 2'])
  await runFfmpegCommand(command)

  const [, first, cloned, again] = sent
  expect(first!.calls).toEqual([{ method: 'complexFilter', args: ['null', null, 1], undefinedArgs: [1] }])
  // The filter was copied from the original, and noAudio was added to the clone only.
  expect(cloned!.calls).toHaveLength(2)
  expect(again).toEqual({ ...first, requestId: expect.not.stringContaining(first!.requestId) })
})

test('a run waits while the server is busy with others', async () => {
  // Two refusals and then a stream: with the prepare request and three tries, four requests are
  // sent.
  const busy = [429, 429].map(code => Response.json({ code, message: 'Busy' }, { status: code }))
  const { ffmpeg, sent } = await withServer(() => busy.pop() ?? stream(['end', null, null]))
  await runFfmpegCommand(ffmpeg('a.mp4'))
  expect(sent).toHaveLength(4)
})

test.for<[string, () => Response, object]>([
  ['ends early', () => stream(['progress', 1]), { message: 'FFmpeg 连接已断开，未收到完成结果' }],
  ['is no stream', () => Response.json({}), { message: 'FFmpeg 响应不是事件流' }],
  ['refuses', () => new Response('?', { status: 500 }), { message: 'FFmpeg 执行失败' }],
  [
    'tells of an error',
    () => stream(['error', { name: 'N', message: 'M', code: 'C' }]),
    { name: 'N', message: 'M', code: 'C' },
  ],
])('a reply that %s fails the run', async ([, answer, error]) => {
  const { ffmpeg } = await withServer(answer)
  await expect(runFfmpegCommand(ffmpeg('a.mp4'))).rejects.toMatchObject(error)
})

test('a run that is killed before the server has answered is cancelled once it has', async () => {
  const reply = Promise.withResolvers<Response>()
  const { ffmpeg, sent } = await withServer(() => reply.promise)
  const command = ffmpeg('a.mp4')
  const running = runFfmpegCommand(command)
  // The prepare request and the run are out, and the run has no answer yet.
  await expect.poll(() => sent).toHaveLength(2)
  command.kill()
  // Killing sends nothing at this point; the cancel request follows the late answer and carries
  // the run's id.
  expect(sent).toHaveLength(2)
  reply.resolve(stream(['end', null, null]))
  await expect(running).rejects.toMatchObject({ name: 'AbortError', message: 'FFmpeg 任务已取消' })
  expect(sent[2]).toMatchObject({ requestId: sent[1]!.requestId, operation: { method: 'cancel' } })
})
