/*
 * Runs the director's stores for commands, jobs, sessions, external assets and shares against a
 * test project's database and files. Each test walks one record through its life in order, so
 * later expectations rest on the revisions, claims and clock changes made by earlier lines. Time
 * is moved by setting the date, not by waiting.
 */
import { createHash } from 'node:crypto'
import { afterEach, expect, test, vi } from 'vitest'
import { newDirectorCommand } from '#director-document/contract/commands'
import { refusal, useProject, USER } from '#workspace-core/testing/project'
import { createDirectorCommandStore } from './command-store.ts'
import { readExternalAssets, registerExternalAsset } from './external-assets.ts'
import { createDirectorJobStore } from './job-store.ts'
import { createDirectorSessionHub } from './session-hub.ts'
import { createDirectorSessionStore } from './session-store.ts'
import { createDirectorShareStore } from './share-store.ts'

const project = useProject()
const projectId = 'default'
const MODEL = 'assets/n/model.json'
const register = (path: string) =>
  registerExternalAsset(project.files, projectId, { nodeId: 'n', path, kind: 'model', name: 'm' })
/**
 * Without fake timers this replaces only the date, and real timers keep running. Steps add up,
 * because the next call starts from the date already set.
 */
const after = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000)
afterEach(() => void vi.useRealTimers())

test('a command gets one receipt, for the revision that is stored', async () => {
  const { recordCommitted } = createDirectorCommandStore(project.database, project.files)
  const fields = {
    sessionId: 's',
    nodeId: 'n',
    projectId: 'default',
    actor: 'user',
    kind: 'scene.commit',
    baseRevision: 'new',
    payload: {},
  } as const
  const command = newDirectorCommand(fields)
  expect((await recordCommitted(projectId, command, 'new')).result.status).toBe('accepted')
  // The stored revision is no longer 'new' from here on.
  await project.put(MODEL)
  // A new command under the old key gets the first one's receipt, even though its base revision is
  // now out of date. The key has to be looked up before the revisions are compared.
  const again = newDirectorCommand({ ...fields, idempotencyKey: command.idempotencyKey })
  expect((await recordCommitted(projectId, again, 'new')).result).toMatchObject({
    status: 'replayed',
    commandId: command.id,
  })
  // The same fields under a fresh key meet the revision check and fail.
  await expect(recordCommitted(projectId, newDirectorCommand(fields), 'new')).rejects.toMatchObject({
    status: 409,
    code: 'DIRECTOR_REVISION_CONFLICT',
  })
})

test('a job moves by its table, is tried again on its own revision only, and outlives a silent worker', async () => {
  const jobs = createDirectorJobStore(project.database)
  const request = {
    sessionId: 's',
    nodeId: 'n',
    type: 'video-export',
    sourceRevision: 'r',
    idempotencyKey: 'key-of-job',
  } as const
  const { id } = (await jobs.enqueue(projectId, request)).job!
  // The key makes enqueueing repeatable: the second call returns the first job instead of adding
  // another.
  expect(await jobs.enqueue(projectId, request)).toMatchObject({ replayed: true, job: { id } })
  expect(await jobs.list('other', 'n')).toEqual([])
  // A job just enqueued can't succeed without having run.
  await expect(jobs.update(projectId, id, { state: 'succeeded' })).rejects.toMatchObject(
    refusal(409, '迁移无效'),
  )
  // Progress beyond the scale is cut, 150 to 100. The error code is set here so that its removal
  // by the requeue can be seen.
  expect(await jobs.update(projectId, id, { state: 'unknown', progress: 150, errorCode: 'x' })).toMatchObject(
    {
      progress: 100,
    },
  )
  await expect(jobs.requeue(projectId, id, 'other')).rejects.toMatchObject(refusal(409, '版本已变化'))
  expect(await jobs.requeue(projectId, id, 'r')).not.toHaveProperty('errorCode')

  // The waiting job is a video export, so a worker that takes only 'inspect' gets nothing.
  expect(await jobs.claimNext('w', ['inspect'])).toBeUndefined()
  expect(await jobs.claimNext('first')).toMatchObject({ id, state: 'running' })
  // After 29 seconds of silence the job still belongs to the first worker; 2 more make 31, and the
  // second may take it.
  after(29)
  expect(await jobs.claimNext('second')).toBeUndefined()
  after(2)
  await jobs.claimNext('second')
  // Having lost the job, the first worker learns so from its own heartbeat.
  expect([await jobs.heartbeat('first', id), await jobs.heartbeat('second', id)]).toEqual([false, true])
})

test('a session counts its heartbeats, expires in silence, and comes back as it was', async () => {
  const hub = createDirectorSessionHub()
  const sessions = createDirectorSessionStore(project.database, hub)
  const open = () =>
    sessions.open(projectId, { nodeId: 'n', rendererSessionId: 'p', sourceRevision: 'new', state: {} })
  const { id } = (await open())!
  const heard: string[] = []
  // This listener throws when called, and the next one must still hear every event.
  hub.subscribe(id, () => expect.unreachable())
  hub.subscribe(id, ({ type }) => heard.push(type))
  const beat = (revision: number) =>
    sessions.heartbeat(projectId, id, { revision, sourceRevision: 'r', state: { a: 1 } })
  await beat(0)
  // The first beat raised the revision to 1, so repeating 0 is a conflict.
  await expect(beat(0)).rejects.toMatchObject(refusal(409, '版本冲突'))
  // As text, '9999' sorts after any ISO time of the present, so the session counts as stale.
  await sessions.expireStale('9999')
  await expect(beat(1)).rejects.toMatchObject(refusal(409, '已关闭'))
  // Opening again finds the same session, with the one accepted heartbeat still counted.
  expect(await open()).toMatchObject({ id, revision: 1, status: 'open', state: {} })
  // The two refused heartbeats were not announced.
  expect(heard).toEqual(['heartbeat', 'expired', 'snapshot'])
})

test('files registered at the same time all arrive, and none outside the project', async () => {
  const paths = ['a.glb', 'b.glb', 'c.glb']
  for (const path of paths) await project.put(path)
  // 'a.glb' is registered twice at once. Three entries in the end mean that no write overwrote
  // another and the repeat added none.
  const [first] = await Promise.all([...paths, 'a.glb'].map(register))
  // A file put without content holds its own path as text, which is why this hash fits.
  expect(first!.sha256).toBe(createHash('sha256').update('a.glb').digest('hex'))
  expect(
    (await readExternalAssets(project.files, projectId, 'n')).index.assets.map(({ path }) => path).sort(),
  ).toEqual(paths)
  await expect(register('../../test.sqlite')).rejects.toThrow()
})

test('a share shows no path, and holds only for its readers, its time and its revisions', async () => {
  const shares = createDirectorShareStore(project.database, project.files)
  await project.put('car.glb')
  await project.put(
    MODEL,
    JSON.stringify({ scene: { objectList: [{ objType: 'external', assetPath: 'car.glb' }] } }),
  )
  // The document names car.glb before anything has registered it, so the link can be made but
  // doesn't open.
  const unregistered = await shares.create(projectId, 'n')
  expect(await shares.resolve(unregistered.token, USER)).toBeUndefined()

  const { id } = await register('car.glb')
  // These come after the registration, since that changed the index they are pinned to. The 0
  // becomes one hour.
  const [{ token }, brief, revoked] = (await Promise.all(
    [168, 0, 168].map(hours => shares.create(projectId, 'n', hours)),
  )) as [typeof unregistered, typeof unregistered, typeof unregistered]
  expect((await shares.resolve(token, USER))?.model).toEqual({
    scene: { objectList: [{ objType: 'external', assetId: id }] },
  })
  // Still private, and nobody is named as the reader.
  expect(await shares.resolve(token)).toBeUndefined()
  await shares.setVisibility(projectId, token, 'public')
  // The content is the text 'car.glb', 7 bytes.
  expect((await shares.resolveAsset(token, id))?.file.size).toBe(7)
  await shares.revoke(projectId, revoked.token)
  // One second past the hour ends the brief link, while those of 168 hours have time left; the
  // revoked one fails for its revocation alone.
  after(3601)
  expect([await shares.resolve(brief.token, USER), await shares.resolve(revoked.token, USER)]).toEqual([
    undefined,
    undefined,
  ])

  // New bytes change the file's revision but not the index, so the model is withheld while the
  // document still opens.
  await project.put('car.glb', 'another')
  expect(await shares.resolveAsset(token, id)).toBeUndefined()
  expect(await shares.resolve(token)).toBeDefined()
  await project.put(MODEL, '{}')
  expect(await shares.resolve(token)).toBeUndefined()
})
