import { lstat, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { statusOf } from '#workspace-core/media-root'

export type CacheRules = {
  /** Names of finished files; a temporary one continues with `.tmp-`. Everything else is left alone. */
  names: RegExp
  maxBytes: number
  /** Milliseconds since the last use. */
  maxAge: number
  temporaryAge: number
  /** Whether a finished file's work is running. */
  active?(path: string): boolean
  signal?: AbortSignal
}

/** What has just been made or used may be on its way to a reader. */
const MIN_AGE = 120_000

/** Removes what is old, and then the least recently used until the rest fits. */
export async function sweepCache(
  folder: string,
  { names, maxBytes, maxAge, temporaryAge, active, signal }: CacheRules,
) {
  if (!(await statusOf(folder))?.isDirectory()) return
  const files = []
  for (const name of await readdir(folder)) {
    const [finished = '', temporary] = name.split('.tmp-')
    if (!names.test(finished)) continue
    const path = join(folder, name)
    const status = await statusOf(path)
    if (!status?.isFile()) continue
    const { size, mtimeMs } = status
    files.push({ path, target: join(folder, finished), temporary: temporary !== undefined, size, mtimeMs })
  }
  files.sort((one, other) => one.mtimeMs - other.mtimeMs)
  let total = files.reduce((sum, file) => sum + (file.temporary ? 0 : file.size), 0)

  for (const { path, target, temporary, size, mtimeMs } of files) {
    signal?.throwIfAborted()
    const age = Date.now() - mtimeMs
    const due = temporary ? age > temporaryAge : !size || age > maxAge || total > maxBytes
    if (!due || age < MIN_AGE || active?.(target)) continue
    if ((await lstat(path)).mtimeMs !== mtimeMs) continue // used since the list was made
    await rm(path, { force: true })
    if (!temporary) total -= size
  }
}

/**
 * Sweeps now, every quarter of an hour and, at most once a minute, when `soon` says that there is more to keep.
 * Failures wait for the next time.
 */
export function sweepRegularly(sweep: () => Promise<void>, label: string) {
  let began = 0
  let running: Promise<void> | undefined
  const run = () => {
    began = Date.now()
    running ??= sweep()
      .catch(error => console.warn(`${label} 缓存回收待重试`, error?.code ?? 'unknown'))
      .finally(() => (running = undefined))
    return running
  }
  const timer = setInterval(run, 15 * 60_000).unref()
  void run()
  return {
    now: run,
    soon() {
      if (Date.now() - began >= 60_000) void run()
    },
    async stop() {
      clearInterval(timer)
      await running
    },
  }
}
