/*
 * Command line program that downloads two gzipped programs, measures them with `describeTool` and
 * writes their entries into the JSON list.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import type { MediaToolList } from '#adapters/media/media-tools'
import { describeTool } from './describe-tool.ts'

/** Enters the programs of one system into the list that the app installs from. */
const [origin, platform, ffmpeg, ffprobe] = process.argv.slice(2)
if (!origin || !platform || !ffmpeg || !ffprobe) {
  console.error('node tools/media-tools/main.ts ORIGIN PLATFORM-ARCH /PATH/TO/ffmpeg.gz /PATH/TO/ffprobe.gz')
  process.exit(1)
}
const file = new URL('../../apps/desktop/adapters/media/media-tools.json', import.meta.url)
const list: MediaToolList = JSON.parse(readFileSync(file, 'utf8'))
const suffix = platform.startsWith('win32') ? '.exe' : ''
// The list has one origin, which counts for its other platforms too.
list.origin = origin
// Replaces the platform's whole entry. A failed download ends the run before the file is written.
list.platforms[platform] = [
  await describeTool(origin, ffmpeg, `ffmpeg${suffix}`),
  await describeTool(origin, ffprobe, `ffprobe${suffix}`),
]
writeFileSync(file, `${JSON.stringify(list, null, 2)}\n`)
