/*
 * Calls the save function as an agent would, against a running test server, and reads the results
 * back through the file client. The server, page, request headers and session are set up once,
 * before the tests, and stopped after them. One test covers both the successful saves and the
 * refusals, since the refusals for existing paths depend on what was saved before.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { canvasNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { createScopedWorkspaceFileClient } from '#renderer/files'
import { installWorkspaceRequestHeaders } from '#renderer/requests'
import { setWorkspaceSession, workspaceStorageKey } from '#renderer/scope'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openPageOn } from '#tests/support/page-on-server'
import { useFrameTools } from './use-frame-tools.ts'

const runtime = await startTestRuntime()
openPageOn(runtime)
installWorkspaceRequestHeaders()
setWorkspaceSession('user:local', '', 'default')
const files = () => createScopedWorkspaceFileClient(workspaceStorageKey('user:local'))
afterAll(async () => {
  vi.unstubAllGlobals()
  await runtime.stop()
})

test('an agent saves what a node holds into the library', async () => {
  await files().write('assets/a/one.png', new Blob(['pixels'], { type: 'image/png' }))
  // Both ports exist from the start, but only the image has an output yet.
  const handles = ['text', 'image'].map(id => ({ id, type: 'source', dataType: '*' }))
  const image = { dataType: 'IMAGE', value: { url: 'assets/a/one.png', mimeType: 'image/png' } }
  using canvas = openTestGraph([textNode('a', 0, { handles, outputs: { image } })], graph => {
    useFrameTools(graph, graph.findNode('a')!, files)
    // what is still being typed is saved too
    nodeEventsOf(graph, 'a').on('save', () => {
      // The text output comes into being only through this listener. The first save below
      // therefore succeeds only if the event is emitted before the output is looked up.
      graph.findNode('a')!.data.outputs!.text = { dataType: 'STRING', value: 'A fox' }
    })
    return {}
  })
  const save = (handleId: string, path: string) =>
    canvasNodeTools(canvas.graph).call({
      nodeId: 'a',
      name: 'node:saveOutputAsAsset',
      args: { handleId, path },
    })

  // Text and image are both read back from the server, so the test covers the stored content and
  // not just the answer.
  expect(await save('text', 'texts/fox.md')).toEqual({ path: 'texts/fox.md', dataType: 'STRING' })
  await save('image', 'fox.png')
  expect(await files().readText('texts/fox.md')).toBe('A fox')
  expect(await files().readText('fox.png')).toBe('pixels')
  expect(await files().stat('fox.png')).toMatchObject({ mime: 'image/png', displayName: 'fox.png' })

  // The first two rows use paths written above, and an existing text is refused in other words
  // than an existing picture. The next five fail on the path. The last has a good path and a port
  // without output, so it gets as far as the lookup.
  for (const [handleId, path, refusal] of [
    ['image', 'fox.png', '已存在'],
    ['text', 'texts/fox.md', '文件已更新'],
    ['text', '../fox.md', '请输入项目内有效素材路径'],
    ['text', 'assets/b/fox.md', '节点内部文件保持原位'],
    ['text', 'settings/providers.json', '该路径受保护'],
    ['text', 'Nodes/fox.umd.js', '该路径受保护'],
    ['text', 'http:api/imagine/workspace/files?path=nodes%2Ffox.umd.js', '文件路径无效'],
    ['other', 'fox.md', '没有可保存的输出'],
  ] as const)
    await expect(save(handleId, path), path).rejects.toThrow(refusal)
  // The refused save must have left the picture's content as it was.
  expect(await files().readText('fox.png')).toBe('pixels')
})
