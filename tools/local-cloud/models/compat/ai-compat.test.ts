/*
 * Runs the compat handler behind a real HTTP server, with a hand-made host in place of the
 * account, the catalogues and the upstream model. The fake upstream keeps the signal of each call
 * and ends only when that is aborted, so the tests can tell whether a generation was sent and
 * whether it still runs. One test covers which models an account sees and may use, the other what
 * happens to a generation when its reader leaves and when the service stops.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ownTextModelById } from '#contracts/models/text-model-registry'
import { json } from '#runtime-core/http/json-reply'
import { openServer } from '#tests/support/open-server'
import { createAiCompat } from './ai-compat.ts'

/** A service whose model never answers, with one model paused and one not opened to the account. */
async function startService() {
  vi.spyOn(console, 'log').mockReturnValue()
  const calls: AbortSignal[] = []
  const compat = createAiCompat({
    host: {
      management: {
        // Paused for everyone, although the account below has it in its list; deepseek-flash is
        // the reverse, not paused but missing from that list.
        settings: () => ({ models: { 'grok-4.7': false } }),
        user: () => ({ models: ['grok-4.7', 'gpt-6.1-sol', 'film'] }),
        costPolicy: () => undefined,
      },
      cloudServices: {
        publicTextCatalog: () => ['gpt-6.1-sol', 'grok-4.7', 'deepseek-flash'].map(id => ({ id })),
        textChannelReady: () => true,
        textModelById: id => ownTextModelById(id),
        textSettings: () => ({ enabled: true, apiKey: 'key', baseUrl: 'http://upstream.invalid' }),
        assertTextAccess() {},
        assertTextIdentity() {},
        createTextMeter: () => ({
          // Stays pending until its signal is aborted, then rejects with the signal's reason, as a
          // real fetch does.
          async fetch(_address, init) {
            calls.push(init!.signal!)
            await once(init!.signal!, 'abort')
            throw init!.signal!.reason
          },
          summary: () => ({ status: 'pending' }),
        }),
        publicModelCatalog: () => [{ modelId: 'closed', configured: true, sizes: [] }],
        publicVideoCatalog: () => [
          {
            modelId: 'film',
            configured: true,
            sizes: [{ value: '720p' }, { value: '1080p' }],
            durations: [-1, 5, 15],
            maxDurationByResolution: { '1080p': 10 },
          },
        ],
        imageCreditsPerImage: () => 1,
        imageCreditsBySize: () => ({}),
      },
    },
  })
  const closed: Promise<unknown>[] = []
  const server = createServer((request, response) => {
    // Registered before the handler starts, so that a close during its work isn't missed.
    closed.push(once(response, 'close'))
    const url = new URL(request.url!, 'http://service')
    // The handler rejects once headers are out; destroying the response then keeps the client from
    // waiting for an end that won't come.
    compat
      .handle(request, response, { role: 'user', userId: 'ann' }, url, { json, sameOrigin() {} })
      .catch(() => response.destroy())
  })
  const origin = await openServer(server)
  onTestFinished(() => void server.close())
  const ask = (path: string, init?: RequestInit) => fetch(`${origin}/api/ai/${path}`, init)
  const generate = (modelId: string) =>
    ask('generate', {
      method: 'POST',
      headers: { 'x-quorvex-workspace': '1', 'accept-language': 'zh-CN' },
      body: JSON.stringify({
        modelId,
        context: { messages: [{ role: 'user', content: 'hi', timestamp: 1 }] },
      }),
    })
  return { compat, calls, closed, ask, generate }
}

test('an account sees and uses only the models that are open to it', async () => {
  const { ask, generate, calls } = await startService()
  expect(await (await ask('models')).json()).toMatchObject({
    data: [{ modelId: 'gpt-6.1-sol', configured: true }],
  })
  // The limit of 10 seconds at 1080p drops 15 but keeps -1, which is below it.
  const durationResolutionMap = [
    { resolution: ['720p'], duration: [-1, 5, 15] },
    { resolution: ['1080p'], duration: [-1, 5] },
  ]
  const media = await ask('media/models')
  expect(await media.json()).toMatchObject({
    data: [{ modelId: 'film', minimumCredits: 1, durationResolutionMap }],
  })
  // A list with a foreign tag and the weak form of the right one has to match as well.
  const headers = { 'if-none-match': `"other", W/${media.headers.get('etag')}` }
  expect((await ask('media/models', { headers })).status).toBe(304)
  expect(await (await generate('grok-4.7')).json()).toEqual({ code: 403, message: '这个文本模型已暂停' })
  expect(await (await generate('deepseek-flash')).json()).toEqual({
    code: 403,
    message: '这个文本模型未对你的账号开放',
  })
  // Both refusals came before anything was sent upstream.
  expect(calls).toEqual([])
})

test('a generation that has been sent outlives its reader, but not the service', async () => {
  const { compat, generate, calls, closed } = await startService()
  await (await generate('gpt-6.1-sol')).body!.cancel()
  // Waits until the server has seen the reader leave; without this the next check could pass
  // merely because the disconnect hadn't arrived yet.
  await closed[0]
  expect([calls.map(signal => signal.aborted), compat.active()]).toEqual([[false], 1])
  // Stopping aborts the upstream call and waits for the generation to wind up, so the count is 0
  // right after it.
  await compat.stop()
  expect([calls.map(signal => signal.aborted), compat.active()]).toEqual([[true], 0])
  expect((await generate('gpt-6.1-sol')).status).toBe(503)
})
