import { spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import type { Browser } from 'puppeteer-core'

/** A browser that has said nothing for so long after its start never will, also on a slow device. */
const SILENT_MS = 60_000

/**
 * Starts a browser that is spoken to over a pipe, and ends with this process. Its library could start it as well, but
 * is large: here it loads beside the browser.
 */
export async function runBrowser(
  executable: string,
  args: string[],
  env: NodeJS.ProcessEnv,
): Promise<Browser> {
  const program = spawn(executable, [...args, '--remote-debugging-pipe'], {
    env,
    detached: true, // what Ctrl+C means is for the app to decide
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  /** With all its helpers. */
  function kill() {
    try {
      process.kill(-program.pid!, 'SIGKILL')
    } catch {
      // it never started, or has just ended
    }
  }
  process.once('exit', kill)
  program.once('exit', () => process.off('exit', kill))

  let said = ''
  program.stderr!.setEncoding('utf8').on('data', (words: string) => (said = (said + words).slice(-2000)))
  const failed = new Promise<never>((_, reject) => {
    program.once('error', reject)
    program.once('close', code => reject(new Error(`The browser ended (${code}): ${said}`)))
  })
  failed.catch(() => {}) // once it runs, it may end

  const [{ connect }, { PipeTransport }] = await Promise.all([
    import('puppeteer-core'),
    import('puppeteer-core/internal/node/PipeTransport.js'),
  ])
  const [, , , commands, replies] = program.stdio
  const transport = new PipeTransport(commands as Writable, replies as Readable, () => undefined)
  const options = { transport, defaultViewport: null, networkEnabled: false, issuesEnabled: false }
  const silence = setTimeout(kill, SILENT_MS)
  // a pipe that closed before the library was there says no more
  const browser = await Promise.race([connect(options), failed])
    .catch(() => {
      kill()
      return failed // it knows why
    })
    .finally(() => clearTimeout(silence))
  return Object.assign(browser, { process: () => program })
}
