/*
 * Checks the texts that rows and opened steps show for a tool call, from its kind and label to its
 * outcome, terminal output and details. The calls are small made-up objects, and the expected
 * strings are the Chinese message keys, so the tests rely on translateUi giving these back
 * unchanged.
 */
import { expect, test } from 'vitest'
import type { AgentToolCall } from '#contracts/agent/chat-message'
import { toolActivityLabel, toolCallKind, toolCallTarget } from './tool-call-texts.ts'
import { detailLines, outcomeText, terminalView } from './tool-step.ts'

/**
 * Successful unless the last argument says otherwise. The shared id does no harm, because
 * readToolCall remembers contents by object and not by id.
 */
const call = (name: string, args: object = {}, more: Partial<AgentToolCall> = {}) =>
  ({ id: '1', name, args, status: 'success', ...more }) as AgentToolCall
const failed = (result: string) => ({ status: 'error', result }) as const

// Each row ends with the expected kind, label and target. The names 'node:constructor' and
// 'toString' make sure that inherited property names don't pass for known tools.
test.each([
  [call('bash', { command: ' ls\n -l ' }, { status: 'running' }), 'command', '正在运行', 'ls -l'],
  [call('bash', { command: ' ' }), 'command', '在此设备上运行命令', ''],
  [call('read', { path: '/a' }, { status: 'error' }), 'read', '读取本地文件', '/a'],
  [call('grep', { pattern: 'x'.repeat(200) }), 'search', '已搜索', 'x'.repeat(180)],
  [call('webFetch', { url: 'https://a.test/b?key=1' }), 'read', '读取网页', 'a.test/b'],
  [call('nodeTools', { name: 'node:getText' }), 'read', '读取文本', ''],
  [
    call('nodeTools', { name: 'node:updateDirectorAsset', args: { action: 'copy' } }),
    'action',
    '复制整体道具',
    '',
  ],
  [call('nodeTools', { name: 'node:constructor' }), 'action', '调用节点函数', ''],
  [
    call('editDocument', { operations: [{ section: 'scene' }, { section: 'plan' }] }),
    'action',
    '修改动画草稿',
    '',
  ],
  [call('subagent', { action: 'wait' }), 'action', '等待子任务', ''],
  [call('listProjectCanvases', { projectId: 'a' }), 'read', '画布概览', ''],
  [call('toString'), 'action', '操作工具', ''],
])('step %#', (tool, ...told) =>
  expect([toolCallKind(tool), toolActivityLabel(tool), toolCallTarget(tool)]).toEqual(told),
)

// The JSON that was cut short holds no readable reason and isn't shown raw, so the general
// sentence takes its place.
test.each([
  [failed('<harness>\n[error] No such file\n</harness>'), 'No such file'],
  [failed('{"error":"Denied"}'), 'Denied'],
  [failed('{"cut sh'), '操作未完成，展开查看原因'],
  [{ result: '{"results":[1,2],"complete":false}' }, '找到 2 项 · 部分范围未搜索'],
])('the outcome of %j', (more, text) => expect(outcomeText(call('find', {}, more))).toBe(text))

// An exit code is reported even where the call itself succeeded, while an interruption outranks
// the code 9 in its output. The wrapped content must come out word for word, although it is JSON
// with a message field.
test.each([
  [failed('oops\n\n<harness>\n[error] Command exited with code 2\n</harness>'), 'oops', '退出码 2'],
  [{ result: '{"stdout":"a\\n","exitCode":1}' }, 'a', '退出码 1'],
  [{ result: '{"tool":"bash","content":"{\\"message\\":1}\\n"}' }, '{"message":1}', ''],
  [{ status: 'interrupted', result: 'a\nCommand exited with code 9' } as const, 'a', '已中断'],
  [failed('no shell'), 'no shell', '失败'],
  [{ result: 'x'.repeat(6001) }, `${'x'.repeat(6000)}\n…`, ''],
])('terminal %#', (more, output, footer) =>
  expect(terminalView(call('bash', { command: 'a' }, more))).toEqual({ output, footer }),
)

// An empty selection gives two lines, the count of 0 and the note that it was cleared.
test('details count what was asked and what came back, unless the host has its own', () => {
  const tool = call('selectNodes', { nodeIds: [] }, { result: '{"nodes":[1],"removedEdgeCount":2}' })
  expect(detailLines(tool)).toEqual([
    '节点：0 个',
    '节点：已清空选择',
    '结果：处理 1 个节点',
    '连线：移除 2 条',
  ])
  expect(detailLines(tool, { target: 'Stage', details: ['own'] })).toEqual(['目标：Stage', 'own'])
})
