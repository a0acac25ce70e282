/*
 * Fills an in-memory database until an update fails, and checks what TaskTable then tells of the
 * task. The same change is tried without and with orRemember, then another is written once there
 * is room again. The order matters: the last change has to replace the state held in memory.
 */
import { expect, onTestFinished, test } from 'vitest'
import { SqliteDatabase } from '#runtime-core/sqlite-database'
import type { GenerationTaskRecord } from './task-record.ts'
import { TaskTable } from './task-table.ts'

test('a full disk hides neither the task nor what is in its way', async () => {
  const database = new SqliteDatabase(':memory:')
  onTestFinished(() => database.close())
  const columns = 'request_id PRIMARY KEY, project_id, directory, kind, account, status, result, created_at'
  await database.exec(`CREATE TABLE desktop_tasks (${columns})`)
  const tasks = new TaskTable(database)
  const row = {
    request_id: 'one',
    project_id: 'default',
    directory: 'a',
    kind: 'image',
    account: 'ann',
  } as const
  const task: GenerationTaskRecord = {
    ...row,
    status: 'running',
    result: { status: 'running' },
    created_at: '',
  }
  await tasks.insert(task)

  await database.exec('PRAGMA max_page_count = 1') // as many as there are
  // At three bytes a character in UTF-8 this makes 15,000 bytes, too many for the pages already
  // there.
  const error = '满'.repeat(5000)
  const explain = () => ({ status: 'saving', error }) as const
  await expect(tasks.change(task, explain)).rejects.toThrow('full')
  await tasks.change(task, explain, { orRemember: true })
  expect(await tasks.get(task)).toMatchObject({ status: 'saving', result: { error } })

  await database.exec('PRAGMA max_page_count = 1000')
  await tasks.change(task, () => ({ status: 'succeeded' }))
  expect(await tasks.get(task)).toMatchObject({ status: 'succeeded', result: { status: 'succeeded' } })
  // A decision gives a whole result, not a patch, so the earlier error goes with the old one.
  expect((await tasks.get(task)).result).not.toHaveProperty('error')
})
