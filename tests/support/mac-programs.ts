import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'

/**
 * Stand-ins for the programs that a Mac brings along. `open` starts an app's bundle and adds its version to the file
 * `opened`. Answers the PATH that finds them first.
 */
export function macPrograms(folder: string) {
  const programs = join(folder, 'mac-programs')
  const unpack = join(import.meta.dirname, 'unpack.ts')
  const texts = {
    ditto: `exec "${process.execPath}" "${unpack}" "$3" "$4"`,
    xattr: 'exit 0',
    sleep: 'exec /bin/sleep 0.1',
    // comes back once the app runs, or has ended
    open: `cat "$1/version" >>"${folder}/opened"
program="$1/Contents/MacOS/Quorvex"
"$program" >/dev/null 2>&1 &
while kill -0 $! 2>/dev/null && [ ! -e "$program.runs" ]; do /bin/sleep 0.05; done`,
  }
  mkdirSync(programs)
  for (const [name, text] of Object.entries(texts))
    writeFileSync(join(programs, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  return `${programs}:${process.env.PATH}`
}

/** The files of an app that either runs for as long as it is there, or ends at once. */
export const macAppFiles = (version: string, runs = true): Record<string, string> => ({
  version: `${version} `,
  'Contents/MacOS/Quorvex': runs
    ? '#!/bin/sh\ntouch "$0.runs"\nwhile [ -e "$0" ]; do /bin/sleep 0.2; done\n'
    : '#!/bin/sh\nexit 1\n',
})

export function macArchive(files: Record<string, string>, bundle = 'Quorvex.app') {
  const entries = Object.entries(files).map(([name, text]) => [`${bundle}/${name}`, strToU8(text)])
  return zipSync(Object.fromEntries(entries))
}

/** Puts an app's files where it is installed. */
export function installMacApp(bundle: string, files: Record<string, string>) {
  mkdirSync(join(bundle, 'Contents/MacOS'), { recursive: true })
  for (const [name, text] of Object.entries(files)) writeFileSync(join(bundle, name), text, { mode: 0o755 })
}
