// Unpacks an archive into a folder, as a program of its own: node unpack.ts ARCHIVE FOLDER
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { unzipSync } from 'fflate'

const [archive = '', folder = ''] = process.argv.slice(2)
for (const [name, bytes] of Object.entries(unzipSync(readFileSync(archive)))) {
  mkdirSync(dirname(join(folder, name)), { recursive: true })
  writeFileSync(join(folder, name), bytes, { mode: 0o755 })
}
