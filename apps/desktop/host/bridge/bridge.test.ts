import { expect, test, vi } from 'vitest'
import { readSignInSettings } from '#contracts/models/vendor-addresses'
import { projectFileOfUrl } from '#host/window/project-file-menu'
import type { BridgeSender, ShellPage } from '#shell/shell'
import { answerBridge, type BridgeHandlers } from './bridge.ts'
import { modelSignInUrl } from './model-sign-in.ts'

const origin = 'http://127.0.0.1:4000'

test.each<[what: string, sender: BridgeSender, channel: string, answered: boolean]>([
  ['the app itself', { mainFrame: true, url: `${origin}/?library=1` }, 'desktop:close', true],
  ['a frame in it', { mainFrame: false, url: `${origin}/` }, 'desktop:close', false],
  ['another port', { mainFrame: true, url: 'http://127.0.0.1:4001/' }, 'desktop:close', false],
  ['a name for this machine', { mainFrame: true, url: 'http://localhost:4000/' }, 'desktop:close', false],
  ['a blank page', { mainFrame: true, url: 'about:blank' }, 'desktop:close', false],
  ['an unknown channel', { mainFrame: true, url: origin }, 'desktop:constructor', false],
])('a request from %s', (_, sender, channel, answered) => {
  let handle: Parameters<ShellPage['handle']>[0] | undefined
  const page = { handle: handler => void (handle = handler) } as Partial<ShellPage> as ShellPage
  const close = vi.fn()
  answerBridge(page, origin, { close } as Partial<BridgeHandlers> as BridgeHandlers)
  const request = () => handle?.(sender, channel, [])
  if (answered) request()
  else expect(request).toThrow('调用来源无效')
  expect(close).toHaveBeenCalledTimes(answered ? 1 : 0)
})

test.each([
  ['https://github.com/login/device', true],
  ['http://github.com/login/device', false],
  ['https://user@github.com/', false],
  ['https://github.com.example/', false],
  ['https://buddy.test/login', true],
  ['http://plain.test/login', false],
  [undefined, false],
])('a sign-in page at %s is opened: %s', (url, opened) => {
  const settings = readSignInSettings({
    QUOR_WORKBUDDY_CN_ORIGIN: 'https://buddy.test/',
    QUOR_WORKBUDDY_GLOBAL_ORIGIN: 'http://plain.test',
  })
  if (opened) expect(modelSignInUrl(url, settings)).toBe(url)
  else expect(() => modelSignInUrl(url, settings)).toThrow('登录失败')
})

const files = '/api/imagine/workspace/files'
test.each([
  [`${origin}${files}?path=a%2Fb.png&project=p1`, { path: 'a/b.png', project: 'p1' }],
  [`${origin}${files}?path=a.png&project=`, { path: 'a.png', project: 'default' }],
  [`${origin}${files}?path=`, undefined],
  [`${origin}${files}/x?path=a.png`, undefined],
  [`http://localhost:4000${files}?path=a.png`, undefined],
  ['', undefined],
])('the address %s stands for %j', (url, file) => {
  expect(projectFileOfUrl(url, origin)).toEqual(file)
})
