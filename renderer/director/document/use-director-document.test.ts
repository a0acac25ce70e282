/*
 * Drives the director document store from end to end against an in-memory disk, with the command
 * endpoint and the toast replaced by mocks. The fake file client gives each path a revision and
 * refuses a write that names a stale one, so conflicts, lost answers and damaged files can be
 * staged by editing the map. A test opens a store, which loads it, commits through it, and then
 * compares the store, the node data and the disk. Stores opened within one test share that disk
 * and the node id, and so act as two pages on the same stage.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { failure } from '#contracts/errors'
import { addLight } from '#director-document/edits/lights'
import { emptyDirectorDocument } from '#director-document/schema/document'
import type { WorkspaceFileClient } from '#renderer/files'
import { postDirectorCommand } from './director-client.ts'
import type { DirectorNodeData, Mutator } from './document-types.ts'
import { useDirectorDocument } from './use-director-document.ts'

// A failed load reports through this toast, which has to be silent here; the rest of the library
// stays real.
vi.mock('element-plus', async original => ({ ...(await original<object>()), ElMessage: { error() {} } }))
vi.mock('./director-client.ts', () => ({ directorProjectId: () => 'default', postDirectorCommand: vi.fn() }))

const MODEL = 'assets/n/model.json'
const disk = new Map<string, { text: string; revision: string }>()
const named = (part: string) => [...disk.keys()].filter(path => path.includes(part))
const put = (path: string, text: string) =>
  disk.set(path, { text, revision: crypto.randomUUID() }).get(path)!.revision
/**
 * A missing path rejects with 404, which the store takes for a new stage as long as the node names
 * no file.
 */
const read = async (path: string) => disk.get(path) ?? Promise.reject(failure('', 404))
const writeText = vi.fn(async (path: string, text: string, revision: string | null) => {
  // `null` stands for "no file yet", so creating over an existing file is refused just like
  // writing with an old revision.
  if (revision !== (disk.get(path)?.revision ?? null)) throw failure('', 409)
  return put(path, text)
})
const files = {
  ...{ writeText, stat: read, readTextSnapshot: read },
  readText: async (path: string) => (await read(path)).text,
  readJson: async (path: string) => JSON.parse((await read(path)).text),
  list: async () => ({ entries: named('').map(path => ({ path, type: 'file' })) }),
  discard: async (path: string) => disk.delete(path),
} as unknown as WorkspaceFileClient

async function open(fields: DirectorNodeData = {}) {
  const data = reactive(fields)
  // `reactive` writes through to the object passed in, so loading also alters the caller's
  // `fields`.
  const store = useDirectorDocument({
    nodeId: 'n',
    data,
    files: () => files,
    isDisposed: () => false,
    resolveViews: async () => [],
  })
  // Until this has settled, each commit is refused, because the store starts out as loading.
  await store.loadModel()
  // The store itself is extended, since spreading it would read its `revision` getter once and
  // freeze the value.
  return Object.assign(store, { data })
}
const light: Mutator = document => ({ ...document, scene: addLight(document.scene, 'point') })

// One test leaves the endpoint rejecting by default, so the accepting answer is set again each
// time.
beforeEach(() => {
  disk.clear()
  vi.mocked(postDirectorCommand).mockResolvedValue({ commandId: '', status: 'accepted', baseRevision: '' })
})

test('only what changes is written, and undo brings the whole stage back', async () => {
  const store = await open()
  await store.commit(light)
  const { revision, scene } = { revision: store.revision, scene: store.scene.value }
  // A new selection alone is not a change: it reaches the node data, but adds no history step and
  // no journal entry.
  expect((await store.commit(document => document, { selectedPlanId: 'p' })).changed).toBe(false)
  // The panorama address is stripped before saving, which leaves `sceneSettings` as an empty
  // object.
  await store.updateStage({ aspectRatio: '1:1', sceneSettings: { panoramaUrl: 'blob:' } })
  expect(store.data).toMatchObject({
    modelPath: MODEL,
    selectedPlanId: 'p',
    aspectRatio: '1:1',
    sceneSettings: {},
  })
  await store.flushModel()
  // What remains of a snapshot without its document (selection, anchors, stage) has the shape of
  // commit options.
  const { document, ...step } = store.undoStack.value.at(-1)!
  await store.commit(() => document, { history: 'undo', ...step })
  expect(store.stage.value).toEqual({})
  // The undo restored only stage fields, so revision and scene object are those of the first
  // commit. The three journal entries are the light, the stage edit and the undo.
  expect([store.revision, store.scene.value === scene, named('journal').length]).toEqual([revision, true, 3])

  // These are queued without waiting. One remaining step plus 31 new ones makes 32, which is cut
  // to 30, and the first edit empties the redo stack.
  for (let step = 0; step < 31; step++) void store.updateStage({ lighting: { azimuth: step } })
  await store.saved()
  expect([store.undoStack.value.length, store.redoStack.value.length]).toEqual([30, 0])
})

test('a command that is invalid fails before the file is touched', async () => {
  const store = await open()
  // The command is built ahead of the write, so its failure leaves no trace on the disk.
  await expect(store.commit(light, { command: { kind: 'other' as never } })).rejects.toThrow()
  expect(disk.size).toBe(0)
})

test('a second writer is refused until it has loaded again, without its history', async () => {
  const first = await open()
  await first.commit(light)
  await (await open()).commit(light)
  for (const attempt of [1, 2])
    await expect(first.commit(light), `${attempt}`).rejects.toThrow('已在其他页面修改')
  await first.loadModel()
  // An empty document has two lights; one from each store makes four. The reload found a foreign
  // revision and so dropped the history.
  expect([first.scene.value.sceneConfig.lights.length, first.undoStack.value]).toEqual([4, []])
})

test('a write whose answer is lost counts if the file holds it', async () => {
  const store = await open()
  // `put` runs while the error is being built, so the disk already holds the text when the write
  // rejects.
  writeText.mockImplementationOnce(async (path, text) => Promise.reject(new Error(put(path, text))))
  await store.commit(light)
  // This time nothing was stored, so the commit must fail and the scene stays at three lights.
  writeText.mockRejectedValueOnce(new Error('gone'))
  await expect(store.commit(light)).rejects.toThrow('保存结果未确认')
  expect(store.scene.value.sceneConfig.lights).toHaveLength(3)
})

test('edits go on without receipts, which the next load asks for again', async () => {
  const post = vi.mocked(postDirectorCommand).mockRejectedValue(failure('', 500))
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const store = await open()
  for (const edit of [light, light, light]) await store.commit(edit)
  warn.mockRestore()
  const [, , unanswered] = named('pending')
  // The replay gets a conflict for the first command, an answer for the second and the default 500
  // for the third, so only the third stays pending.
  post
    .mockRejectedValueOnce(failure('', 409, { code: 'DIRECTOR_REVISION_CONFLICT' }))
    .mockResolvedValueOnce({} as never)
  await open()
  // Loading doesn't wait for the replay, hence the polling.
  await expect.poll(() => named('pending')).toEqual([unanswered])
})

test.each(['{"version":2}', '{"vers'])('the file %s stays as it is', async text => {
  put(MODEL, text)
  const store = await open()
  await expect(store.commit(light)).rejects.toThrow('原文件已保留')
  await expect(store.flushModel()).rejects.toThrow('原文件已保留')
  expect(disk.get(MODEL)!.text).toBe(text)
})

test.each([
  [{ modelSnapshot: light(emptyDirectorDocument()) }, ''],
  [{ modelPath: 'assets/source/model.json' }, ''],
  [{ modelPath: 'notes.json' }, '导演台模型文件路径无效'],
])('a copy gets a file of its own: %#', async (fields, error) => {
  put('assets/source/model.json', JSON.stringify(light(emptyDirectorDocument())))
  // The clone keeps `fields` untouched, so the second load starts again from data that still names
  // the source, although the node's own file now exists.
  await open(structuredClone(fields)) // as before a crash that kept the canvas from being saved
  const { data, modelError, scene } = await open(fields)
  expect(modelError.value).toBe(error)
  if (!error)
    expect([data.modelPath, data.modelSnapshot, scene.value.sceneConfig.lights.length]).toEqual([
      MODEL,
      undefined,
      3,
    ])
})
