/*
 * Pins down which texts and addresses count as files, and which files a turn is said to have
 * written. Tables of inputs go through the two parsers; a made-up list of tool calls then goes
 * through the collector, whose results are compared as short strings of scope and path.
 */
import { expect, test } from 'vitest'
import type { AgentToolCall } from '#contracts/agent/chat-message'
import { workspacePathOf } from '#renderer/agent-chat/markdown/workspace-address'
import { isMediaReference, parseFileReference } from './file-references.ts'
import { collectTurnFileReferences } from './tool-call-files.ts'

const named = (file?: { scope: string; path: string }) => file && `${file.scope} ${file.path}`

// The first case loses its scheme, then its line and column, and what is left begins like a device
// path. The last is 1021 + 4 = 1025 characters, one more than the parser takes.
test.each([
  ['FILE:///Users/ann/a.ts:12:3', 'device /Users/ann/a.ts'],
  ['~/Movies', 'device ~/Movies'],
  ['C:\\clips\\take', 'device C:\\clips\\take'],
  ['./assets/A.PNG', 'project assets/A.PNG'],
  ...['a/../b.png', 'https://x.test/a.png', '@a/b.js', 'f(a).js', '//host/a.png', '/etc/a.txt', 'a.exe'].map(
    text => [text, undefined],
  ),
  [`${'a'.repeat(1021)}.png`, undefined],
])('%s names %s', (text, file) => expect(named(parseFileReference(text!))).toBe(file))

// Addresses are judged after decoding: %2e%2e is a way out of the project, %2F makes the path
// absolute, and %E0 alone can't be decoded at all.
test.each([
  ['./assets/a%20b.png?x#y', 'assets/a b.png'],
  ...['%2e%2e/a.png', '%2Fetc/a', 'javascript%3Aalert(1)', 'a%5Cb', 'a%00', '%E0'].map(text => [
    text,
    undefined,
  ]),
])('the address %s leads to the project file %s', (address, path) =>
  expect(workspacePathOf(address!)).toBe(path),
)

test('pictures, films and sounds are media, whatever the case of their extension', () => {
  const files = ['./a.PNG', './a.mov', '/tmp/a.mp3', './a.md', './png.txt'].map(path =>
    parseFileReference(path)!,
  )
  expect(files.map(isMediaReference)).toEqual([true, true, true, false, false])
})

const done = (name: string, args: object, result: object = {}, status = 'success') =>
  ({ id: name, name, args, result: JSON.stringify(result), status }) as AgentToolCall

test('a turn lists what it has written, each file once', () => {
  // The failed write, the read and the getConfig call add nothing. Of the others, a.bin has no
  // known extension, in.mp4 is an input of ffmpeg, and f%03d.png is a numbered series. The last
  // write gives plan.md again, since its ./ is dropped.
  const tools = [
    done('writeWorkspaceFile', { path: 'plan.md' }),
    done('write', { path: '/tmp/failed.md' }, {}, 'error'),
    done('readWorkspaceFile', { path: 'read.md' }),
    done('exportWorkspaceFile', { path: 'plan.md' }, { summary: { content: '{"path":"/tmp/plan.md"}' } }),
    done('importLocalFile', {}, { tool: 'importLocalFile', content: '{"path":"assets/in.mp4"}' }),
    done('nodeTools', { name: 'node:generateImage' }, { made: ['assets/n/a.png', 'assets/n/a.bin'] }),
    done('nodeTools', { name: 'node:getConfig' }, { url: 'assets/n/old.png' }),
    done('ffmpeg', {
      steps: [
        { method: 'input', args: ['in.mp4'] },
        { method: 'output', args: ['f%03d.png'] },
      ],
      operation: { method: 'save', args: ['out.mp4'] },
    }),
    done('writeWorkspaceFile', { path: './plan.md' }),
  ]
  expect(collectTurnFileReferences(tools).map(named)).toEqual([
    'project plan.md',
    'device /tmp/plan.md',
    'project assets/in.mp4',
    'project assets/n/a.png',
    'project out.mp4',
  ])
  expect(collectTurnFileReferences(tools, 2)).toHaveLength(2)
})
