/*
 * Runs scripted conversations against a test desk and checks what is left of them after an account
 * change, an edit by hand, a damaged or locked store, a project removal or a killed process. The
 * message text steers the model: `!say one` is answered with `one`, and `call(...)` makes it use a
 * tool. Many tests wait until the chat's file holds the expected messages before they switch
 * accounts, because the next account goes on from that file. Several list the recovered copies
 * first and later look just at what was added.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { DatabaseSync } from 'node:sqlite'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { agentArchiveHash } from '#agent-core/archive/checkpoint'
import { mapAsync } from '#contracts/sequential'
import { agentClient, call, type TestChat, toolCalls } from '#tests/support/agent-client'
import { spokenIn, useAgentDesk } from '#tests/support/agent-desk'
import { seededRandom } from '#tests/support/seeded-random'

// What becomes of conversations when the account, the project or the app itself goes.

const desk = useAgentDesk()

/**
 * Polls because the file is written some time after the reply is seen in the chat. The count must
 * match exactly, so a file with too many messages fails as well, and a read that throws is tried
 * again until the 30 seconds are over.
 */
const archived = (file: string, messages: number) =>
  vi.waitFor(async () => {
    const stored = await desk.stored(file)
    expect(stored.messages).toHaveLength(messages)
    return stored
  }, 30_000)

/** Each account's store gives a conversation a timeline of its own. */
const writer = async (file: string) => (await desk.stored(file)).nativeCheckpoint.timelineId

/**
 * Goes by the path alone, so a copy is found whichever chat it came from.
 */
const recovered = async () => (await desk.paths()).filter(path => path.includes('recovered-'))

/** Finds the copies that are saved aside from now on. */
async function newCopies() {
  // The list is taken once, before the returned function exists. A copy that grows later under the
  // same path still counts as new, while one that was there before is left out even if it is
  // rewritten.
  const before = await recovered()
  return async () => (await recovered()).filter(path => !before.includes(path))
}

const contents = ({ view }: TestChat) => view().messages.map(({ content }) => content)

/**
 * Waits for streamed text and not just for the start of the turn, so that there is something to
 * keep when the reply is cut off. The reply is still running on return, and the caller has to end
 * it.
 */
async function beginEndlessReply(chat: TestChat) {
  await chat.send('!long 100000')
  await chat.until(({ messages }) => messages.at(-1)?.streaming && messages.at(-1)!.content)
}

test('another account goes on from the archived copy; a copy edited by hand is saved aside', async () => {
  const first = await desk.signIn()
  const chat = await desk.open()
  // One turn of three messages: the question, the reply with the tool call and the closing text.
  await chat.say(`${call('listWorkspaceFiles')}\n!say one`)
  await archived(chat.file, 3)
  await beginEndlessReply(chat)

  // Logging out in the middle of the reply must end the turn and close the chat to observers,
  // while the list still shows the chat as not running.
  await desk.ask('POST', '/api/imagine/logout', {})
  await chat.ended
  expect(await desk.ask('GET', `observe?sessionFile=${chat.file}`)).toMatchObject({
    status: 401,
    error: '请先登录',
  })
  expect((await desk.ask('GET', 'list?includeLatest=1')).session).toMatchObject({
    file: chat.file,
    running: false,
  })

  await desk.signIn()
  const taken = await desk.open(chat.file)
  await taken.say('!say two')
  // Items without a role show their type. The tool call and its output reach the new account's
  // model, but the turn cut off by the logout does not, since it is not in the archived copy.
  expect(desk.asked.at(-1)!.input.map(({ role, type }) => role ?? type)).toEqual([
    ...['user', 'function_call', 'function_call_output', 'assistant', 'user'],
  ])
  const { entryId } = taken.view().messages[1]!
  const fork = await desk.open((await taken.about('POST', 'fork', { entryId })).data.file)
  // Forking at the second message keeps the question and the reply that holds the tool call, and
  // leaves out the closing text.
  expect(fork.view().messages).toHaveLength(2)
  const copy = await archived(chat.file, 5)
  expect(await recovered()).toEqual([])

  // an imported message has no entry of its own
  await taken.about('DELETE', 'message', { entryIds: [taken.view().messages[0]!.id] })
  // Deleting the first message has removed its whole turn. Of five messages three go and two come
  // with the new turn, which gives the four awaited below.
  await taken.say('!say three')
  expect(spokenIn(desk.asked.at(-1)!)).toEqual(['!say two', 'two', '!say three'])
  await archived(chat.file, 4)

  // The checkpoint in `copy` stays as it was while the messages change, so the two no longer
  // belong together. The rename then makes the app write the file, which must bring back its own
  // four messages and save the edited text aside.
  await desk.put(chat.file, { ...copy, messages: [{ id: 'u', role: 'user', content: 'by hand' }] })
  await taken.about('PATCH', 'rename', { name: 'Renamed' })
  await archived(chat.file, 4)
  const [aside] = await recovered()
  expect(await desk.stored(aside!)).toMatchObject({
    name: `${copy.name}（同步记录）`,
    recoveredFrom: chat.file,
  })
  expect((await desk.open(aside)).view()).toMatchObject({
    messages: [{ content: 'by hand' }],
    lastFailure: { message: expect.stringMatching(/^历史任务尚未完成/) },
  })

  // The first account finds its own interrupted turn again, marked as stopped, although the other
  // account has rewritten the file since then.
  await desk.signIn(first)
  const { running, messages } = (await desk.open(chat.file)).view()
  expect([running, messages.at(-1)!.error]).toEqual([false, '本轮已停止，已完成的内容保留。'])
})

test('what is written into a chat’s file by hand is kept aside', async () => {
  const copies = await newCopies()
  const chat = await desk.open()
  await chat.say('!say one')
  const { messages } = await archived(chat.file, 2)
  // One text cannot be parsed, the other parses but has an object where the list of messages
  // belongs. `longer` below is well formed and differs just by one added message.
  const odd = ['no JSON', '{"messages":{"0":"by hand"}}']
  const longer = { messages: [...messages, { id: 'added', role: 'user', content: 'added by hand' }] }
  // The rename makes the app write the file. Waiting for two messages again shows that this has
  // happened before the next round overwrites the file.
  for (const [round, text] of [...odd, longer].entries()) {
    await desk.put(chat.file, text)
    await chat.about('PATCH', 'rename', { name: `Round ${round}` })
    await archived(chat.file, 2)
  }
  // Read as raw bytes, because `no JSON` could not be read as a stored conversation.
  const kept = await mapAsync(await copies(), async path =>
    String((await desk.services.files.read(path)).bytes),
  )
  // The odd texts must be kept letter for letter; for the longer one the added words are enough.
  // Order and further copies do not matter here.
  expect(kept).toEqual(expect.arrayContaining([...odd, expect.stringContaining('added by hand')]))
})

test('an account that only looks at a chat of another one leaves no second copy', async () => {
  const owner = await desk.signIn()
  const chat = await desk.open()
  await chat.say('!say hi')
  const before = await recovered()
  await archived(chat.file, 2)
  // The timeline id tells whose store wrote the file last, which the message count cannot show
  // because nobody adds a word in this test.
  const own = await writer(chat.file)

  await desk.signIn()
  await desk.open(chat.file)
  await vi.waitFor(async () => expect(await writer(chat.file)).not.toBe(own), 30_000)
  await desk.signIn(owner)
  // Asking for the list is enough to make the file the owner's again; the chat itself is not
  // opened.
  await desk.ask('GET', 'list')
  await vi.waitFor(async () => expect(await writer(chat.file)).toBe(own), 30_000)
  expect(await recovered()).toEqual(before)
})

test('where another account goes on with a chat, its owner’s return leaves no second copy and takes nothing away', async () => {
  const owner = await desk.signIn()
  const chat = await desk.open()
  await chat.say('!say one')
  await archived(chat.file, 2)
  const before = await recovered()
  const other = await desk.signIn()
  // The owner's turn left two messages and each round adds two, hence 4 and then 6.
  for (const messages of [4, 6]) {
    await (await desk.open(chat.file)).say('!say more')
    await archived(chat.file, messages)
    await desk.signIn(owner)
    // The owner writes in a new chat and leaves the shared one alone. Once the new file is there,
    // the old one has had its chance to be overwritten, so the check after the switch back means
    // something.
    const next = await desk.open()
    await next.say('!say something else')
    await archived(next.file, 2) // in the same round as all others
    await desk.signIn(other)
    await archived(chat.file, messages)
  }
  expect(await recovered()).toEqual(before)
})

test('accounts that write in one chat in turn share it: each finds all words there, and so does the model', async () => {
  // The fixed seed gives the same order of accounts and words in each run, so a failure can be
  // repeated.
  const random = seededRandom(89)
  const accounts = [await desk.signIn(), await desk.signIn(), await desk.signIn()]
  const copies = await newCopies()
  const { file } = await desk.open()
  const said: string[] = []
  for (let round = 0; round < 12; round++) {
    const chat = await desk.open(file)
    expect(contents(chat)).toEqual(said)
    // Zero means that this account just looks, which must neither change the file nor make a copy.
    if (random(4)) {
      // Question and answer are noted before the turn runs. After a first spoken round 0, `said`
      // is `!say word 0`, `word 0`; the question is `said.at(-2)`, and the model may have read all
      // but the last entry, its own answer.
      said.push(`!say word ${round}`, `word ${round}`)
      await chat.say(said.at(-2)!)
      expect(spokenIn(desk.asked.at(-1)!)).toEqual(said.slice(0, -1))
    }
    // The file must be complete before the switch, or the next account could start from an older
    // state.
    await archived(file, said.length)
    await desk.signIn(accounts[random(accounts.length)])
  }
  expect(await copies()).toEqual([])
})

test('a long chat in which another account has written can still be compacted, for both', async () => {
  // Signing in the second account leaves it active, so the owner has to sign in again before the
  // chat is begun.
  const [owner, other] = [await desk.signIn(), await desk.signIn()]
  await desk.signIn(owner)
  const { file, say } = await desk.open()
  // Each message has about 91,000 characters, so that three rounds leave plenty to compact.
  for (let round = 0; round < 3; round++) await say(`!say large\n${'filler '.repeat(13_000)}`)
  await archived(file, 6)
  await desk.signIn(other)
  await (await desk.open(file)).say('!say two')
  await archived(file, 8)

  await desk.signIn(owner)
  const chat = await desk.open(file)
  await chat.send('', { action: 'compact' })
  // Both conditions are needed: a compaction has been recorded and none is running any more.
  await chat.until(({ lastCompaction, compacting }) => lastCompaction && !compacting)
  await chat.say('!say three')
  // Just the end is compared with fixed words, because what stands before it depends on the
  // compaction. The whole list is kept for the check of the other account.
  const read = spokenIn(desk.asked.at(-1)!)
  expect(read.slice(-3)).toEqual(['!say two', 'two', '!say three'])
  // Eight messages and one new turn make ten, so compacting has neither added nor removed a
  // message in the file.
  await archived(file, 10)

  await desk.signIn(other)
  const theirs = await desk.open(file)
  expect(contents(theirs)).toEqual(contents(chat))
  await theirs.say('!say four')
  // The other account's model reads the owner's compacted context plus the two newest entries, and
  // not the long original messages.
  expect(spokenIn(desk.asked.at(-1)!)).toEqual([...read, 'three', '!say four'])
})

test('what an account deletes stays away from it, though another one still has it', async () => {
  // `theirs` signed in last and therefore begins the chat; `ours` joins with the second turn.
  const [ours, theirs] = [await desk.signIn(), await desk.signIn()]
  const first = await desk.open()
  const { file } = first
  await first.say('!say one')
  await archived(file, 2)
  const another = await writer(file)
  await desk.signIn(ours)
  await (await desk.open(file)).say('!say two')
  await archived(file, 4)

  // its own message first, then the other's
  for (const left of [4, 2, 0]) {
    await desk.signIn(theirs)
    expect(contents(await desk.open(file))).toEqual(['!say one', 'one', '!say two', 'two'])
    // The file must be written by the other account's store again, with all four messages in it.
    // Otherwise `ours` would not meet its deleted messages there and the test would prove nothing.
    await vi.waitFor(async () => expect(await writer(file)).toBe(another), 30_000)
    await desk.signIn(ours)
    const chat = await desk.open(file)
    const { messages } = chat.view()
    expect(messages).toHaveLength(left)
    // `left - 2` is the question of the last turn that remains: index 2, its own `!say two`, when
    // four are left, then index 0, the other's `!say one`. With none left, the round just checks
    // that nothing has come back.
    if (left) await chat.about('DELETE', 'message', { replyTo: messages[left - 2]!.id })
  }
})

test('where another account goes on from what was deleted here, its new words are in a chat of their own', async () => {
  const [ours, theirs] = [await desk.signIn(), await desk.signIn()]
  const copies = await newCopies()
  const { file, say } = await desk.open()
  await say('!say one')
  await archived(file, 2)
  await desk.signIn(ours)
  await (await desk.open(file)).say('!say two')
  await archived(file, 4)

  await desk.signIn(theirs)
  const chat = await desk.open(file)
  // `theirs` removes the second turn, while the store of `ours` still has it and goes on from
  // there to six messages.
  await chat.about('DELETE', 'message', { replyTo: chat.view().messages[2]!.id })
  await archived(file, 2)
  await desk.signIn(ours)
  await (await desk.open(file)).say('!say three')
  await archived(file, 6)

  await desk.signIn(theirs)
  // Neither the deleted turn nor the one built on it may appear in this account's chat, even
  // though the file now holds both.
  expect(contents(await desk.open(file))).toEqual(['!say one', 'one'])
  // An empty list has length 0, which counts as not yet, so the polling goes on until a copy
  // exists.
  const [copy] = await vi.waitUntil(async () => (await copies()).length && copies(), 30_000)
  expect(contents(await desk.open(copy)).slice(-2)).toEqual(['!say three', 'three'])
})

test('the model of another account has seen the pictures and read the reply that was stopped, also after an edit', async () => {
  const png =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
  await desk.put('assets/chat/dot.png', Buffer.from(png, 'base64'), 'image/png')
  const owner = await desk.signIn()
  const chat = await desk.open()
  await chat.say('!say seen', { attachments: [{ name: 'dot.png', path: 'assets/chat/dot.png' }] })
  // This second turn is stopped with part of its text, so four messages are archived.
  await beginEndlessReply(chat)
  await chat.about('POST', 'native/stop')
  await archived(chat.file, 4)

  // Each trace must be in the model's input exactly once: a missing one gives undefined, a
  // repeated one gives 2. The space in `word1 ` keeps `word10` from matching.
  const expectToKnow = () => {
    const read = JSON.stringify(desk.asked.at(-1)!.input)
    expect([/data:image\/png/g, /word1 /g].map(known => read.match(known)?.length)).toEqual([1, 1])
  }
  const other = await desk.signIn()
  await (await desk.open(chat.file)).say('!say on')
  expectToKnow()
  await archived(chat.file, 6)
  await desk.signIn(owner)
  await (await desk.open(chat.file)).say('!say back')
  expectToKnow()
  await archived(chat.file, 8)

  await desk.signIn(other)
  const taken = await desk.open(chat.file)
  // Index 4 is `!say on`, the first question after the stopped reply. Resending from there
  // replaces the later turns, while the picture and the stopped text lie before the cut and must
  // survive.
  await taken.say('!say anew', { resendFrom: taken.view().messages[4]!.entryId })
  expectToKnow()
  // Index 1 is the reply to the picture. Deleting it must not take the picture away from the
  // question before it.
  await taken.about('DELETE', 'message', { entryIds: [taken.view().messages[1]!.id] })
  await taken.say('!say on')
  expectToKnow()
})

test('where two versions of a chat differ, the copy of the other’s grows with it; once deleted, it comes back when there is more in it', async () => {
  // `last` remembers each account's latest word, by which its version of the chat is recognized
  // below.
  const [ours, theirs] = [
    { email: await desk.signIn(), last: '' },
    { email: await desk.signIn(), last: '' },
  ]
  const copies = await newCopies()
  // Sorted, because the order in which copies are listed says nothing here.
  const ends = async () =>
    (await mapAsync(await copies(), desk.stored)).map(({ messages }) => messages.at(-1).content).sort()
  const chat = await desk.open()
  await chat.say('!say hello')
  await archived(chat.file, 2)
  // By deleting the shared turn and writing another one, `ours` makes a version that has no
  // message in common with the other.
  await desk.signIn(ours.email)
  const begun = await desk.open(chat.file)
  await begun.about('DELETE', 'message', { replyTo: begun.view().messages[0]!.id })
  await begun.say('!say our own')

  /** Somebody comes back, with or without a word; the chat's file is theirs then. */
  async function turn(who: typeof ours, word = who.last) {
    await desk.signIn(who.email)
    const opened = await desk.open(chat.file)
    if (word !== who.last) await opened.say(`!say ${(who.last = word)}`)
    await vi.waitFor(async () => {
      expect((await desk.stored(chat.file)).messages.at(-1).content).toBe(who.last)
    }, 30_000)
    // who has read a copy finds there what has come since
    if (who === ours)
      for (const copy of await copies())
        expect(contents(await desk.open(copy)).at(-1)).toBe((await desk.stored(copy)).messages.at(-1).content)
  }

  // A version is copied when the other account takes over the file. `our two` is saved when `their
  // three` is written, and `their three` when `our three` is; `our three` is still in the file
  // itself. The copies grow, so six words leave two copies.
  for (const word of ['one', 'two', 'three']) {
    await turn(theirs, `their ${word}`)
    await turn(ours, `our ${word}`)
  }
  expect(await ends()).toEqual(['our two', 'their three'])

  // The deleted copies ended in `our two` and `their three`. The first comes back because that
  // version now reaches `our three`; the second stays away until `their four` adds something to
  // it.
  for (const sessionFile of await copies()) await desk.ask('DELETE', 'delete', { sessionFile })
  await turn(theirs)
  await turn(ours)
  expect(await ends()).toEqual(['our three'])
  await turn(theirs, 'their four')
  await turn(ours)
  expect(await ends()).toEqual(['our three', 'their four'])
})

test.each(['is no database any more', 'has a damaged page'])(
  'chats outlive a store that %s',
  async damage => {
    const owner = await desk.signIn()
    const chat = await desk.open()
    await chat.say('!say one')
    await archived(chat.file, 2)
    await desk.signIn()

    const folder = join(desk.runtime.directory, 'agent-conversations')
    // From offset 0 the whole file is overwritten. From 4096 the beginning survives, so the file
    // still looks like an SQLite database and the damage lies further in.
    for (const name of (await readdir(folder)).filter(entry => entry.endsWith('.sqlite'))) {
      const bytes = await readFile(join(folder, name))
      await writeFile(join(folder, name), bytes.fill(0x5a, damage.startsWith('is') ? 0 : 4096, bytes.length))
    }
    await desk.signIn(owner)
    const again = await desk.open(chat.file)
    await again.say('!say two')
    // The first turn can be read and continued although the owner's store is ruined.
    expect(again.view().messages.map(({ content }) => content)).toEqual([
      '!say one',
      'one',
      '!say two',
      'two',
    ])

    // The unusable store is set aside under another name, and removing the project must clear that
    // away too, as the empty folder shows.
    expect((await readdir(folder)).join()).toContain('.damaged-')
    const projects = '/api/imagine/workspace/projects'
    expect(await desk.runtime.ask('POST', `${projects}/remove`, { id: 'default' })).toMatchObject({
      status: 200,
    })
    expect(await readdir(folder)).toEqual([])
  },
)

test('chats that another program holds say so at once, and are there when it lets go', async () => {
  const owner = await desk.signIn()
  const chat = await desk.open()
  await desk.signIn()
  const folder = join(desk.runtime.directory, 'agent-conversations')
  const stores = (await readdir(folder)).filter(name => name.endsWith('.sqlite'))
  const holders = stores.map(name => new DatabaseSync(join(folder, name)))
  // In WAL mode `BEGIN EXCLUSIVE` alone would still let others read; the exclusive locking mode
  // keeps them out as well.
  for (const holder of holders) holder.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')

  await desk.signIn(owner)
  const error = '这个项目的对话正被另一个程序使用，请关闭它后重试'
  expect(await desk.ask('GET', 'list')).toMatchObject({ status: 503, error })
  // Closing a connection gives up its lock, and the very next request must succeed without a
  // restart.
  for (const holder of holders) holder.close()
  expect((await desk.ask('GET', 'list')).data).toContainEqual(expect.objectContaining({ file: chat.file }))
})

test('old files are paged, refused when they loop or name a foreign session, and keep their profile', async () => {
  const messages = Array.from({ length: 150 }, (_none, index) => ({
    id: `m${index}`,
    role: 'assistant',
    content: 'a',
  }))
  await desk.put('agent/long-one.json', { messages })
  // Opening shows the newest 100 of 150 messages, m50 to m149, and the cursor names the oldest one
  // shown. Asking for what comes before it gives m0 to m49 and a null cursor, as nothing older is
  // left.
  expect((await desk.open('agent/long-one.json')).view()).toMatchObject({
    messageCount: 150,
    historyCursor: 'm50',
  })
  const { data } = await desk.ask('GET', 'history?sessionFile=agent/long-one.json&before=m50')
  expect([data.messages.length, data.historyCursor]).toEqual([50, null])

  await desk.put('agent/loop-a.json', { parentFile: 'agent/loop-b.json' })
  await desk.put('agent/loop-b.json', { parentFile: 'agent/loop-a.json' })
  // The loop must be noticed from either end, with an error in place of an endless walk along the
  // parents.
  await Promise.all(
    ['a', 'b'].map(name => expect(desk.open(`agent/loop-${name}.json`)).rejects.toThrow('存在循环')),
  )
  // The path names a file that does exist, this test itself, so the refusal is about where it lies
  // and not about a missing file.
  await desk.put('agent/foreign.json', { agentSessionFile: import.meta.filename })
  await expect(desk.open('agent/foreign.json')).rejects.toThrow('原会话路径无效')

  const profiles = join(desk.runtime.directory, 'agent-profiles')
  await mkdir(profiles)
  await writeFile(
    join(profiles, 'models.json'),
    JSON.stringify({ 'storyboard-writer': ['quorvex', 'grok-4.7'] }),
  )
  const metadata = { teamName: 'storyboardTeam', teamMember: 'director' }
  // The hash is made from the same empty list that stands in `messages`, so checkpoint and
  // messages agree and the metadata with the team role is taken over.
  await desk.put('agent/director.json', {
    messages: [],
    nativeCheckpoint: { version: 1, context: [], uiHash: agentArchiveHash([]), metadata },
  })
  const director = await desk.open('agent/director.json')
  const delegate = (agent: string) =>
    call('subAgent', { tasks: [{ agent, name: 'Shots', task: '!say written' }] })
  // Two delegations and a closing word in one script: the director's profile must refuse `general`
  // and let `storyboard-writer` run.
  await director.say([delegate('general'), delegate('storyboard-writer'), '!say Done'].join('\n'))
  const [refused, done] = toolCalls(director.view())
  expect(refused).toMatchObject({ status: 'error', result: '当前子代理不能委派给 general' })
  expect(JSON.parse(done!.result!).tasks).toMatchObject([{ status: 'completed', result: 'written' }])
  // The delegate's request is recognized by the model that `models.json` assigns to it.
  const writer = desk.asked.find(({ model }) => model === 'grok-4.7')!
  expect(writer.instructions).toContain('你是子代理「storyboard-writer」')
  // The pattern picks out the tools in question, so the exact result also shows that this delegate
  // gets no ffmpeg tool and cannot delegate further.
  expect(
    writer.tools!.map(({ name }) => name).filter(name => /report|ffmpeg|writeW|ubAgent/.test(name)),
  ).toEqual(['writeWorkspaceFile', 'report'])
})

test('removing a project in a turn leaves no store and no file', async () => {
  // The pattern is not tied to the end of the name, so files that SQLite puts beside a store, such
  // as `.sqlite-wal`, are counted too.
  const everything = async () =>
    (await readdir(desk.runtime.directory, { recursive: true })).filter(name =>
      /\.(jsonl|sqlite|scope\.json)/.test(name),
    )
  const before = await everything()
  const { id } = (await desk.ask('POST', '/api/imagine/workspace/projects', { name: 'Going' })).project
  const chat = await agentClient(desk.runtime, id).open()
  await beginEndlessReply(chat)
  // Shows that the chat has left files on disk; without this the comparison after the removal
  // could pass for nothing.
  expect((await everything()).length).toBeGreaterThan(before.length)

  // The reply is still streaming, so the removal itself has to end the turn.
  expect(await desk.ask('POST', '/api/imagine/workspace/projects/remove', { id })).toMatchObject({ ok: true })
  await chat.ended
  expect(await everything()).toEqual(before)
  expect((await desk.services.files.fileCounts()).has(id)).toBe(false)
})

test('after a kill in a reply and in a tool, what was said is there and nothing runs again', async () => {
  const directory = await mkdtemp(join(tmpdir(), 'quorvex-agent-'))
  onTestFinished(() => rm(directory, { recursive: true, force: true }))
  async function start() {
    const program = fileURLToPath(import.meta.resolve('#runtime/tasks/testing/runtime-process'))
    // Keeps the project files in the temporary directory too, where the second process finds them
    // again.
    const env = { ...process.env, KVT_MEDIA_ROOT: join(directory, 'projects') }
    const child = spawn(process.execPath, [program, directory, desk.cloud.origin], {
      env,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const exited = once(child, 'exit')
    // SIGKILL leaves the process no chance to save anything. `exited` is created before the
    // signal, so the event cannot be missed, and a second call at the end of the test returns at
    // once.
    const kill = async () => void (child.kill('SIGKILL'), await exited)
    onTestFinished(kill)
    const lines: string[] = []
    createInterface({ input: child.stdout }).on('line', line => lines.push(line))
    // The first output line that starts with a brace holds what the client needs to connect.
    const client = agentClient(
      JSON.parse(await vi.waitUntil(() => lines.find(line => line.startsWith('{')), 60_000)),
    )
    // The lines belong to one process, so the count starts from zero after the restart.
    return { ...client, kill, modelRequests: () => lines.filter(line => line.includes('/model/')).length }
  }

  const first = await start()
  await first.signIn()
  const [replying, working] = [await first.open(), await first.open()]
  await working.send(call('addCanvas'), { canvas: { id: 'a.json' } })
  await working.until(view => toolCalls(view)[0]?.result)
  await beginEndlessReply(replying)
  // A turn that is killed while it runs without waiting for any text, unlike the long reply.
  const silent = await first.open()
  await silent.send('!slow 600')
  await silent.until(({ running }) => running)
  // Sent while the reply is running, so it waits in the queue and is still there when the process
  // dies.
  const queued = await replying.send('!say later', { whenBusy: 'followUp' })
  await replying.until(({ messages }) => messages[1]!.content.includes('word500'))
  await first.kill()

  const second = await start()
  const [reply, work] = [await second.open(replying.file), await second.open(working.file)]
  // The partial reply is kept and marked as stopped. The queued message is paused and not pending,
  // so it is not sent until somebody resumes it.
  expect(reply.view()).toMatchObject({
    running: false,
    pendingInputs: [],
    pausedInputs: [{ id: queued.inputId, content: '!say later', mode: 'followUp' }],
    messages: [
      {},
      { content: expect.stringMatching(/^word1 word2/), error: '本轮已停止，已完成的内容保留。' },
    ],
  })
  // Just one call may be listed: it is reported as interrupted with unknown outcome and is not
  // made a second time.
  expect(toolCalls(work.view())).toMatchObject([{ status: 'interrupted', outcomeUnknown: true }])
  expect((await second.open(silent.file)).view().messages[1]).toMatchObject({
    error: '本轮已停止，已完成的内容保留。',
  })
  const receipt = await second.ask('GET', `native/input?sessionFile=${reply.file}&inputId=${queued.inputId}`)
  expect(receipt.data.status).toBe('unanswered')
  await work.say('!say alive')
  // Passing the id of the paused input uses that entry up, which the empty list then confirms.
  await reply.say('!say later', { resumeInputId: queued.inputId })
  expect(reply.view().pausedInputs).toEqual([])
  // The two requests are `!say alive` and `!say later`, so none of the killed turns asked the
  // model again. Polling is needed because the process reports its requests through its output,
  // which may arrive late.
  await expect.poll(second.modelRequests).toBe(2)
})
