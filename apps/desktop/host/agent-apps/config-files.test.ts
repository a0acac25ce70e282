/*
 * Runs the config merging and the launcher against real files in throwaway home directories, and
 * against plain strings where no file is needed. Two questions recur: does the entry end up where
 * mcpAgentStatus or readInstalledEntry finds it, and does everything that belongs to the user
 * survive. Many cases apply withEntry to its own output and expect the same text back, so repeated
 * writes must not pile up or drift. The byAddress and byBridge connections are shared by the cases
 * and only ever spread into variants, not changed.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { type AgentAppId, MCP_WRITABLE_CLIENTS, mcpClientApps } from '#contracts/mcp/agent-apps'
import { type McpConnection, mcpClientConfigSnippet } from '#contracts/mcp/server-entry'
import { applyMcpConfig, mcpAgentStatus } from './config-files.ts'
import { readInstalledEntry, withEntry } from './config-syntax.ts'
import { configLauncher, mcpLauncher, refreshMcpLauncher } from './launcher.ts'

const byAddress = { endpoint: 'http://127.0.0.1:4000/mcp', token: 'a'.repeat(64) }
/**
 * Backslashes and quotes in the command make each syntax escape it properly; a sloppy writer would
 * fail the read-back below.
 */
const byBridge = { ...byAddress, launcher: { command: 'C:\\Apps\\"q"\\quorvex-mcp.exe', args: [] } }
/**
 * Each sample carries the word foreign, which the test looks for afterwards. The JSON one has a
 * comment, bare keys and trailing commas, so a strict JSON parser would reject it.
 */
const FOREIGN = {
  json: '{ // mine\n theme: "foreign", mcpServers: { other: {} }, }',
  yaml: '# foreign\nmcp_servers:\n  other: {}\n',
  toml: '# foreign\n[mcp_servers.other]\nurl = "x"\n',
  patch: '- insert:\n    - id: foreign\n',
}

/**
 * appData lies inside home, so removing the one directory when the test ends clears both.
 */
function emptyHome() {
  const home = mkdtempSync(join(tmpdir(), 'quorvex-home-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  return { home, appData: join(home, '.config') }
}

test.each(MCP_WRITABLE_CLIENTS)(
  '%s: a new file, foreign entries, a damaged file, a pasted snippet',
  client => {
    const folders = emptyHome()
    const { syntax = 'json', stdio } = mcpClientApps[client]
    const state = (connection: McpConnection) =>
      mcpAgentStatus(connection, folders).find(app => app.client === client)!.config.state
    expect(state(byAddress)).toBe('missing')
    const { path, backup } = applyMcpConfig(client, byAddress, folders)
    // The backup is null because there was no file to copy. Another token of valid form reads as
    // outdated, since the stored entry holds a different Bearer value.
    expect([backup, state(byAddress), state({ ...byAddress, token: 'b'.repeat(64) })]).toEqual([
      null,
      'current',
      'outdated',
    ])
    // Only clients with stdio are checked for the launcher's command, which an entry written from
    // the address alone lacks.
    expect(state(byBridge)).toBe(stdio ? 'outdated' : 'current')

    for (const connection of [byAddress, byBridge]) {
      writeFileSync(path, mcpClientConfigSnippet(client, connection))
      expect(state(connection)).toBe('current')
      writeFileSync(path, FOREIGN[syntax])
      applyMcpConfig(client, connection, folders)
      // The second write backs up the result of the first, so the file equalling its backup proves
      // that writing again changes nothing.
      applyMcpConfig(client, connection, folders)
      expect(state(connection)).toBe('current')
      expect(readFileSync(path, 'utf8')).toContain('foreign')
      expect(readFileSync(path, 'utf8')).toBe(readFileSync(`${path}.quorvex-backup`, 'utf8'))
    }

    // Broken in JSON5, YAML and TOML alike, so one text serves every client.
    writeFileSync(path, '{ [ "')
    expect(() => applyMcpConfig(client, byAddress, folders)).toThrow('已保留原文件')
    // The merge throws before anything is written, and a file that can't be parsed counts as
    // having no entry.
    expect([readFileSync(path, 'utf8'), state(byAddress)]).toEqual(['{ [ "', 'missing'])
  },
)

test.each<[AgentAppId, string]>([
  ['portable', '{ "mcpServers": { "quorvex": { "url": "URL", "old": 1 } } }'],
  ['hermes', 'mcp_servers: { quorvex: { url: "URL", old: 1 } }'],
  ['codex', '[mcp_servers.quorvex]\nurl = "URL"\n[mcp_servers.quorvex.headers]\nold = 1\n'],
  ['deepseek-harness', '- insert:\n    - { id: quorvex-mcp, config: { url: "URL", old: 1 } }'],
])('%s: an earlier version’s entry goes only if it leads here', (client, text) => {
  expect(withEntry(client, text.replace('URL', byAddress.endpoint), byAddress)).not.toContain('old')
  // Here the word URL stays in the text and isn't the endpoint, so the old entry is taken for
  // someone else's and kept.
  expect(withEntry(client, text, byAddress)).toContain('old')
})

// Each case pairs a text with fragments that must appear in the result. In the fourth, the comma
// that becomes necessary has to go right behind the value, before the comment "last", or the
// comment would swallow it.
test.each([
  ['{}', ['{\n  "mcpServers": {\n    "quorvex-canvas": {']],
  ['{ /* all */ "mcpServers": { "a": { "url": "x" } } } // end', ['/* all */', '} // end']],
  [
    '{\n\t"mcpServers": {\n\t\t// mine\n\t\t"a": {}, // "b": }\n\t\t// "c": {}\n\t}\n}\n',
    ['"a": {}, // "b": }\n\t\t// "c": {}\n\t\t"quorvex-canvas": {\n'],
  ],
  [
    "{\n  mcpServers: {\n    'a': [1, {b: 2}] // last\n  },\n  theme: 'x', // dark\n}",
    ['\'a\': [1, {b: 2}], // last\n    "quorvex-canvas": {', "theme: 'x', // dark\n}"],
  ],
  ['{ "mcpServers": null, "k": 1 /* k */ }', ['"k": 1 /* k */ }']],
])('JSON5 keeps its comments: %s', (text, kept) => {
  const once = withEntry('portable', text, byAddress)
  for (const part of kept) expect(once).toContain(part)
  expect(withEntry('portable', once, byAddress)).toBe(once)
})

/**
 * Values that a round trip through numbers would spoil: 0600 would turn into 600,
 * 123456789012345678 is beyond the integers a double holds exactly, and 1.50 would lose its zero.
 * The blank lines and uneven list indents would show a reformatting.
 */
const NUMBERS =
  'mode: 0600 # mine\nchannel: 123456789012345678\nshort: {a: 1.50, b: !env X}\n\n\nlist:\n- 0x1F\n-   1e3\n'
/**
 * Makes the mapping the first element of a list: "a: 1\nb: 2\n" becomes "- a: 1\n  b: 2\n".
 */
const inList = (text: string) => `- ${text.trimEnd().replaceAll('\n', '\n  ')}\n`
test.each<[AgentAppId, string, string, string]>([
  ['hermes', `${NUMBERS}mcp_servers:\n    other: {}\n`, '', '# end\n'],
  ['hermes', `${NUMBERS}mcp_servers: # none yet\n`, '', 'last: 010\n'],
  ['hermes', `${NUMBERS}mcp_servers:\n  quorvex-canvas:\n`, '    old: 1', '\n  other: 010\n'],
  ['hermes', '# nothing\n', '', ''],
  ['deepseek-harness', inList(NUMBERS), '', '# end\n'],
  [
    'deepseek-harness',
    '-   insert:\n    -   id: quorvex-canvas',
    '\n        old: 1',
    '\n    -   {mode: 0600}\n',
  ],
])('%s: what isn’t ours stays to the letter (%#)', (client, before, old, after) => {
  // Only the middle part, old, may be replaced; before and after are compared character by
  // character at both ends of the result.
  const once = withEntry(client, before + old + after, byAddress)
  expect([once.slice(0, before.length), once.slice(once.length - after.length)]).toEqual([before, after])
  expect(once).not.toContain('old')
  expect(once).toContain(byAddress.token)
  expect(withEntry(client, once, byAddress)).toBe(once)
})

test('YAML in short form is written anew, its values as they were', () => {
  // A flow collection makes edit give up, so this text comes from rewrite, whose failsafe schema
  // keeps scalars as strings.
  const once = withEntry('hermes', 'mcp_servers: {a: {mode: 0600, id: 123456789012345678}}', byAddress)
  expect(once).toContain('mode: 0600, id: 123456789012345678')
  expect(once).toContain(byAddress.token)
})

// In the fourth case both the old and the current key exist. Renaming the old one in place would
// give a duplicate key, which the parser rejects, so the rewritten text is used.
test.each<[AgentAppId, string, RegExp]>([
  ['hermes', '\uFEFFmode: 0600\n', /^\uFEFFmode: 0600\nmcp_servers:/],
  ['deepseek-harness', '\uFEFF- mode: 0600\n', /^\uFEFF- mode: 0600\n- insert:/],
  [
    'hermes',
    'all: &all\n  other:\n    mode: 0600\nmcp_servers: *all\n',
    /mode: 0600[^]*mcp_servers:\s+other:\s+mode: 0600/,
  ],
  [
    'hermes',
    'mcp_servers:\n  quorvex: {url: URL}\n  quorvex-canvas:\n  other: {mode: 0600}\n',
    /other:.*0600/,
  ],
  ['hermes', 'mcp_servers: {\n  # other: {}\n}\nmode: 0600', /# other: {}[^]*0600/],
  ['hermes', '---\n# mine\n', /^---[^]*# mine/],
])('%s: an odd file loses nothing either (%#)', (client, text, kept) => {
  const once = withEntry(client, text.replace('URL', byAddress.endpoint), byAddress)
  expect(once).toMatch(kept)
  expect(readInstalledEntry(client, once)).toBeTruthy()
  expect(withEntry(client, once, byAddress)).toBe(once)
})

// The tagged value parses to a plain string, not a mapping, and is therefore refused.
test('servers that stand in another file are not replaced', () =>
  expect(() => withEntry('hermes', 'mcp_servers: !include servers.yaml', byAddress)).toThrow('已保留原文件'))

test('TOML is never left with two definitions, nor without a table that the agent put between the markers', () => {
  // The quoted key isn't recognised as our own header, so the table stays, and the appended one
  // would define it twice; parsing the merged text catches that.
  expect(() => withEntry('codex', '[mcp_servers."quorvex-canvas"]\nurl = "x"', byAddress)).toThrow('无法识别')
  // Puts a foreign table just before the closing marker; it must outlive the block around it.
  const grown = withEntry('codex', '', byAddress).replace('# /', '[projects.mine]\ntrusted = true\n# /')
  expect(withEntry('codex', grown, byAddress)).toMatch(
    /^\[projects.mine]\ntrusted = true\n\n# quorvex-canvas/,
  )
})

test('a link stays a link, and only this machine’s endpoint is written', () => {
  const folders = emptyHome()
  const [link, real] = [join(folders.home, '.claude.json'), join(folders.home, 'dotfile')]
  writeFileSync(real, '{}')
  // Renaming onto the link itself would replace it with a plain file, so the write has to go to
  // what it points at.
  symlinkSync(real, link)
  applyMcpConfig('claude-code', byAddress, folders)
  expect(lstatSync(link).isSymbolicLink()).toBe(true)
  expect(readFileSync(real, 'utf8')).toContain(byAddress.token)
  // Another host, a trailing slash and a query each fail the anchored pattern.
  for (const endpoint of ['http://example.com:4000/mcp', `${byAddress.endpoint}/`, `${byAddress.endpoint}?a`])
    expect(() => applyMcpConfig('codex', { ...byAddress, endpoint }, folders)).toThrow('地址无效')
})

test('the launcher is offered only where it will stay, and Windows gets a copy that follows the app', () => {
  const { home } = emptyHome()
  // Writes both program names, so one folder serves the macOS and Windows cases; a second call
  // with other content plays an app update.
  const shipped = (folder: string, content = 'one') => {
    mkdirSync(join(home, folder, 'mcp-bridge'), { recursive: true })
    for (const file of ['quorvex-mcp', 'quorvex-mcp.exe'])
      writeFileSync(join(home, folder, 'mcp-bridge', file), content)
    return join(home, folder)
  }
  const env = {
    packaged: true,
    platform: 'darwin',
    resources: shipped('app'),
    executable: 'q',
    localAppData: home,
    productName: 'Q',
  } as const
  expect(mcpLauncher(env)?.command).toBe(join(home, 'app/mcp-bridge/quorvex-mcp'))
  for (const other of [
    { packaged: false },
    { platform: 'linux' },
    { resources: shipped('AppTranslocation/x') },
  ] as const)
    expect(mcpLauncher({ ...env, ...other })).toBeNull()

  const windows = { ...env, platform: 'win32' } as const
  refreshMcpLauncher(windows)
  // Refreshing must not create a first copy; only configLauncher does that.
  expect(existsSync(join(home, 'Q'))).toBe(false)
  const { command } = configLauncher(windows)!
  shipped('app', 'two')
  refreshMcpLauncher(windows)
  expect(readFileSync(command, 'utf8')).toBe('two')
})
