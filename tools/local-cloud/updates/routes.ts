/*
 * Serves an update feed over HTTP: a YAML description for each system, the files that it lists,
 * and an event stream that tells of new releases. The handlers ask `releases` anew on each
 * request, so a publish or a changed trouble shows with the next request and the routes stay as
 * they are. A request for a file goes through redirects first, then the descriptions, then the
 * files of the current release.
 */
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { failure } from '#contracts/errors'
import { sendFile } from '#tools/local-cloud/frame/files'
import type { Call, Route } from '#tools/local-cloud/frame/route'
import type { Releases } from './releases.ts'

const feed = '/desktop-downloads/updates'

/** The feed that installed apps read. Anyone may. */
export function updateRoutes(releases: Releases): Route[] {
  /** Each system's description names the files that it can install. */
  const description = (type: RegExp) => () => {
    const release = releases.current()
    if (!release) throw failure('请求的内容不存在', 404)
    // Only the version line is left out; files and build still follow.
    const nameless = releases.trouble().word === 'nameless'
    return [
      ...(nameless ? [] : [`version: ${release.version}`]),
      'files:',
      ...release.files
        .filter(file => type.test(file.url))
        .flatMap(({ url, sha512, size }) => [
          `  - url: ${url}`,
          `    sha512: ${sha512}`,
          `    size: ${size}`,
        ]),
      `build: ${release.build}`,
      '',
    ].join('\n')
  }
  const descriptions: Record<string, () => string> = {
    'latest-mac.yml': description(/\.(zip|dmg)$/),
    'latest.yml': description(/\.exe$/),
    'latest-linux.yml': description(/\.exe$/), // a Windows build that is tried on Linux asks for this one
  }

  /** Half of a file comes as it should. */
  async function sendBadly({ response }: Call, file: string, word: string) {
    const bytes = await readFile(file)
    // Of 5 bytes the first 3 are real. The length sent is still 5, so the client waits for 2 more:
    // "corrupt" sends zeros, "cut" drops the connection, and "stall" matches neither branch and
    // leaves the response open.
    const half = Math.ceil(bytes.length / 2)
    response.writeHead(200, { 'content-length': bytes.length }).write(bytes.subarray(0, half))
    if (word === 'corrupt') response.end(Buffer.alloc(bytes.length - half))
    if (word === 'cut') setTimeout(() => response.destroy(), 50)
  }

  return [
    {
      at: `GET ${feed}/events/:system`,
      open: true,
      async answer({ response }) {
        response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' })
        const tell = (id: string) => response.write(`data: ${id}\n\n`)
        response.write(': here\n\n')
        const release = releases.current()
        // A client that connects after a publish learns of it here. Nothing is awaited between
        // this and `follow`, so no release falls in the gap.
        if (release) tell(release.id)
        const stop = releases.follow(tell)
        const pulse = setInterval(() => response.write(': here\n\n'), 30_000)
        // Holds the handler until the client goes; without the two lines after it, the timer and
        // the listener would outlive the connection.
        await once(response, 'close')
        clearInterval(pulse)
        stop()
      },
    },
    {
      at: `GET ${feed}/:file`,
      open: true,
      async answer(call) {
        const { params, response, request, url } = call
        const { word, count } = releases.trouble()
        // No `hop` gives 0. With "moved 2" the client is sent to ?hop=1, then ?hop=2, and is
        // served there. A count that isn't a number makes the comparison false, so nothing is
        // redirected.
        const hops = Number(url.searchParams.get('hop'))
        if (word === 'moved' && hops < count) {
          response.writeHead(302, { location: `?hop=${hops + 1}` }).end()
          return
        }
        const text = descriptions[params.file!]?.()
        if (text !== undefined) {
          response.writeHead(200, { 'content-type': 'text/yaml' }).end(text)
          return
        }
        // Files of other versions may lie in the same folder; they answer 404.
        const known = releases.current()?.files.some(file => file.url === params.file)
        if (!known) throw failure('请求的内容不存在', 404)
        const file = join(releases.folder, params.file!)
        if (['stall', 'cut', 'corrupt'].includes(word)) await sendBadly(call, file, word)
        else await sendFile(request, response, { file, mime: 'application/octet-stream' })
      },
    },
  ]
}
