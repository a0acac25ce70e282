/*
 * Installs a media tool from a local HTTP server that offers this system's own ffmpeg, gzipped.
 * The entry that describes the package is made once from that server, and tests of failures spoil
 * one field of it. The platform `moon` exists only in the list passed in here. The server counts
 * requests in a variable shared with the tests, which is set back before each one, so requests
 * made while describing the package don't count.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { openServer } from '#tests/support/open-server'
import { describeTool } from '#tools/media-tools/describe-tool'
import { MediaTools, type MediaToolEntry } from './media-tools.ts'

let server: Server
let origin: string
let entry: MediaToolEntry
let downloads = 0

beforeAll(async () => {
  const program = execFileSync('which', ['ffmpeg'], { encoding: 'utf8' }).trim()
  const packed = gzipSync(readFileSync(program), { level: 1 })
  server = createServer((request, response) => {
    downloads++
    // Leads to the good package, so the test with `/moved` fails only because redirects are
    // refused. A 404 carries the good bytes too, which leaves the status as the only sign.
    if (request.url === '/moved') response.writeHead(302, { location: '/ffmpeg.gz' }).end()
    else response.writeHead(request.url === '/ffmpeg.gz' ? 200 : 404).end(packed)
  })
  origin = await openServer(server)
  entry = await describeTool(origin, '/ffmpeg.gz', 'ffmpeg')
})
afterAll(() => server.close())

let directory: string
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'quor-tools-'))
  downloads = 0
})
afterEach(() => rmSync(directory, { recursive: true }))

const toolsWith = (changed: Partial<MediaToolEntry> = {}) =>
  new MediaTools({
    directory,
    platform: 'moon',
    arch: 'x64',
    list: { origin, platforms: { 'moon-x64': [{ ...entry, ...changed }] } },
  })
const folder = () => join(directory, 'tools', 'moon-x64', 'b6.1.1')

test('installs a program once, and mends one that was changed', async () => {
  const tools = toolsWith()
  await Promise.all([tools.ensure(), tools.ensure()])
  await tools.ensure()
  expect(downloads).toBe(1)
  expect(tools.view()).toEqual({ state: 'ready', received: entry.size, error: '' })
  const program = join(folder(), 'ffmpeg')
  expect(execFileSync(program, ['-version'], { encoding: 'utf8' })).toContain('ffmpeg version')

  // A new instance knows nothing of the first, so it must recognise the program by what is on
  // disk.
  await toolsWith().ensure()
  expect(downloads).toBe(1)
  writeFileSync(program, Buffer.alloc(entry.size))
  await toolsWith().ensure()
  expect(downloads).toBe(2)
  expect(execFileSync(program, ['-version'], { encoding: 'utf8' })).toContain('ffmpeg version')
})

test.each<[string, () => Partial<MediaToolEntry>]>([
  ['媒体工具包大小异常', () => ({ size: entry.size - 1 })],
  ['媒体工具包校验失败，未安装', () => ({ size: entry.size + 1 })],
  ['媒体工具包校验失败，未安装', () => ({ sha256: '0'.repeat(64) })],
  ['媒体工具暂时无法下载，请稍后重试', () => ({ url: '/missing' })],
  ['媒体工具暂时无法下载，请稍后重试', () => ({ url: '/moved' })],
])('installs nothing when %s', async (message, changed) => {
  const tools = toolsWith(changed())
  await expect(tools.ensure()).rejects.toThrow(message)
  expect(tools.view()).toMatchObject({ state: 'error', error: message })
  // The folder has been made, but no partial or temporary file may stay in it.
  expect(readdirSync(folder())).toEqual([])
  // A failure isn't kept: the next call goes back to the server.
  await expect(tools.ensure()).rejects.toThrow(message)
  expect(downloads).toBeGreaterThan(1)
})

test('a system without listed tools says so', () => {
  expect(() => new MediaTools({ directory, platform: 'moon', arch: 'x64' })).toThrow('当前系统尚无媒体工具包')
  // The refusal comes from the constructor, before any folder is made.
  expect(existsSync(join(directory, 'tools'))).toBe(false)
})
