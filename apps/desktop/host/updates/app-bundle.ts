import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { dirname, join } from 'node:path'

const PROGRAMS = '.app/Contents/MacOS/'

/**
 * The folder of a macOS app, when the app itself can put a new version in its place. One that runs from its disk image
 * can't, nor one that the system has moved aside because its user hasn't installed it yet.
 */
export async function writableAppBundle(executable: string) {
  const end = executable.lastIndexOf(PROGRAMS)
  const bundle = executable.slice(0, end + '.app'.length)
  if (end < 0 || /^\/Volumes\/|\/AppTranslocation\//.test(bundle)) return null
  try {
    for (const folder of [bundle, join(bundle, 'Contents'), dirname(bundle)])
      await access(folder, constants.W_OK)
    return bundle
  } catch {
    return null
  }
}
