import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { fileDigest } from '#runtime-core/file-digest'
import { digest } from '#tools/local-cloud/frame/state'

type ReleaseFile = { url: string; sha512: string; size: number }
type Release = { id: string; version: string; build: number; files: ReleaseFile[] }

/** How the feed misbehaves: `word` names it, and some take a number. */
export type FeedTrouble = { word: string; count: number }

export type Releases = ReturnType<typeof createReleases>

/** The versions of the desktop app that the service offers. Their files lie in the folder `updates` of its data. */
export function createReleases(directory: string) {
  const folder = join(directory, 'updates')
  const listeners = new Set<(id: string) => void>()
  let current: Release | null = null
  let trouble: FeedTrouble = { word: '', count: 0 }

  return {
    folder,
    current: () => current,
    trouble: () => trouble,
    /** Such as "stall", "cut", "corrupt", "nameless" or "moved 6"; nothing for none. */
    setTrouble(text: string) {
      const [word = '', count] = text.split(' ')
      trouble = { word, count: Number(count) }
    },
    /** Offers the folder's files of a version, given as "1.2.0" or "1.2.0 12" with its build; samples where there are none. */
    async publish(text: string, given: Record<string, Uint8Array> = {}) {
      const [version = '', build = '0'] = text.split(' ')
      mkdirSync(folder, { recursive: true })
      for (const [name, bytes] of Object.entries(given)) writeFileSync(join(folder, name), bytes)
      for (const [name, bytes] of Object.entries(sampleFiles(version)))
        if (!existsSync(join(folder, name))) writeFileSync(join(folder, name), bytes())
      const names = (await readdir(folder)).filter(name => name.includes(`-${version}-`))
      const files = await Promise.all(names.map(name => describe(folder, name)))
      const id = digest(JSON.stringify([text, files]))
      current = { id, version, build: Number(build), files }
      for (const tell of listeners) tell(id)
    },
    /** Tells of every release from now on. Answers how to stop. */
    follow(listener: (id: string) => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

async function describe(folder: string, name: string): Promise<ReleaseFile> {
  const file = join(folder, name)
  return { url: name, sha512: await fileDigest(file, 'sha512', 'base64'), size: (await stat(file)).size }
}

/** Small stand-ins: an app that only waits, and an installer that is none. */
const sampleFiles = (version: string): Record<string, () => Uint8Array> => ({
  [`Quorvex-${version}-${process.arch}.zip`]: () => {
    const program = strToU8(`#!/bin/sh\n# ${version}\nsleep 600\n`)
    return zipSync({ 'Quorvex.app/Contents/MacOS/Quorvex': [program, { os: 3, attrs: 0o100755 << 16 }] })
  },
  [`Quorvex-${version}-Windows-x64.exe`]: () => strToU8(`Quorvex ${version}`),
})
