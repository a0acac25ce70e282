import { mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/**
 * The browser's profile in the user-data folder, free to be used: a browser that lost its app is still writing it
 * for a moment, and one that was killed has left its lock. Only the holder of the instance lock may ask.
 */
export async function claimProfile(userData: string): Promise<string> {
  const profile = join(userData, 'Partitions')
  mkdirSync(profile, { recursive: true, mode: 0o700 })
  for (let waited = 0; ; waited += 50) {
    const owner = lockOwner(profile)
    if (!owner) break
    if (waited >= 5000) process.kill(owner, 'SIGKILL')
    await sleep(50)
  }
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profile, name), { force: true })
  }
  hideDownloadBubble(profile)
  return profile
}

/** The browser would announce every download under its address. Only its own settings file can tell it not to. */
function hideDownloadBubble(profile: string) {
  const file = join(profile, 'Default', 'Preferences')
  let settings: Record<string, object> = {}
  try {
    settings = JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    // the first start, or a file that the browser would discard as well
  }
  mkdirSync(dirname(file), { recursive: true })
  const bubble = { ...settings.download_bubble, partial_view_enabled: false }
  writeFileSync(file, JSON.stringify({ ...settings, download_bubble: bubble }))
}

/** The process that the profile's lock names, if it is still a browser of this profile. */
function lockOwner(profile: string): number | null {
  try {
    const pid = Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1))
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile) ? pid : null
  } catch {
    return null // no lock, or its process is gone
  }
}
