/*
 * Runs the whole device adapter against real files, processes and a real store, from the granting
 * of access to the tools that work under it. Every test gets a computer from `openComputer`,
 * usually with a data directory of its own, and calls tools through the same guarded list that
 * agents receive. The store, the temporary root and the signed-in account are shared by the file,
 * so the account is set back after each test. Opening a second computer on an earlier directory
 * plays the part of a restart. Several tests need a Unix shell and `/proc`.
 */
import { spawn } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { createLocalFileLocations } from '#adapters/device/local-file-locations'
import { publishExportFile } from '#adapters/device/publish-export-file'
import { LocalStore } from '#adapters/store/local-store'
import { openDesktopFiles } from '#adapters/workspace/workspace-files'
import { type AgentToolContext, toolOutput } from '#contracts/agent/tool-definition'
import { toolWorkspaceFiles } from '#workspace-core/tools/tool-workspace-files'
import { createLocalComputer } from './local-computer.ts'

const root = mkdtempSync(join(tmpdir(), 'quorvex-computer-'))
// Set before the store and the project files are opened below, so that projects land under the
// temporary root.
vi.stubEnv('KVT_MEDIA_ROOT', join(root, 'projects'))
// These two values exist so that a later test can print them from a command and find nothing
// there.
vi.stubEnv('QUOR_WEB_SEARCH_KEY', 'secret')
vi.stubEnv('QUOR_GEMINI_CLIENT_SECRET', 'secret')
const store = await LocalStore.open(root)
const files = openDesktopFiles(store)
const revealed: string[] = []
/**
 * Read through a callback at every check, so an assignment in the middle of a test acts as a
 * change of the signed-in user.
 */
let account = 'ann'

afterEach(() => void (account = 'ann'))
afterAll(async () => {
  // The store is closed first because its files lie in the folder that is removed next.
  await store.close()
  rmSync(root, { recursive: true })
})

/**
 * Pass the directory of an earlier computer to see what a new start makes of the files that one
 * left behind.
 */
function openComputer(directory = mkdtempSync(join(root, 'data-'))) {
  const computer = createLocalComputer({
    directory,
    account: () => account,
    workspaceFiles: toolWorkspaceFiles(files).files,
    localFiles: createLocalFileLocations({ files, directory, projectName: () => 'Film' }),
    reveal: path => revealed.push(path),
  })
  // The catalogue lists tools even while access is off, so a test can reach the refusal that comes
  // at the call. The list is made anew each time and is bound to the account and the cancellation
  // of that moment; a test that wants an outdated tool has to hold on to one.
  const tool = async (name: string) =>
    (await computer.tools({ catalogOnly: true })).find(tool => tool.name === name)!
  // Only the first content part is looked at, and anything but text reads as an empty string.
  async function call(name: string, args: Record<string, unknown>, context: AgentToolContext = {}) {
    const [part] = toolOutput(await (await tool(name)).execute(args, context)).content
    return part?.type === 'text' ? part.text : ''
  }
  const ask = async (...args: Parameters<typeof call>) => JSON.parse(await call(...args))
  return {
    computer,
    directory,
    scratch: join(directory, 'tmp/agent'),
    grantFile: join(directory, 'computer-access.json'),
    tool,
    call,
    ask,
  }
}

async function grantedComputer() {
  const opened = openComputer()
  await opened.computer.grant('ann')
  return opened
}

test('access belongs to one account, lasts, and keeps what others wrote into its file', async () => {
  const { directory, grantFile } = openComputer()
  // The computer above only supplies a directory. The file has to be there before the next one
  // opens, which is the one under test.
  writeFileSync(grantFile, '{"later":1}')
  const { computer, call } = openComputer(directory)
  expect(await computer.tools()).toEqual([])
  await expect(call('ls', {})).rejects.toThrow('请在设置 → 此设备操作中开启')
  await expect(computer.grant('bob')).rejects.toThrow('登录状态已改变')

  // Both changes start together and write the same file. The check near the end finds ann enabled
  // and with `root` as her folder, so neither may overwrite the other.
  await Promise.all([computer.grant('ann'), computer.setDirectory(root)])
  expect((await computer.tools()).map(({ name }) => name).join(' ')).toBe(
    'read write edit ls bash find grep browser localToolInfo importLocalFile exportWorkspaceFile locateLocalFiles revealLocalFile',
  )
  // The first tool of ann's list is kept for use under another account.
  const [anns] = await computer.tools()
  account = 'bob'
  expect(computer.status().enabled).toBe(false)
  // Bob needs access of his own here: otherwise the refusal below could come from access being
  // off, and not from the tool belonging to ann.
  await computer.grant('bob')
  await expect(anns!.execute({ path: grantFile }, {})).rejects.toThrow('授权已撤销')
  // Both calls reach the grants file in this order, so the revoke has the last word although the
  // grant has not finished when it begins.
  await Promise.all([computer.grant('bob'), computer.revoke()])
  expect(openComputer(directory).computer.status().enabled).toBe(false)
  account = 'ann'
  expect(openComputer(directory).computer.status()).toMatchObject({ enabled: true, directory: root })
  // The unknown key `later` survives every change, and accounts are stored as SHA-256 hashes of 64
  // hex digits, not by name.
  expect(readFileSync(grantFile, 'utf8')).toMatch(/^\{"later":1,"accounts":\{"[\da-f]{64}":/)
})

// In turn: no object at the top, a list in place of the accounts, a flag that is no boolean, a
// folder that is not absolute, and a byte that is not valid UTF-8. The last one is why the file is
// written and read as latin1, which keeps every byte as it is.
test.each([
  '[]',
  '{"accounts":[]}',
  '{"accounts":{"a":{"enabled":"yes"}}}',
  '{"accounts":{"a":{"directory":"here"}}}',
  '{"a":"\xff"}',
])('the file %s pauses access and stays until it is repaired', async text => {
  const { directory, grantFile } = openComputer()
  writeFileSync(grantFile, text, 'latin1')
  const { computer } = openComputer(directory)
  // A change that went through would yield a status object instead of a message, so comparing with
  // the reported error also proves that all three were refused.
  for (const change of [computer.grant('ann'), computer.revoke(), computer.setDirectory(root)].map(work =>
    work.catch(error => error.message),
  ))
    expect(await change).toBe(computer.status(true).error)
  expect(readFileSync(grantFile, 'latin1')).toBe(text)
  writeFileSync(grantFile, '{}')
  // Repairing the file is not enough by itself: the pause lasts until a status is asked for with a
  // reread.
  expect(computer.status().error).toContain('已暂停')
  expect(computer.status(true).error).toBeUndefined()
})

test('each conversation works in its own folder', async () => {
  const { computer, scratch, call, grantFile } = await grantedComputer()
  // The five or so words of `pwd` show where a tool really starts. The scope carries the folder
  // along the asynchronous calls, so the runs below can overlap without mixing their folders.
  const pwd = async (localDirectory?: string) =>
    (await computer.scope(() => call('bash', { command: 'pwd' }), { localDirectory })).trim()
  // This folder does not exist. It lies below the scratch folder, so the guard creates it just
  // before the command runs.
  const gone = join(scratch, 'gone')
  // With no folder chosen, the home folder is replaced by scratch, while any other folder of a
  // conversation is kept.
  expect(await Promise.all([pwd(), pwd(homedir()), pwd(root), pwd(gone)])).toEqual([
    scratch,
    scratch,
    root,
    gone,
  ])
  await expect(computer.setDirectory(grantFile)).rejects.toThrow('请选择文件夹')
  await computer.setDirectory(root)
  // Once a folder has been chosen it becomes the default, and the home folder is accepted as a
  // conversation's own.
  expect(await Promise.all([pwd(), pwd(homedir()), pwd(scratch)])).toEqual([root, homedir(), scratch])
})

/** Not merely waiting for somebody to ask how it ended. */
const isAlive = (pid: number) =>
  existsSync(`/proc/${pid}/stat`) && !/ Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))

test('a revoke ends a command with its children, and old tools stay dead', async () => {
  const { computer, tool, call } = await grantedComputer()
  // The exit code 3 makes the call fail with the command's output in the message. Both variables
  // have to come out empty for it to read `key=.`.
  await expect(
    call('bash', { command: 'echo "key=$QUOR_WEB_SEARCH_KEY$QUOR_GEMINI_CLIENT_SECRET."; exit 3' }),
  ).rejects.toThrow('key=.')
  const bash = await tool('bash')
  // The id of the background `sleep` arrives through the progress reports, since `wait` keeps the
  // command itself from returning.
  const child = Promise.withResolvers<number>()
  const sleeping = bash.execute(
    { command: 'sleep 600 & echo $!; wait' },
    { emit: ({ result }) => child.resolve(Number(result)) },
  )
  // The expectation is attached before the revoke, or the rejection would arrive with nobody
  // handling it.
  const ended = expect(sleeping).rejects.toMatchObject({ name: 'AbortError' })
  const pid = await child.promise
  await computer.revoke()
  await ended
  await expect.poll(() => isAlive(pid)).toBe(false)
  await computer.grant('ann')
  // The old tool holds the signal that the revoke aborted, so a new grant does not bring it back;
  // only a fresh list works.
  await expect(bash.execute({ command: 'true' }, {})).rejects.toThrow('授权已撤销')
  expect(await call('bash', { command: 'echo again' })).toContain('again')
})

test('what a command leaves in the background ends with the access, and after a crash with the next start', async () => {
  const { computer, directory, call } = await grantedComputer()
  // The output of `sleep` is redirected so that it does not hold the shell's output open and the
  // call can return while it runs on.
  const inBackground = async () =>
    Number(await call('bash', { command: 'sleep 600 >/dev/null 2>&1 & echo $!' }))
  const [first, second] = [await inBackground(), await inBackground()]
  expect([first, second].map(isAlive)).toEqual([true, true])
  await computer.revoke()
  // No polling here: `revoke` itself waits until the commands have ended.
  expect([first, second].map(isAlive)).toEqual([false, false])

  await computer.grant('ann')
  const third = await inBackground()
  const record = join(directory, 'agent-commands.json')
  await expect.poll(() => existsSync(record) && readFileSync(record, 'utf8')).toContain(`"pid":${third},`)
  // its id would belong to somebody else by now
  const stranger = spawn('sleep', ['600'], { detached: true })
  // `detached` makes this process the leader of its own group, which is why its id serves as the
  // group below. The computer must leave it alone, so the test has to end it.
  onTestFinished(() => void stranger.kill())
  // the shell that has started it may be there, too
  const known = JSON.parse(readFileSync(record, 'utf8')).find(({ pid }: { pid: number }) => pid === third)
  // The recorded start lies 60,000 before that of the third command, while the stranger began
  // after it. The id fits but the time does not, as when the system has given an old id to a new
  // process.
  const reused = { pid: stranger.pid, group: stranger.pid, started: known.started - 60_000 }
  writeFileSync(record, JSON.stringify([known, reused]))
  // A new computer on the same directory, with nothing cancelled before, stands for the start
  // after a crash. It cleans up on its own, so the results are polled for.
  openComputer(directory)
  await expect.poll(() => isAlive(third)).toBe(false)
  await expect.poll(() => existsSync(record)).toBe(false)
  // Checked only after the record is gone, when the cleaning is over and could have hit the
  // stranger.
  expect(isAlive(stranger.pid!)).toBe(true)
})

test('a command is found only where it can be run', async () => {
  const { scratch, ask } = await grantedComputer()
  mkdirSync(join(scratch, '.venv/bin'), { recursive: true })
  // Mode 644 cannot be executed, so `ffmpeg` is passed over and `ffprobe` beside it is taken, even
  // on a machine with ffmpeg on its PATH, because the project's folders come first.
  writeFileSync(join(scratch, '.venv/bin/ffmpeg'), '', { mode: 0o644 })
  writeFileSync(join(scratch, '.venv/bin/ffprobe'), '', { mode: 0o755 })
  expect(await ask('localToolInfo', { tool: 'video' })).toMatchObject({
    installed: true,
    executable: join(scratch, '.venv/bin/ffprobe'),
  })
  // A plain object would answer this name with an inherited member.
  await expect(ask('localToolInfo', { tool: 'constructor' })).rejects.toThrow('未知工具')
})

test('find and grep say what they found and what they left out', async () => {
  const { scratch, ask } = await grantedComputer()
  // Each entry stands for one case: CRLF line ends, an upper-case ending, UTF-16 with a byte order
  // mark, a line of 5,004 characters, a NUL byte, a file of 3,145,728 bytes and a `.git` folder.
  // `axb` tells a literal `a.b` from the expression.
  const tree = {
    'notes/a.txt': 'one\r\na.b\r\naxb',
    'notes/deep/B.PNG': '',
    'notes/wide.txt': Buffer.from('\ufeffzero\n宽 a.b', 'utf16le'),
    'long.md': `${'-'.repeat(3000)}here${'+'.repeat(2000)}`,
    binary: 'a.b\0',
    large: 'a.b'.repeat(1 << 20),
    '.git/config': 'a.b',
  }
  for (const [path, content] of Object.entries(tree)) {
    mkdirSync(dirname(join(scratch, path)), { recursive: true })
    writeFileSync(join(scratch, path), content)
  }
  // If the link were followed, the files in `notes` would turn up twice.
  symlinkSync('notes', join(scratch, 'link'))
  async function search(tool: string, args: Record<string, unknown>) {
    const { results, ...rest } = await ask(tool, args)
    // The scratch path and its separator are cut off, and the lines are sorted so that the order
    // of the walk does not matter.
    return { ...rest, results: results.map((line: string) => line.slice(scratch.length + 1)).sort() }
  }

  // Only the fields named in a row are compared. The excerpt in the last row has 160 characters
  // before the match, 4 of the match and 836 after it, 1,000 in all between the two ellipses.
  const cases: [string, Record<string, unknown>, object][] = [
    [
      'find',
      { pattern: '*.png', path: 'notes', ignoreCase: true },
      { results: ['notes/deep/B.PNG'], complete: true },
    ],
    ['find', { pattern: 'notes/**/*.PNG' }, { results: ['notes/deep/B.PNG'], complete: false }],
    ['find', { pattern: '*.md', path: 'long.md' }, { results: ['long.md'] }],
    ['find', { pattern: '*', maxEntries: 2 }, { scanned: 2, stopReason: 'scanLimit' }],
    [
      'grep',
      { pattern: 'a.b', literal: true },
      {
        results: ['notes/a.txt:2: a.b', 'notes/wide.txt:2: 宽 a.b'],
        skipped: { directories: 1, unreadable: 0, large: 1, binary: 1, symlinks: 1 },
      },
    ],
    [
      'grep',
      { pattern: '^A.B$', ignoreCase: true, glob: 'a.*' },
      { results: ['notes/a.txt:2: a.b', 'notes/a.txt:3: axb'] },
    ],
    [
      'grep',
      { pattern: 'here', limit: 1 },
      { results: [`long.md:1: …${'-'.repeat(160)}here${'+'.repeat(836)}…`], limitReached: true },
    ],
  ]
  expect(await Promise.all(cases.map(([tool, args]) => search(tool, args)))).toMatchObject(
    cases.map(row => row[2]),
  )
  await expect(ask('grep', { pattern: '(' })).rejects.toThrow('搜索表达式无效')
  await expect(ask('find', { pattern: '*', path: 'nowhere' })).rejects.toThrow('无法访问搜索位置')
})

test('an expression that never ends gives an incomplete answer, and searches behind it can be stopped', async () => {
  const { scratch, ask } = await grantedComputer()
  // The final `!` prevents a match, so the nested repetition below tries an exponential number of
  // ways to split the 80 letters.
  writeFileSync(join(scratch, 'a'), `${'a'.repeat(80)}!`)
  const stop = new AbortController()
  // The first search has no signal of its own; the other four share one that is aborted while the
  // first is still busy.
  const [first, ...others] = [undefined, ...Array<AbortSignal>(4).fill(stop.signal)].map(signal =>
    ask('grep', { pattern: '^(a+)+$' }, { signal }).catch(error => error.message),
  )
  await ask('localToolInfo', { tool: 'git' })
  stop.abort(new Error('stopped'))
  // The stopped searches reject with the reason given to `abort`, whereas the endless one resolves
  // with what it has and says that it is incomplete.
  expect(await Promise.all(others)).toEqual(Array(4).fill('stopped'))
  expect(await first).toMatchObject({ complete: false, stopReason: 'scanLimit' })
  // A later search works as usual, so the endless one has not blocked those after it.
  expect(await ask('grep', { pattern: '!' })).toMatchObject({ complete: true })
})

test('a written file is named by its whole path', async () => {
  const { scratch, computer, call } = await grantedComputer()
  for (const path of ['a/hello.txt', join(scratch, 'a/hello.txt')])
    expect(await call('write', { path, content: 'hello' })).toContain(join(scratch, 'a/hello.txt'))
  expect((await computer.tools()).find(({ name }) => name === 'write')!.description).toContain(scratch)
})

test('files go into the project and out of it, and replace nothing', async () => {
  const { scratch, ask } = await grantedComputer()
  writeFileSync(join(scratch, 'Cat.PNG'), 'cat')
  const imported = await ask('importLocalFile', { source: 'Cat.PNG' })
  const { path } = imported
  expect(imported).toMatchObject({
    path: expect.stringMatching(/^assets\/imported-.*\.png$/),
    mime: 'image/png',
    size: 3,
    originalName: 'Cat.PNG',
  })
  // Each file holds nothing but its own name, so the type can only come from the ending.
  const types = []
  for (const name of ['a.avif', 'a.m4v', 'a.avi', 'a.aac', 'a.opus', 'a.bmp', 'a.pdf', 'a.ts']) {
    writeFileSync(join(scratch, name), name)
    types.push((await ask('importLocalFile', { source: name })).mime)
  }
  expect(types.join(' ')).toBe(
    'image/avif video/mp4 video/x-msvideo audio/aac audio/ogg image/bmp application/pdf application/octet-stream',
  )
  await expect(ask('importLocalFile', { source: '~' })).rejects.toThrow('不能导入整个文件夹')
  await expect(ask('importLocalFile', { source: 'Cat.PNG', mime: 'png' })).rejects.toThrow('文件类型无效')

  const copy = await ask('exportWorkspaceFile', { path })
  // Without a destination the copy lies alone in its folder, and a second export of the same file
  // gets a path of its own.
  expect(readdirSync(dirname(copy.path))).toEqual(['media.png'])
  expect((await ask('exportWorkspaceFile', { path })).path).not.toBe(copy.path)
  expect(
    readFileSync((await ask('exportWorkspaceFile', { path, destination: 'out/a.png' })).path, 'utf8'),
  ).toBe('cat')
  // Different content shows whether the refused export touched the file; the listing after it
  // shows that nothing else was left in the folder.
  writeFileSync(join(scratch, 'out/a.png'), 'mine')
  await expect(ask('exportWorkspaceFile', { path, destination: 'out/a.png' })).rejects.toThrow(
    '目标文件已存在',
  )
  expect([readdirSync(join(scratch, 'out')), readFileSync(join(scratch, 'out/a.png'), 'utf8')]).toEqual([
    ['a.png'],
    'mine',
  ])

  const secret = 'Settings/Providers.json'
  await expect(ask('exportWorkspaceFile', { path: secret })).rejects.toThrow('此配置包含凭据')
  await expect(ask('revealLocalFile', { path: secret })).rejects.toThrow('受保护')
  // Locating does not fail as a whole: the protected path is reported with its reason, and the
  // path given twice appears once.
  const located = await ask('locateLocalFiles', { paths: [path, secret, path] })
  expect(located).toMatchObject({
    items: [{ path, size: 3 }],
    unavailable: [{ path: secret, reason: '该文件受保护，不能读取或修改' }],
  })
  await ask('revealLocalFile', { path })
  // A single entry also proves that the refused call above never reached the callback.
  expect(revealed).toEqual([located.items[0].localPath])
})

test.runIf(existsSync('/dev/shm'))(
  'on another file system an export is copied, and a cancelled one leaves nothing',
  async ({ onTestFinished }) => {
    // `/dev/shm` is held in memory and is normally a different file system from the temporary
    // folder, so a hard link cannot reach it.
    const other = mkdtempSync('/dev/shm/quorvex-')
    onTestFinished(() => rmSync(other, { recursive: true }))
    const source = join(root, 'source')
    writeFileSync(source, 'first')
    await publishExportFile(source, join(other, 'a'))
    // 16 MiB make the later copy last long enough to be interrupted, and differ from `first`, so
    // an overwritten target would show.
    writeFileSync(source, Buffer.alloc(16 << 20))
    await expect(publishExportFile(source, join(other, 'a'))).rejects.toMatchObject({ code: 'EEXIST' })
    expect(readFileSync(join(other, 'a'), 'utf8')).toBe('first')

    const stop = new AbortController()
    const copying = publishExportFile(source, join(other, 'b'), stop.signal)
    // Waits until the target exists, so the abort hits a copy that has begun; `setImmediate` lets
    // that copy go on between the checks.
    while (!existsSync(join(other, 'b'))) await new Promise(setImmediate)
    stop.abort()
    await expect(copying).rejects.toMatchObject({ name: 'AbortError' })
    expect(readdirSync(other)).toEqual(['a'])
  },
)
