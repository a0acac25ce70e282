/*
 * Kills a Node process that is running a tool through `runTool`, and checks that the tool goes
 * too.
 */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { processesWith } from './testing/media.ts'

test('a tool ends with the app, also when that is killed', async () => {
  const mark = `color=s=16x16:d=${1e6 + Math.floor(Math.random() * 1e6)}`
  const program = `
    import { runTool } from ${JSON.stringify(join(import.meta.dirname, 'run-tool.ts'))}
    await runTool('ffmpeg', ['-v', 'error', '-re', '-f', 'lavfi', '-i', process.argv[1], '-f', 'null', '-'])`
  const app = spawn(process.execPath, ['--input-type=module', '--eval', program, mark])
  // The app's own command line holds the mark as well, so only lines starting with ffmpeg count
  // here; after the kill neither may remain.
  const tools = () => processesWith(mark).filter(line => line.startsWith('ffmpeg'))
  await expect.poll(tools).toHaveLength(1)
  app.kill('SIGKILL')
  await expect.poll(() => processesWith(mark)).toEqual([])
})
