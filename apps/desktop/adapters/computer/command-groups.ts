import { AsyncLocalStorage } from 'node:async_hooks'
import { type ChildProcess, execFile } from 'node:child_process'
import { subscribe } from 'node:diagnostics_channel'
import { readFile, rm } from 'node:fs/promises'
import { promisify } from 'node:util'
import { createQueue } from '#contracts/in-turn'
import { pause } from '#contracts/pause'
import { writeFileAtomic } from '#runtime-core/atomic-file'

export type CommandGroups = ReturnType<typeof createCommandGroups>

/** A process as it can't be taken for another one that gets its id later. */
type Member = { pid: number; group: number; started: number }

const CHECK_MS = 5000
/** A server may want to put its files in order. */
const GRACE_MS = 1000

/** The tools for commands come from a library, which keeps the processes that it starts to itself. */
const starter = new AsyncLocalStorage<(child: ChildProcess) => void>()
subscribe('child_process', message => starter.getStore()?.((message as { process: ChildProcess }).process))

/**
 * The process groups of an agent's commands: what a command has left in the background is still in its group. `record`
 * names a file from which the next start learns of them after a crash. Windows has no such groups.
 */
export function createCommandGroups(record: string) {
  const groups = new Set<number>()
  const inTurn = createQueue()
  let checks: NodeJS.Timeout | undefined

  function add(group: number) {
    groups.add(group)
    checks ??= setInterval(forgetEnded, CHECK_MS).unref()
    void inTurn(write)
  }

  /** Soon after its end: as long as a group has members, nobody else gets its id. */
  function forgetEnded() {
    for (const group of groups) if (!isAlive(group)) groups.delete(group)
    if (groups.size) return
    clearInterval(checks)
    checks = undefined
  }

  async function write() {
    forgetEnded()
    try {
      const members = groups.size ? (await processes()).filter(({ group }) => groups.has(group)) : []
      if (members.length) await writeFileAtomic(record, JSON.stringify(members))
      else await rm(record, { force: true })
    } catch (error) {
      console.warn('[computer] What commands leave behind after a crash would go on:', error)
    }
  }

  async function end(ending: readonly number[]) {
    for (const group of ending) signal(group, 'SIGTERM')
    for (let waited = 0; waited < GRACE_MS && ending.some(isAlive); waited += 50) await pause(50)
    for (const group of ending) signal(group, 'SIGKILL')
  }

  /** A group is still the same one if a process in it is. */
  async function endLeftovers() {
    const text = await readFile(record, 'utf8').catch(() => '')
    if (!text) return
    const known = JSON.parse(text) as Member[]
    const left = (await processes()).filter(member => known.some(each => isSame(each, member)))
    await end([...new Set(left.map(({ group }) => group))])
    await rm(record, { force: true })
  }
  if (process.platform !== 'win32')
    void inTurn(endLeftovers).catch(error => console.warn('[computer] Commands of the last run:', error))

  return {
    /** Runs a tool that starts commands. */
    follow<Result>(work: () => Result): Result {
      if (process.platform === 'win32') return work()
      return starter.run(child => {
        child.once('spawn', () => add(child.pid!))
        child.once('exit', () => void inTurn(write))
      }, work)
    },
    async endAll() {
      forgetEnded()
      await end([...groups])
      await inTurn(write)
    },
  }
}

/** Times of start are told in whole seconds, and shift a little with the clock. */
const isSame = (one: Member, other: Member) =>
  one.pid === other.pid && one.group === other.group && Math.abs(one.started - other.started) <= 2000

const isAlive = (group: number) => signal(group, 0)

/** False when nobody is there. */
function signal(group: number, name: NodeJS.Signals | 0) {
  try {
    return process.kill(-group, name)
  } catch {
    return false
  }
}

async function processes(): Promise<Member[]> {
  const env = { ...process.env, LC_ALL: 'C' }
  const list = () => promisify(execFile)('ps', ['-A', '-o', 'pid=,pgid=,lstart='], { env })
  const { stdout } = await starter.exit(list) // no command of an agent's
  return stdout.split('\n').flatMap(line => {
    const [, pid, group, started = ''] = /^\s*(\d+)\s+(\d+)\s+(.+)/.exec(line) ?? []
    return pid ? [{ pid: Number(pid), group: Number(group), started: Date.parse(started) }] : []
  })
}
