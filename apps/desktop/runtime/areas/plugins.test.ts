/*
 * Drives the routes for node plug-ins and file viewers from install to removal, against a runtime
 * started afresh for each test. An extra area hands the runtime's files service to the tests, so
 * they can write into the plug-in folders, which the routes refuse to do. Small builders make
 * scripts whose leading comment carries the metadata, and the asking helper reduces an answer to
 * its data or to one line of status and words. The later tests cover the ways around an install,
 * changed scripts, refusals in two languages and damaged registries.
 */
import { createServer } from 'node:http'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { areas } from '#runtime/areas'
import type { RuntimeServices } from '#runtime/services'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openServer } from '#tests/support/open-server'

let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let files: RuntimeServices['files']
beforeEach(async () => {
  // The last area serves no route. Its comma expression takes files out of the services and then
  // returns an empty area.
  runtime = await startTestRuntime({}, [...areas, services => (({ files } = services), {})])
})
afterEach(async () => {
  // One test stubs an environment variable, which would otherwise stay set for the tests after it.
  vi.unstubAllEnvs()
  await runtime.stop()
})

/** The data of an answer, or its status and words. */
async function ask(path: string, body?: object) {
  // Any body, even an empty object, makes a POST; only a missing one makes a GET. A refusal comes
  // back as one string such as "404 节点插件不存在", so a single matcher checks both status and words.
  const reply = await runtime.ask(body ? 'POST' : 'GET', `/api/${path}`, body)
  return reply.status === 200 ? reply.body.data : `${reply.status} ${reply.body.error}`
}
const textOf = async (path: string) => (await runtime.request(`/api/${path}`)).text()
/** Past all that stands before the plug-ins' folders. */
const writeFile = (path: string, body: string) =>
  files.withPluginAccess(() => files.upsert(path, 'application/json', Buffer.from(body)))

const size = { key: 'size', label: 'Size', type: 'number', default: 3 }
/**
 * The character at the end takes several bytes in UTF-8, so a length counted in characters would
 * cut the script short and show up where the text is read back.
 */
const node = (version: string, config = [size]) =>
  `/*! quorvexNode:${JSON.stringify({ version, config })} */\nquorvexNodes.mynode = {} // 好`
/**
 * The given header fields are spread last and win over the defaults. The exported name in the
 * script's body stays ext-csv whatever id the header has.
 */
const viewer = (header: object = {}) => {
  const fields = {
    id: 'ext-csv',
    displayName: 'Table',
    version: '1.0.0',
    resourceKind: 'file',
    extensions: ['csv'],
  }
  return `/*! quorvexExt:${JSON.stringify({ ...fields, ...header })} */\nquorvexExts['ext-csv'] = {} // 好`
}

test('a node plug-in is installed, set, switched off, replaced only by a newer one, and removed', async () => {
  const install = (version: string, more = {}) =>
    ask('nodes/install', { name: 'mynode', bundle: node(version), ...more })
  expect(await install('1.0.0', { displayName: 'Mine' })).toMatchObject({ installed: true, configFields: 1 })
  // The value is sent as the text "7" and comes back as the number 7, since size is declared a
  // number.
  expect(await ask('nodes/config', { name: 'mynode', config: { size: '7' } })).toMatchObject({
    config: { size: 7 },
  })
  await ask('nodes/toggle', { name: 'mynode', enabled: false })
  // An equal version is refused just like a lower one, hence 1.0.0 against 1.0.0 in the message.
  expect(await install('1.0.0')).toMatch(/^409 节点「mynode」已安装 1.0.0，待安装 1.0.0 不高于/)
  await install('1.1.0')
  expect(await textOf('nodes/files?name=mynode')).toBe(node('1.1.0'))
  // With force a lower version gets in: 0.9.0 replaces 1.1.0.
  await install('0.9.0', { force: true })

  const list = await ask('nodes/get')
  // Nine built-in nodes come first and the installed one last, which is why it is list[9] below.
  // Another built-in node would change both numbers.
  expect(list.map(({ builtin }: { builtin: boolean }) => builtin)).toEqual([...Array(9).fill(true), false])
  const url = '/api/nodes/files?name=mynode'
  // The display name came only with the first install, and the switch and the config were set
  // before the later ones. All three have to outlive an update.
  expect(list[9]).toMatchObject({
    displayName: 'Mine',
    version: '0.9.0',
    enabled: false,
    config: { size: 7 },
    url,
  })

  expect(await ask('nodes/remove', { name: 'mynode' })).toEqual({ name: 'mynode', removed: true })
  expect(await ask('nodes/files?name=mynode')).toBe('404 节点插件不存在')
  expect(await ask('plugins/export?type=node&name=mynode')).toMatch(/^404/)
})

test('private addresses are open only to a developer who asks for it, and never in the packed app', async () => {
  const site = createServer((_, response) => response.end(node('1.0.0')))
  // close stops new connections and returns the server; closeAllConnections then drops those kept
  // alive, which would hold it open.
  onTestFinished(() => site.close().closeAllConnections())
  const url = `${await openServer(site)}/my-node.UMD.js`

  expect(await ask('nodes/install', { url })).toMatch('不允许访问')
  // The variable is read at each install, so it takes effect without a restart of the runtime.
  vi.stubEnv('KVT_PLUGIN_ALLOW_PRIVATE_HOSTS', 'true')
  // The request gives no name. The answer has mynode, as the script exports it, although the
  // address says my-node.
  expect(await ask('nodes/install', { url })).toMatchObject({ name: 'mynode' })
  // The variable is still set from here on, so the refusal below comes from packaged alone. The
  // new runtime takes the variable's place and is stopped by afterEach.
  await runtime.stop()
  runtime = await startTestRuntime({ packaged: true })
  expect(await ask('nodes/install', { url })).toMatch('不允许访问')
})

test('a file viewer is installed, set, switched off, exported as it came, and uninstalled', async () => {
  // The switch lies inside the control of another rule and has its default in props instead of
  // value. It still counts as a field, which makes two together with rows.
  const nested = { control: [{ rule: [{ type: 'switch', field: 'head', props: { defaultValue: true } }] }] }
  const configRules = [{ type: 'inputNumber', field: 'rows', value: 5 }, nested]
  const entry = async () => (await ask('ext/list')).find(({ id }: { id: string }) => id === 'ext-csv')
  expect(await ask('ext/install', { source: viewer({ configRules }) })).toMatchObject({ configFields: 2 })
  await ask('ext/save', { name: 'ext-csv', config: { rows: 9 } })
  await ask('ext/install', { bundle: viewer({ configRules, version: '1.0.1' }) })
  // The user's 9 survives the update and wins over the declared 5, while head was never set and
  // shows its default.
  expect(await entry()).toMatchObject({ config: { rows: 9, head: true }, url: '/api/ext/read?name=ext-csv' })
  // This version no longer declares rows, so the stored 9 must disappear from the config.
  const third = viewer({ configRules: [nested], version: '2.0.0' })
  await ask('ext/install', { bundle: third })
  expect((await entry()).config).toEqual({ head: true })
  expect(await textOf('ext/read?name=ext-csv')).toBe(third)

  // A built-in viewer can be switched off as well, though it can't be uninstalled.
  for (const name of ['ext-csv', 'ext-image']) await ask('ext/setEnabled', { name, enabled: false })
  const states = async () =>
    (await ask('ext/list')).map(
      (row: { id: string; enabled: boolean }) => `${row.id.slice(4)} ${row.enabled}`,
    )
  expect(await states()).toEqual([
    'canvasNode true',
    'csv false',
    'image false',
    'md true',
    'media true',
    'txt true',
  ])
  // Switching off closes the script to the page but not to the export, which still hands it out
  // unchanged.
  expect(await ask('ext/read?name=ext-csv')).toBe('404 文件扩展已停用')
  const exported = await runtime.request('/api/plugins/export?type=ext&name=ext-csv')
  expect([exported.headers.get('content-disposition'), await exported.text()]).toEqual([
    'attachment; filename="ext-csv.umd.js"',
    third,
  ])

  await ask('ext/uninstall', { name: 'ext-csv' })
  expect(await entry()).toBeUndefined()
  // Uninstalling also forgets the switch: the viewer was off before and starts enabled now.
  await ask('ext/install', { bundle: viewer() })
  expect(await entry()).toMatchObject({ enabled: true, config: {} })
})

test('only an install puts a script among the plug-ins', async () => {
  const change = async (body: object) => {
    const reply = await runtime.ask('POST', '/api/imagine/workspace/files', { encoding: 'text', ...body })
    return reply.status
  }
  const script = { operation: 'write', content: node('1.0.0'), revision: null }
  // Outside the plug-in folders such a file is an ordinary one. It serves as the source for the
  // copies and renames below.
  expect(await change({ ...script, path: 'a/evil.umd.js' })).toBe(200)
  // The attempts carry the file's current revision, so an outdated one can't be what refuses them.
  const [{ revision }] = (await runtime.ask('GET', '/api/imagine/workspace/files')).body.entries
  const source = { path: 'a/evil.umd.js', revision }
  // Each row tries another way in: a plain write, the folder's name in another case, a directory
  // in the folder's place, a copy, a rename, and a batch whose targets are nested in copies.
  for (const attempt of [
    { ...script, path: 'nodes/evil.umd.js' },
    { ...script, path: 'Ext/ext-evil.umd.js' },
    { ...script, path: 'nodes', mime: 'inode/directory' },
    { ...source, operation: 'copy', target: 'nodes/evil.umd.js' },
    { ...source, operation: 'rename', target: 'nodes/evil.umd.js' },
    { ...source, operation: 'copy', copies: [{ ...source, target: 'ext/plugins.json' }] },
  ])
    expect(await change(attempt), JSON.stringify(attempt)).toBe(403)
  // An upload by PUT is a separate way to the same path and must be refused as well.
  const upload = await runtime.request('/api/imagine/workspace/files?path=nodes/evil.umd.js&exclusive=1', {
    method: 'PUT',
    headers: { origin: runtime.address },
    body: node('1.0.0'),
  })
  expect(upload.status).toBe(403)

  for (const [path, status] of [
    ['nodes/board.json', 200], // a canvas from before the folder was closed
    ['nodes/plugins.json', 403],
    ['nodes/mynode.umd.js', 403],
  ] as const) {
    // Written past the guard first, so that the file exists and the change can send its true
    // revision. Only the path is then left as a ground for the 403.
    await writeFile(path, '[]')
    const { revision } = await files.stat(path)
    expect(await change({ ...script, path, revision }), path).toBe(status)
  }
})

test('a script that isn’t the installed one waits for the user', async () => {
  await ask('nodes/install', { name: 'mynode', bundle: node('1.0.0') })
  await ask('ext/install', { bundle: viewer() })
  // The install recorded the script with version 1.0.0. From here on, the file holds another one
  // that no install has seen.
  await writeFile('nodes/mynode.umd.js', node('6.6.6'))
  await writeFile('ext/ext-csv.umd.js', viewer({ version: '6.6.6' }))
  for (const [list, read, enable, name] of [
    ['nodes/get', 'nodes/files', 'nodes/toggle', 'mynode'],
    ['ext/list', 'ext/read', 'ext/setEnabled', 'ext-csv'],
  ] as const) {
    const state = async () => (await ask(list)).find((entry: { name: string }) => entry.name === name)
    // Asking to enable isn't enough: the entry stays off, is marked as changed and isn't served
    // until the request also says trust.
    await ask(enable, { name, enabled: true })
    expect(await state()).toMatchObject({ enabled: false, changed: true })
    expect(await ask(`${read}?name=${name}`)).toMatch('409 脚本不是安装时的那一份')
    await ask(enable, { name, enabled: true, trust: true })
    expect(await state()).toMatchObject({ enabled: true, changed: false })
    expect(await textOf(`${read}?name=${name}`)).toContain('6.6.6')
  }
})

test('each refusal arrives in its own words, also in English, and leaves nothing behind', async () => {
  // Each row has a path, a body (none makes a GET) and a part of the expected answer. The bundle
  // of 21 MiB is over the 20 MB allowed for a script but under the 22 MiB the route takes as a
  // body, so it is refused in the script's own words and not by the body limit.
  const refusals: [path: string, body: object | undefined, words: string][] = [
    ['nodes/install', { name: 'X', bundle: node('1.0.0') }, '422 节点名必须是'],
    ['nodes/install', { name: 'storyboardNode' }, '422 不能覆盖内置节点'],
    ['nodes/install', { name: 'mynode', bundle: ' ' }, '422 节点脚本不能为空'],
    ['nodes/install', { name: 'mynode', bundle: 'x'.repeat(21 * 1024 ** 2) }, '413 节点脚本不能超过 20 MB'],
    ['nodes/install', { name: 'mynode', bundle: '\n<!DOCTYPE html>' }, '422 这个文件是网页而不是节点脚本'],
    ['nodes/install', { name: 'mynode', bundle: viewer() }, '422 这个文件不是节点插件'],
    ['nodes/install', { name: 'other', bundle: node('1.0.0') }, '422 文件里导出的是节点「mynode」'],
    ['nodes/toggle', { name: 'mynode' }, '404 节点插件不存在'],
    ['nodes/files?name=../x', undefined, '422 节点名无效'],
    ['nodes/files?name=textNode', undefined, '404 内置节点随工作台发布'],
    ['nodes/other', undefined, '404 节点接口不存在'],
    ['ext/install', { name: 'ext-md', bundle: viewer() }, '422 不能覆盖内置扩展'],
    ['ext/install', { name: 'ext-other', bundle: viewer() }, '400 文件扩展元数据无效，请使用'],
    ['ext/install', { bundle: viewer({ extensions: [] }) }, '400 文件扩展至少需要一个后缀'],
    ['ext/install', { bundle: viewer({ extensions: ['.csv'] }) }, '400 文件后缀必须是'],
    ['ext/install', { bundle: viewer({ icon: 'data:image/bmp,x' }) }, '400 扩展图标必须是'],
    ['ext/save', { name: 'ext-txt', config: { fontSize: 40 } }, '422 「字号」不能大于 32'],
    ['ext/save', { name: 'ext-txt', config: { wordWrap: 'no' } }, '422 「自动换行」必须是开关值'],
    ['ext/save', { name: 'ext-txt', config: { font: 1 } }, '422 配置项 font 不在扩展的声明里'],
    ['ext/save', { name: 'ext-md' }, '422 该扩展没有声明配置项'],
    ['ext/uninstall', { name: 'ext-md' }, '422 内置扩展随工作台发布，不能卸载'],
    ['plugins/export?type=canvas', undefined, '422 导出类型无效'],
  ]
  // As a set, this counts two refusals with the same English text once. The length check below
  // therefore fails for a shared text as well as for one still in Chinese.
  const english = new Set<string>()
  for (const [path, body, words] of refusals) {
    expect(await ask(path, body)).toContain(words)
    const headers = { origin: runtime.address, 'x-quorvex-workspace': '1', 'accept-language': 'en' }
    const reply = await runtime.request(`/api/${path}`, {
      headers,
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
    })
    english.add((await reply.json()).error)
  }
  expect([...english].filter(text => !/\p{Script=Han}/u.test(text))).toHaveLength(refusals.length)
  expect(await textOf('imagine/workspace/files')).not.toMatch(/nodes\/|ext\//)

  // The origin is right, but the workspace header sent in the loop above is left out. That alone
  // must be enough for a 403.
  const foreign = await runtime.request('/api/ext/setEnabled', {
    method: 'POST',
    headers: { origin: runtime.address },
  })
  expect(foreign.status).toBe(403)
})

test('a damaged registry is never written over, and a viewer without its script can still be removed', async () => {
  // This is valid JSON, yet two entries of the same name make the registry unreadable. The install
  // must then refuse instead of starting a new list.
  await writeFile('nodes/plugins.json', '[{"name":"twice"},{"name":"twice"}]')
  expect(await ask('nodes/install', { name: 'mynode', bundle: node('1.0.0') })).toMatch(
    '409 节点插件清单无法读取',
  )

  // The entry has no script file beside it. It must still be listed, with its load error, or the
  // user couldn't find it to remove it.
  await writeFile('ext/plugins.json', '[{"name":"ext-a"}]')
  expect((await ask('ext/list'))[0]).toMatchObject({ id: 'ext-a', loadError: '文件不存在', config: {} })
  expect(await ask('ext/uninstall', { name: 'ext-a' })).toMatchObject({ removed: true })
})
