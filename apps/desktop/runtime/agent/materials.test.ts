import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { beforeAll, expect, test, vi } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { call, toolCalls } from '#tests/support/agent-client'
import { spokenIn, useAgentDesk } from '#tests/support/agent-desk'
import { startTextVendor } from '#tests/support/text-vendor'

// What the agent is shown of a project: pictures, films, mentions and the user's own instructions.

const desk = useAgentDesk()

const make = (name: string, source: string, ...options: string[]) =>
  readFileSync(makeMedia(join(desk.runtime.directory, name), source, options))
let png: Buffer

beforeAll(async () => {
  png = make('a.png', 'testsrc=s=64x48', '-frames:v', '1')
  await desk.put('assets/chat/a.png', png, 'image/png')
  await desk.put('assets/chat/b.bmp', make('b.bmp', 'testsrc=s=2400x1200', '-frames:v', '1'), 'image/bmp')
  await desk.put(
    'films/clip.mp4',
    make('clip.mp4', 'testsrc=s=64x48:d=10:r=25[out0];sine=d=10[out1]'),
    'video/mp4',
  )
  await desk.put('assets/chat/kept.mp4', 'kept', 'video/mp4')
  await desk.put('films/fake.mp4', 'only words', 'video/mp4')
})

const picturesSent = () => JSON.stringify(desk.asked.at(-1)).match(/data:image\/\w+;base64,[^"]+/g) ?? []

test('attached pictures reach the model, a large one as a JPEG', async () => {
  const attachments = ['a.png', 'b.bmp', 'a.png', 'gone.png'].map(name => ({
    name,
    path: `assets/chat/${name}`,
  }))
  const chat = await desk.open()
  const { content } = await chat.say('Look', { attachments })
  expect(content).toContain('I received 2 pictures')
  const sent = picturesSent()
  expect(sent).toEqual([
    `data:image/png;base64,${png.toString('base64')}`,
    expect.stringMatching(/^data:image\/jpeg/),
  ])
  expect(JSON.stringify(desk.asked.at(-1)!.input)).toContain('gone.png：这一轮未取得图片画面')

  // only requests hold them: no log and no archive does
  await chat.say('!say again')
  expect(picturesSent()).toEqual(sent)
  await vi.waitFor(async () => expect((await desk.stored(chat.file)).messages).toHaveLength(4), 30_000)
  expect(await desk.filesHolding(sent[1]!.slice(-200))).toEqual([])
  await desk.put('assets/chat/b.bmp', png, 'image/png')
  await chat.say('!say changed')
  expect(picturesSent()).toEqual(sent.slice(0, 1))
  expect(JSON.stringify(desk.asked.at(-1)!.input)).toContain('b.bmp：这一轮未取得图片画面')
})

test('a picture that was sent to a model without eyes is seen by the next one', async () => {
  const vendor = await startTextVendor()
  await using _vendor = { [Symbol.asyncDispose]: vendor.stop }
  const said = { choices: [{ index: 0, delta: { content: 'I see nothing' }, finish_reason: 'stop' }] }
  const headers = { 'content-type': 'text/event-stream' }
  vendor.reply = () => new Response(`data: ${JSON.stringify(said)}\n\ndata: [DONE]\n\n`, { headers })
  const { id: providerId } = await desk.services.textProviders.save({
    ...{ id: 'own', label: 'Own', protocol: 'openai-completions', apiUrl: vendor.origin, apiKey: 'sk-own' },
    models: [{ id: 'm' }],
  })
  const chat = await desk.open()
  const attachments = [{ name: 'a.png', path: 'assets/chat/a.png' }]
  await chat.say('Look', { attachments, providerId, modelId: 'm' })
  const { messages } = vendor.requests.at(-1)!.body as { messages: { content: unknown }[] }
  expect(messages.at(-1)!.content).toMatch(/^Look\n[^]*当前模型只接收文本/) // some such models know no parts

  await chat.say('Look now')
  expect(picturesSent()).toHaveLength(1)
  expect(JSON.stringify(desk.asked.at(-1)!.input)).not.toContain('当前模型只接收文本')
})

test('the media tools look at a film and cut it, inside the project only', async () => {
  const path = 'films/clip.mp4'
  const cut = (from: string, to: string) =>
    call('ffmpeg', {
      steps: [
        { method: 'input', args: [from] },
        { method: 'duration', args: [2] },
      ],
      operation: { method: 'save', args: [to] },
    })
  const steps: [string, 'success' | 'error', string][] = [
    [call('inspectVideo', { path }), 'success', '"requestedSeconds":7.92'],
    [cut(path, 'films/short.mp4'), 'success', '"filenames":["films/short.mp4"]'],
    [
      call('probeMedia', { path: 'films/short.mp4' }),
      'success',
      '"duration":2,"width":64,"height":48,"fps":25',
    ],
    [call('ffprobe', { path, options: ['-show_chapters'] }), 'success', '"chapters":[]'],
    [call('analyzeAudioSilence', { path }), 'success', 'peak_dbfs'],
    [call('inspectImage', { paths: ['assets/chat/a.png', path] }), 'success', '"viewed":false'],
    [cut('/etc/passwd', 'films/out.mp4'), 'error', ''],
    [cut(path, 'assets/chat/kept.mp4'), 'error', '节点内部原件保持原位'],
    [call('inspectVideo', { path: 'films/fake.mp4' }), 'error', '无法读取这段视频'],
    [call('inspectVideo', { path, timestamps: [10] }), 'error', '采样时间点超出视频时长'],
    [call('inspectImage', { path: 'https://example.com/a.png' }), 'error', '请选择当前工作区里的图片'],
    [call('inspectVideo'), 'error', 'path: missing'],
    [call('readWorkspaceFile', { path: 'settings/providers.json' }), 'error', '受保护'],
  ]
  const chat = await desk.open()
  await chat.say(steps.map(([line]) => line).join('\n'))
  expect(toolCalls(chat.view())).toMatchObject(
    steps.map(([, status, words]) => ({ status, result: expect.stringContaining(words) })),
  )
  expect(JSON.stringify(chat.view())).not.toContain('<harness>')
  expect(JSON.stringify(desk.asked.at(-1)!.input)).not.toMatch(/progress=|configuration:/)
  const sent = picturesSent()
  expect(sent).toHaveLength(6 + 1)
  expect(await desk.paths()).not.toContain('films/out.mp4')

  // what tools have shown lies beside the log, too, as long as it is asked for
  await vi.waitFor(
    async () => expect((await desk.stored(chat.file)).messages.length).toBeGreaterThan(1),
    20_000,
  )
  expect(await desk.filesHolding(sent[0]!.slice(-200))).toEqual([])
  await chat.say('!say again')
  expect(picturesSent()).toEqual(sent)
  const folder = join(desk.runtime.directory, 'agent-conversations')
  for (const name of readdirSync(folder))
    if (name.endsWith('.pictures')) rmSync(join(folder, name), { recursive: true })
  await chat.say('!say gone')
  expect(picturesSent()).toEqual([])
  expect(JSON.stringify(desk.asked.at(-1)!.input)).toContain('这张图片已不再保留')
})

test('a model can tell which mention is which', async () => {
  const mention = (id: string, label: string) => ({
    ...{ id, label, dataType: 'STRING', value: `${id} text` },
    source: { kind: 'asset', path: `${id}.md` },
  })
  const mentions = [mention('a', 'Fox'), mention('b', 'Owl'), mention('c', 'Fox')]
  await (await desk.open()).say('{{mention:c}} left of {{mention:b}}', { mentions })
  expect(spokenIn(desk.asked.at(-1)!)[0]).toBe(
    [
      '「Fox (2)」 left of 「Owl」',
      '【引用：Fox（STRING）】\na text',
      '【引用：Owl（STRING）】\nb text',
      '【引用：Fox (2)（STRING）】\nc text',
    ].join('\n\n'),
  )
})

test('the mention menu gets names that a reader knows', async () => {
  const [named, unnamed, gone] = [randomUUID(), randomUUID(), randomUUID()]
  const nodes = [
    { id: named, data: { label: 'Fox' } },
    { id: unnamed, data: { label: 'image_3fa2' } },
  ]
  await desk.put('board.json', { quorvexCanvas: true, nodes, edges: [] })
  await desk.put('other.json', { nodes: [] })
  await desk.put('note.md', 'words', 'text/markdown')
  for (const folder of [named, unnamed, gone])
    await desk.put(`assets/${folder}/${randomUUID()}.png`, png, 'image/png')
  const ask = async (query: string) => (await desk.ask('GET', `mentionSource?operation=${query}`)).data
  const names = async (query = '') =>
    (await ask(`assets${query}`)).items
      .map(({ name }: { name: string }) => name.replace(/\d\d:\d\d/, 'T'))
      .sort()

  expect(await names()).toEqual(['Fox', 'chat', '已删除的节点 · T', '素材 · T'])
  const stream = Readable.from([png])
  await desk.services.files.writeStream({
    path: 'assets/own/x.png',
    mime: 'image/png',
    stream,
    displayName: 'ref-01.png',
  })
  expect(await names('&path=assets/own/')).toEqual(['图片 · T'])
  expect([await names('&query=FOX'), await names('&path=films')]).toEqual([['Fox'], []])
  expect(await ask('selectAsset&path=note.md')).toMatchObject({
    label: 'note.md',
    dataType: 'STRING',
    value: 'words',
  })
  await desk.put('long.md', 'x'.repeat(100_001), 'text/markdown')
  const value = { url: 'long.md', mimeType: 'text/markdown' }
  expect(await ask('selectAsset&path=long.md')).toMatchObject({ dataType: 'FILE', value })
  expect(await ask('canvases')).toEqual([{ id: 'board.json', name: 'board' }])
})

test.each(['global', 'agents'])(
  'of two writers of the %s instructions one wins, and every turn reads them',
  async document => {
    const route = '/api/imagine/personalization'
    expect(await desk.ask('GET', `${route}?document=${document}`)).toMatchObject({
      content: '',
      revision: null,
    })
    const replies = await Promise.all(
      ['one', 'two'].map(word => desk.ask('POST', route, { document, content: `${document} ${word}` })),
    )
    expect(replies.map(({ status }) => status).sort()).toEqual([200, 409])
    const saved = replies.find(({ status }) => status === 200)
    expect(await desk.ask('GET', `${route}?document=${document}`)).toEqual(saved)
    await (await desk.open()).say('!say ok')
    expect(desk.asked.at(-1)!.instructions).toContain(saved.content)
  },
)

test("instructions that can't be read aren't empty ones", async () => {
  const file = join(desk.runtime.directory, 'instructions.md')
  rmSync(file, { force: true })
  mkdirSync(file)
  expect(await desk.ask('GET', '/api/imagine/personalization?document=global')).toMatchObject({ status: 500 })
  expect(await desk.ask('GET', '/api/imagine/personalization?document=../x')).toMatchObject({ status: 422 })
})
