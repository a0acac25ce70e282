/**
 * Changes the project's files at random until it is killed, and says on its output what it does: each change before it
 * begins, then "done" or "refused". Run with the database's path.
 */
import { SqliteDatabase } from '#runtime-core/sqlite-database'
import { createWorkspaceFiles } from '#workspace-core/workspace-files'

export type RandomChange = {
  kind: 'write' | 'rename' | 'copy' | 'remove'
  path: string
  text?: string
  target?: string
}

if (import.meta.main) await changeAtRandom(process.argv[2]!)

async function changeAtRandom(databasePath: string) {
  const files = createWorkspaceFiles(new SqliteDatabase(databasePath))
  const sweeping = files.sweep()
  sweeping.catch(error => say(String(error.stack)))
  for (;;) {
    const change = await pickChange(files)
    await say(change)
    const outcome = await makeChange(files, change).then(
      () => 'done',
      error => (error.status ? 'refused' : String(error.stack)),
    )
    await say(outcome)
  }
}

/** Goes on once the line is out: what still waited here for a slow reader would be lost with us. */
function say(line: unknown) {
  return new Promise(written => process.stdout.write(`${JSON.stringify(line)}\n`, written))
}

type Files = ReturnType<typeof createWorkspaceFiles>

async function pickChange(files: Files): Promise<RandomChange> {
  const known = (await files.list()).map(entry => entry.path)
  const anyPath = () => `d${pick([0, 1, 2])}/${pick(['', 'e/'])}f${pick([0, 1, 2, 3])}.txt`
  const path = pick([...known, ...known.map(file => file.slice(0, file.lastIndexOf('/'))), anyPath()])
  const kind = pick(['write', 'write', 'rename', 'copy', 'remove'] as const)
  if (kind === 'write') return { kind, path: anyPath(), text: crypto.randomUUID().repeat(pick([1, 5000])) }
  return kind === 'remove' ? { kind, path } : { kind, path, target: pick([anyPath(), `d${pick([3, 4])}`]) }
}

async function makeChange(files: Files, { kind, path, text, target }: RandomChange) {
  if (kind === 'write') return files.upsert(path, 'text/plain', Buffer.from(text!))
  const rows = (await files.list()).filter(row => `${row.path}/`.startsWith(`${path}/`))
  const sourceEntries = rows.map(row => ({ path: row.path, revision: row.revision }))
  const revision = rows.find(row => row.path === path)?.revision ?? null
  return files.mutate({ operation: kind, path, target, revision, sourceEntries })
}

function pick<T>(values: readonly T[]): T {
  return values[Math.floor(Math.random() * values.length)]!
}
