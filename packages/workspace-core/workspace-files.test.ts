/*
 * Runs the file store against a real database and folder, and checks what callers may rely on:
 * shared contents, revisions, path rules, hooks and undoing. Most tests put files in place,
 * provoke a refusal or failure, then compare the listed paths, the texts and the number of stored
 * contents with what was there before. Refusals are matched by status and often by part of their
 * words, so changing a message can break a test.
 */
import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { refusal, useProject, USER } from './testing/project.ts'

const project = useProject()
const { put, text, paths, onDisk, blobs, seen } = project

test('no content has a name on disk, none is rewritten in place, and equal ones are there once', async () => {
  const source = join(project.folder, 'out.bin')
  writeFileSync(source, 'same')
  await project.files.writeStream({
    path: 'a.png',
    mime: 'image/png',
    stream: Readable.from([Buffer.from('same')]),
  })
  await project.files.importFiles([{ path: 'b.png', mime: 'image/png', source }])
  await put('notes/a.md', 'same')
  // Three files with equal bytes make one stored content, and not even the folder that would hold
  // a.png by its name exists.
  expect([existsSync(join(onDisk('a.png'), '..')), blobs()]).toEqual([false, 1])
  expect([await text('a.png'), await text('b.png')]).toEqual(['same', 'same'])
  // The disk path is taken before the overwrite, to show that the old content stays as it was
  // while the path leads to another one.
  const { diskPath } = await project.files.locate('notes/a.md')
  await put('notes/a.md', 'other')
  expect([readFileSync(diskPath!, 'utf8'), await text('notes/a.md')]).toEqual(['same', 'other'])
})

test.each(['removed', 'still listed'])(
  'a damaged content of a file that is %s is mended by the next upload',
  async state => {
    // A revision of null says that the path must still be free, which suits the first upload and
    // one after a removal.
    const upload = (revision: string | null = null) =>
      project.files.writeStream({
        revision,
        path: 'a.png',
        mime: 'image/png',
        stream: Readable.from([Buffer.from('good')]),
      })
    await upload()
    const { diskPath, revision } = await project.files.locate('a.png')
    if (state === 'removed') await project.files.removeTree('a.png')
    // As long as the right content, so a comparison of sizes alone would not notice the damage.
    writeFileSync(diskPath!, 'evil')
    await upload(state === 'removed' ? null : revision)
    expect(await text('a.png')).toBe('good')
  },
)

test('an early version’s content is read, copied and moved from its row', async () => {
  // The row is inserted by hand with its content in the bytes column and storage 'db', as the
  // store's own writes would not produce this form here.
  await project.database
    .exec(`INSERT INTO workspace_files (user_id, project_id, path, mime, bytes, revision, updated_at, storage)
    VALUES ('local', 'default', 'a.txt', 'text/plain', CAST('work' AS BLOB), 'r', '', 'db')`)
  expect(await text('a.txt')).toBe('work')
  await project.files.mutate({ operation: 'copy', ...(await seen('a.txt')), target: 'b.txt' })
  await project.files.mutate({ operation: 'rename', ...(await seen('a.txt')), target: 'c.txt' })
  expect([await text('b.txt'), await text('c.txt')]).toEqual(['work', 'work'])
})

test('a change with fields of any type is done or refused in words', async () => {
  const fields =
    'path target copies sourceEntries canvasCopies canvasCleanup base canvas content mime project'.split(' ')
  const copies = [1, 2].map(target => ({ path: 'a.txt', revision: 'r', target }))
  // Five operations, eleven fields and six values make 330 mutations, each with one field
  // replaced.
  for (const operation of ['saveCanvas', 'write', 'copy', 'rename', 'remove'])
    for (const field of fields)
      for (const value of [null, 1, [null], {}, copies, [{ path: 1 }]]) {
        // Put again each round, since the mutation before may have renamed, removed or rewritten
        // it.
        await put('a.txt')
        // The field comes last and so overrides a valid value. The random target keeps copies and
        // renames of different rounds from meeting.
        const mutation = { operation, ...(await seen('a.txt')), target: crypto.randomUUID(), [field]: value }
        // An error without a status counts as 500, so a plain TypeError fails the test.
        const { status = 500 } = await project.files.mutate(mutation as never).then(
          () => ({ status: 200 }),
          error => error,
        )
        expect(status, JSON.stringify(mutation)).toBeLessThan(500)
      }
})

test('a writer presents the revision it read', async () => {
  const write = (revision: string | null) =>
    project.files.writeBytes({ path: 'a.txt', mime: 'text/plain', bytes: Buffer.from('x'), revision })
  const { revision } = await write(null)
  // The file exists by now, so null, which claims a free path, is refused like a wrong revision.
  await expect(write(null)).rejects.toMatchObject(refusal(409))
  await expect(write('other')).rejects.toMatchObject(refusal(409))
  // Both present the same valid revision. Whichever is stored first changes it, and the other is
  // refused; sorting makes the order irrelevant.
  const both = await Promise.allSettled([write(revision), write(revision)])
  expect(both.map(result => result.status).sort()).toEqual(['fulfilled', 'rejected'])
})

test.each([
  '../a',
  'a/../b',
  '/a',
  'a//b',
  'a/.',
  '_blobs/x',
  '.x',
  'a\\b',
  'a\0b',
  '',
  'x'.repeat(501),
  '长'.repeat(86),
])('refuses the path %j everywhere', async path => {
  // 86 characters of three bytes each make 258 bytes, more than the 255 that common file systems
  // allow for a name. This is refused in its own words, while the 501 letters count as an invalid
  // path.
  const words = path.startsWith('长') ? '名称太长，请缩短' : '文件路径无效'
  for (const use of [
    () => put(path),
    () => project.files.locate(path),
    () =>
      project.files.mutate({
        operation: 'write',
        path,
        revision: null,
        content: '',
        encoding: 'text',
      }),
    () => project.files.removeTree(path),
  ])
    await expect(use()).rejects.toMatchObject(refusal(422, words))
})

test('links on disk lead nowhere', async () => {
  await project.putPlain('real/a.txt')
  rmSync(onDisk('real/a.txt'))
  // The link points at the test's own database, a file that exists, so the refusal comes from its
  // being a link and not from a missing target.
  symlinkSync(join(project.folder, 'test.sqlite'), onDisk('real/a.txt'))
  await expect(project.files.read('real/a.txt')).rejects.toMatchObject(refusal(422))
})

test('files and folders keep out of each other', async () => {
  await put('a/b.txt')
  // A folder can be a row of its own, with the type inode/directory and no bytes.
  const folderAt = (path: string) => project.files.upsert(path, 'inode/directory', Buffer.alloc(0))
  // Nothing is stored at 'a' itself yet; the file below it is enough to make it a folder.
  await expect(put('a')).rejects.toMatchObject(refusal(409, '目标路径下已有文件'))
  await expect(put('a/b.txt/c')).rejects.toMatchObject(refusal(409, '父路径不是目录'))
  await expect(folderAt('a/b.txt')).rejects.toMatchObject(refusal(409, '不能互相覆盖'))
  // Allowed although a/b.txt exists, since a folder row agrees with the files below it. From then
  // on 'a' is refused to a file because of that row.
  await folderAt('a')
  await expect(put('a')).rejects.toMatchObject(refusal(409, '不能互相覆盖'))
})

test('the providers’ keys are reached by their settings only', async () => {
  const path = 'settings/providers.json'
  await expect(put(path)).rejects.toMatchObject(refusal(403))
  let late = () => Promise.resolve([] as string[])
  await project.files.withProviderStoreAccess(async () => {
    await put(path)
    expect(await paths()).toEqual([path])
    // Made inside the access but called after it has ended, when the path is no longer listed. The
    // access belongs to the running work, not to functions that it leaves behind.
    late = async () => paths()
  })
  expect(await late()).toEqual([])
  // Removing the folder would take the keys along, so the parent is refused too.
  await expect(project.files.removeTree('settings')).rejects.toMatchObject(refusal(403))
})

test('a change that fails leaves no trace, and frees nothing', async () => {
  await put('a.txt', 'old')
  // Replaces a content before the failing change, so that both an earlier replacement and an
  // undone one are behind the read of 'older' below.
  await put('a.txt', 'older')
  const failing = project.files.withDeferredBytes(async () => {
    await put('a.txt', 'new')
    await put('b.txt')
    throw new Error('no')
  })
  await expect(failing).rejects.toThrow('no')
  expect(await text('a.txt')).toBe('older')
  expect(await paths()).toEqual(['a.txt'])
  // The undone write must not leave the path taken or its content half known.
  await put('b.txt', 'again')
  expect(await text('b.txt')).toBe('again')
})

test('a stream that breaks off, or is too long, leaves nothing', async () => {
  const write = (stream: Readable, maxBytes?: number) =>
    project.files.writeStream({ path: 'v.mp4', mime: 'video/mp4', stream, maxBytes })
  // Five bytes against a limit of four.
  await expect(write(Readable.from([Buffer.alloc(5)]), 4)).rejects.toMatchObject(refusal(413))
  const broken = Readable.from(
    (async function* () {
      yield Buffer.alloc(5)
      throw new Error('gone')
    })(),
  )
  await expect(write(broken)).rejects.toThrow('gone')
  // This stream is destroyed before the store reads from it, so its error must neither go
  // unhandled nor get lost.
  await expect(write(new Readable().destroy(new Error('gone early')))).rejects.toThrow('gone early')
  expect([await paths(), blobs()]).toEqual([[], 0])
  // Exactly as long as the limit, which is therefore inclusive.
  expect(await write(Readable.from([Buffer.from('abc')]), 3)).toMatchObject({
    size: 3,
    sha256: 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
  })
})

test('imports come all or not at all', async () => {
  const source = join(project.folder, 'out.bin')
  writeFileSync(source, 'result')
  // A revision of null demands a free path; one left out stands for whatever revision the file has
  // when the import begins.
  const item = (path: string, revision?: string | null) => ({ path, mime: 'video/mp4', source, revision })
  await put('b.mp4', 'mine')
  // Only b.mp4 is taken, yet a.mp4 must not be stored either.
  await expect(project.files.importFiles([item('a.mp4', null), item('b.mp4', null)])).rejects.toMatchObject(
    refusal(409, '本次结果未覆盖现有文件'),
  )
  // The hook overwrites b.mp4 after the import has noted its revision. The import is refused, and
  // since the text is 'mine' again afterwards, the hook's own write was undone with it.
  const overtaken = project.files.importFiles([item('a.mp4'), item('b.mp4')], {
    beforeCommit: path => path === 'b.mp4' && put('b.mp4', 'newer'),
  })
  await expect(overtaken).rejects.toMatchObject(refusal(409))
  expect([await paths(), await text('b.mp4')]).toEqual([['b.mp4'], 'mine'])
  await project.files.importFiles([item('a.mp4'), item('b.mp4')])
  expect([await text('a.mp4'), await text('b.mp4')]).toEqual(['result', 'result'])
})

test('who waits for new files hears of each when it can be read, and of no other change', async () => {
  const heard: string[][] = []
  // Listing the paths inside the hook shows that the new file is already visible when the hook is
  // called. The overwrite of a.txt adds no entry.
  project.files.hooks.arrived = async () => heard.push(await paths())
  await put('a.txt', 'one')
  await put('a.txt', 'two')
  await put('b.txt')
  expect(heard).toEqual([['a.txt'], ['a.txt', 'b.txt']])
})

test('a removal keeps a copy first, and takes it back when it fails', async () => {
  await put('a/b.txt')
  const undo = vi.fn()
  const beforeRemove = vi.fn(async () => {
    // The copy has to be made before the removal opens its transaction.
    expect(project.database.isTransaction()).toBe(false)
    return undo
  })
  Object.assign(project.files.hooks, { beforeRemove })
  const removal = { operation: 'remove', ...(await seen('a')) } as const
  // Refused for not being recursive before any copy is made.
  await expect(project.files.mutate({ ...removal, recursive: false })).rejects.toMatchObject(refusal(409))
  expect(beforeRemove).not.toHaveBeenCalled()
  // Fails the removal after the copy exists, which is what calls undo.
  project.files.hooks.userMutationGuard = () => {
    throw new Error('no')
  }
  await expect(project.files.mutate(removal)).rejects.toThrow('no')
  expect([await paths(), undo.mock.calls.length]).toEqual([['a/b.txt'], 1])
  project.files.hooks.userMutationGuard = undefined
  // Comes after the removal's entries were noted, so these no longer match the folder and a file
  // that the user has not seen is kept.
  await put('a/new.txt')
  await expect(project.files.mutate(removal)).rejects.toMatchObject(refusal(409, '目录内文件已更新'))
  await project.files.mutate({ ...removal, ...(await seen('a')) })
  expect([await paths(), existsSync(onDisk('a')), undo.mock.calls.length]).toEqual([[], false, 1])
})

test('a project goes with its folder', async () => {
  const create = () =>
    project.database.run("INSERT OR REPLACE INTO projects VALUES ('local', 'p1', '一', '', NULL)")
  const root = join(project.folder, 'projects', USER, 'p1')
  await expect(project.files.upsert('a', 'text/plain', Buffer.from('x'), 'p1')).rejects.toMatchObject(
    refusal(404),
  )
  await create()
  // These three are not counted as the user's files, so the count is 1, but they go with the
  // project: four rows of one byte each.
  const own = ['agent/archived.json', 'assets/stage/journal/x.json', 'assets/stage/asset-index.json']
  for (const path of ['a', ...own]) await project.files.upsert(path, 'text/plain', Buffer.from('x'), 'p1')
  expect(await project.files.fileCounts()).toEqual(new Map([['p1', 1]]))
  expect(await project.files.removeProject('p1')).toEqual({ rows: 4, bytes: 4 })
  expect(existsSync(root)).toBe(false)
  await expect(project.files.removeProject('default')).rejects.toMatchObject(refusal(422))
})
