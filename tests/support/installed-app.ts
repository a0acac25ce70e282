/*
 * Runs the app's updater on a temporary folder and a local cloud, without a window and without
 * real waits. Options are layered: those of `start` win over those of `installApp`, which win over
 * the defaults here. Every updater that `start` makes shares the folders, the feed, the clock and
 * the lists `steps` and `opened`, so a second `start` acts like a later launch on the same user
 * data. The first one is made at once, as `updates`. Disposal stops the cloud before its folder is
 * removed.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { UpdateStatus } from '#contracts/desktop/bridge'
import { createPackageUpdater } from './package-updater.ts'
import { startCloud } from '#tools/local-cloud/cloud'
import type { Clock } from '#host/updates/clock'
import { createUpdates, type UpdateOptions } from '#host/updates/updates'

/** An installed app without a window, for tests, with a feed of its own and a clock that only they turn. */
export async function installApp(platform: 'darwin' | 'win32', changes: Partial<UpdateOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'quorvex-updates-'))
  const cloud = await startCloud({ directory: join(folder, 'cloud'), port: 0 })
  const programs = join(folder, 'Apps', 'Quorvex.app/Contents/MacOS')
  mkdirSync(programs, { recursive: true })
  const userData = join(folder, 'user')
  const steps: string[] = []
  const opened: string[] = []
  const waits = new Set<{ ms: number; run: () => void }>()
  // Nothing is timed: a wait stays in the set until `runOut` takes it or the returned function
  // cancels it.
  const clock: Clock = (ms, run) => {
    const wait = { ms, run }
    waits.add(wait)
    return () => waits.delete(wait)
  }
  const start = (more: Partial<UpdateOptions> = {}) =>
    createUpdates({
      platform,
      arch: process.arch,
      packaged: true,
      disabled: false,
      running: { version: '1.0.0', build: 3 },
      feed: `${cloud.origin}/desktop-downloads/updates/`,
      packedFeed: false,
      executable: join(programs, 'Quorvex'),
      userData,
      fetch,
      clock,
      loadPackageUpdater: async () => createPackageUpdater({ version: '1.0.0', folder }),
      onChange: status => void steps.push(describe(status)),
      openExternal: async address => void opened.push(address),
      quit: async () => {},
      end() {},
      ...changes,
      ...more,
    })

  return {
    folder,
    cloud,
    waits,
    /** Where the next version waits. */
    waiting: join(userData, 'desktop-update'),
    steps,
    opened,
    start,
    updates: start(),
    /** Lets the time of one kind of wait run out. */
    runOut(ms: number) {
      // The matching waits are copied first, so one of the same length that a callback adds is
      // left for the next call.
      for (const wait of [...waits].filter(each => each.ms === ms)) {
        waits.delete(wait)
        wait.run()
      }
    },
    async [Symbol.asyncDispose]() {
      await cloud.stop()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

/**
 * Only null parts are dropped, so a percent of 0 still shows in the step.
 */
const describe = ({ state, version, percent }: UpdateStatus) =>
  [state, version, percent].filter(part => part !== null).join(' ')
