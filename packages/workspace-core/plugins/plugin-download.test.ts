/*
 * Downloads from a local server whose paths decide how it answers, and then through fake fetch and
 * lookup functions that show which addresses are refused. The server cases set `allowPrivate`,
 * because the host check would otherwise turn a local server away; the last table leaves it out so
 * that this check is at work. Failed downloads from the server are compared by status and by
 * wording in Chinese and English.
 */
import { createServer } from 'node:http'
import { afterAll, expect, test, vi } from 'vitest'
import { localizeErrorResponse, runWithLocale } from '#runtime-core/translation'
import { openServer } from '#tests/support/open-server'
import { downloadPluginFile, type DownloadOptions } from './plugin-download.ts'

const MIB = 1024 ** 2
/**
 * A path reads as /route/value. /hops/5 leads to /hops/4 and on to /hops/0, where the number is
 * falsy and the script is sent.
 */
const site = createServer((request, response) => {
  const [, route, value = ''] = request.url!.split('/')
  const number = Number(value)
  if (route === 'hops' && number) response.writeHead(302, { location: `/hops/${number - 1}` }).end()
  else if (route === 'to') response.writeHead(307, { location: decodeURIComponent(value) }).end()
  else if (route === 'status') response.writeHead(number).end()
  else if (route === 'announced') response.writeHead(200, { 'content-length': 21 * MIB }).write('x')
  else if (route === 'endless') response.write(Buffer.alloc(21 * MIB))
  else if (route === 'stalled') response.write('x')
  else if (route === 'broken') response.write('x', () => response.destroy())
  else response.end('script')
})
// The announced, endless and stalled answers are never ended, so their connections have to be
// closed by force.
afterAll(() => site.close().closeAllConnections())

const origin = await openServer(site)
/**
 * The spaces around the address must make no difference.
 */
const download = (path: string, options?: DownloadOptions) =>
  downloadPluginFile(` ${origin}${path} `, { label: '节点脚本', allowPrivate: true, ...options })

test('five redirects are followed', async () => expect(String(await download('/hops/5'))).toBe('script'))

// /hops/6 needs one redirect more than allowed, and /status/302 names no target. A 204 has no body
// at all, while the 200 has an empty one. 'announced' sends a single byte but declares 21 MiB;
// 'endless' sends 21 MiB without declaring a length, so the bytes themselves must be counted.
test.each<[string, number, string, string, DownloadOptions?]>([
  ['/hops/6', 502, '跳转超过 5 次', 'more than 5 redirects'],
  ['/to/file%3A%2F%2F%2Fetc', 502, '跳转目标不是有效的', 'no valid HTTP'],
  ['/status/302', 502, '缺少 Location', 'where to go'],
  ['/status/404', 502, '（HTTP 404）：文件不存在', '(HTTP 404): there is no such file'],
  ['/status/503', 502, '对方服务器暂时异常', 'the site has a problem'],
  ['/status/204', 502, '没有返回内容', 'sent nothing'],
  ['/status/200', 502, '文件内容为空', 'the file is empty'],
  ['/announced', 413, '不能超过 20 MB', 'larger than 20 MB'],
  ['/endless', 413, '不能超过 20 MB', 'larger than 20 MB'],
  ['/stalled', 504, '下载超时', 'within 30 seconds', { timeoutMs: 50 }],
  ['/broken', 502, '下载连接失败', 'HTTPS certificate'],
])('%s is refused in its own words, in both languages', async (path, status, chinese, english, options) => {
  for (const [language, label, words] of [
    ['zh-CN', '节点脚本', chinese],
    ['en', 'The node script', english],
  ] as const) {
    const error = await runWithLocale(language, () => download(path, options)).catch(thrown => thrown)
    const reply = localizeErrorResponse({ error: error.message }, error.status, language) as { error: string }
    // Compared as one list, so that a mismatch shows the full reply next to the status.
    expect([error.status, reply.error.startsWith(label), reply.error]).toEqual([
      status,
      true,
      expect.stringContaining(words),
    ])
  }
})

// The last column counts the requests that may go out. The fake lookup gives a private address for
// each host but public.example. In the last case that host is asked once and redirects to
// inner.example, which must be refused before a second request.
test.each([
  ['no address', '下载地址格式无效', 0],
  ['ftp://public.example/a.js', '仅支持不含账号密码', 0],
  ['https://ann@public.example/a.js', '仅支持不含账号密码', 0],
  [origin, '不允许访问', 0],
  ['https://inner.example/a.js', '不允许访问', 0],
  ['https://public.example/leads-inside.js', '不允许访问', 1],
])('%s is refused before any connection to it', async (address, words, requests) => {
  const fetchImpl = vi.fn(async () => Response.redirect('https://inner.example/a.js'))
  const lookupImpl = async (host: string) => [
    { address: host === 'public.example' ? '93.184.216.34' : '10.0.0.7', family: 4 },
  ]
  await expect(downloadPluginFile(address, { fetchImpl, lookupImpl })).rejects.toThrow(words)
  expect(fetchImpl).toHaveBeenCalledTimes(requests)
})
