import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { dirname, join } from 'node:path'

const PROGRAMS = '.app/Contents/MacOS/'

/** It runs from its disk image, or the system has moved it aside because its user hasn't installed it yet. */
export const isUninstalledMacApp = (path: string) => /^\/Volumes\/|\/AppTranslocation\//.test(path)

/** The folder of a macOS app, when the app itself can put a new version in its place. */
export async function writableAppBundle(executable: string) {
  const end = executable.lastIndexOf(PROGRAMS)
  const bundle = executable.slice(0, end + '.app'.length)
  if (end < 0 || isUninstalledMacApp(bundle)) return null
  try {
    for (const folder of [bundle, join(bundle, 'Contents'), dirname(bundle)])
      await access(folder, constants.W_OK)
    return bundle
  } catch {
    return null
  }
}
