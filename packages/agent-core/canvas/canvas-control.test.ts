/*
 * Exercises the canvas control together with a real page line, with only the HTTP response
 * replaced by an event emitter. Each test opens its own channel, connects pages under one key and
 * plays their side by reporting states and answering calls. What the control sends is read from
 * the collected lines, and which files a page still holds from `fileViews`.
 */
import { EventEmitter } from 'node:events'
import type { ServerResponse } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CanvasCallMessage } from '#contracts/agent/canvas-messages'
import { createPageLine } from '#agent-core/page-line/page-line'
import { type CanvasCall, createAgentCanvasControl } from './canvas-control.ts'

const idle = { ready: true, executingCalls: [], canvasId: 'a.json' }

function openChannel() {
  const line = createPageLine()
  const control = createAgentCanvasControl(line)
  onTestFinished(control.close)

  // Lines are parsed as they are written, so a test sees messages, not text. Emitting 'close'
  // stands for a lost connection.
  function connect(viewId = 'view', accountVersion = 1) {
    const lines: CanvasCallMessage[] = []
    const response = Object.assign(new EventEmitter(), {
      writeHead() {},
      flushHeaders() {},
      write: (line: string) => lines.push(JSON.parse(line)),
      end() {},
    })
    const ids = { connectionId: crypto.randomUUID(), viewId }
    const scope = {
      project: 'p',
      owner: 'o',
      accountVersion,
      documentId: `page of ${viewId}`,
      ...ids,
    }
    control.connect('key', response as unknown as ServerResponse, scope)
    let revision = 0
    return {
      lines,
      drop: () => response.emit('close'),
      // Revisions count up from 1 on each connection; one given explicitly leaves the counter
      // where it was.
      report: (state: object = idle, at = ++revision) =>
        control.updateState('key', { ...ids, revision: at, state }, 1),
      answer: (index: number, outcome: object) =>
        control.result('key', { ...ids, callId: lines[index]!.callId, ...outcome }, 1),
    }
  }

  const call = (name: string, more?: Partial<CanvasCall>) =>
    control.call('key', { name, args: {}, accountVersion: 1, signal: new AbortController().signal, ...more })
  return { line, connect, call, views: () => line.fileViews('p', 'o') }
}

test('calls wait for a page of their account, say so, and reach it in their order', async () => {
  const { connect, call } = openChannel()
  const progress = vi.fn()
  // `call` runs synchronously up to its wait, so both calls are already queued, in this order,
  // before a page connects.
  const calls = [call('first', { progress }), call('second')]
  // This page has the same key but account version 2, so calls made for version 1 pass it by.
  expect(connect('view', 2).lines).toEqual([])
  const page = connect()
  expect(page.lines.map(({ name }) => name)).toEqual(['first', 'second'])
  expect(progress).toHaveBeenCalledExactlyOnceWith({ publicSummary: expect.stringContaining('等待') })

  page.answer(0, { canvasId: 'b.json' })
  // The control cuts an error to 8000 characters, which the rejection below shows.
  page.answer(1, { error: 'x'.repeat(10_000) })
  expect(await calls[0]).toEqual({ result: null, canvasId: 'b.json' })
  await expect(calls[1]).rejects.toMatchObject({ message: 'x'.repeat(8000) })
  // A call that was answered is no longer open on the connection, hence the 404.
  expect(() => page.answer(0, {})).toThrow(expect.objectContaining({ status: 404 }))
})

test('a page that drops keeps its files until it is back and idle, and its call doesn’t run twice', async () => {
  const { connect, call, views } = openChannel()
  const before = connect()
  before.report()
  const running = call('addNode')
  before.drop()
  await expect(running).rejects.toThrow('结果待确认')
  expect(views()).toEqual([{ paths: ['a.json'], uncertain: true, busy: false }])

  const after = connect()
  // The new page reports the old call as still executing. It isn't sent that call again, and the
  // dropped page's files stay held beside its own: two views.
  after.report({ ...idle, executingCalls: [before.lines[0]!.callId] })
  expect([after.lines, views().length]).toEqual([[], 2])
  // The first connection's id no longer matches the current one, so its report is refused.
  expect(() => before.report()).toThrow('画布连接已更新')
  after.report()
  expect(views()).toEqual([{ paths: ['a.json'], uncertain: false, busy: false }])
})

test('a page that has left by itself holds nothing, once all its calls are told to have ended', async () => {
  const { line, connect, call, views } = openChannel()
  const page = connect()
  const running = call('addNode')
  page.report()
  // The page has left with one call unfinished: it holds no paths any more, but its view stays
  // until that call is settled.
  page.report({ ready: false, hasLeft: true, executingCalls: [page.lines[0]!.callId] })
  page.drop()
  await expect(running).rejects.toThrow('结果待确认')
  expect(views()).toEqual([{ paths: [], uncertain: true, busy: false }])
  line.settle({ project: 'p', owner: 'o', viewId: 'view' }, page.lines[0]!.callId, { error: 'late' })
  expect(views()).toEqual([])

  // With no call executing, the view goes as soon as the connection drops.
  const idlePage = connect()
  idlePage.report()
  idlePage.report({ ready: false, hasLeft: true, executingCalls: [] })
  idlePage.drop()
  expect(views()).toEqual([])
})

test('after a reload the old page is not heard, and its files are free once its requests have ended', () => {
  const { line, connect, views } = openChannel()
  const old = connect('old')
  // Retiring silences the document at once, while its view remains as uncertain until
  // `finishDocument`.
  line.retireDocument('page of old')
  expect(() => old.report()).toThrow('画布连接已更新')
  connect('new').report()
  expect(views().map(view => view.uncertain)).toEqual([false, true])
  line.finishDocument('page of old')
  expect(views().map(view => view.uncertain)).toEqual([false])
})

test('a stopped call is never sent, or is cancelled and stays busy until the page answers', async () => {
  const { connect, call, views } = openChannel()
  async function stop(name: string) {
    const stopped = new AbortController()
    const made = call(name, { signal: stopped.signal })
    stopped.abort(new Error('stopped'))
    await expect(made).rejects.toThrow('stopped')
  }
  // No page is connected yet, so this call is aborted while it waits.
  await stop('waiting')
  const page = connect()
  page.report()
  await stop('sent')
  // `toMatchObject` also compares the length of arrays, so this proves that 'waiting' never
  // reached the page.
  expect(page.lines).toMatchObject([{ name: 'sent' }, { type: 'cancel' }])
  expect(views()[0]!.busy).toBe(true)
  // The caller was rejected long ago; the late answer serves only to end the busy state.
  page.answer(0, { result: 'late' })
  expect(views()[0]!.busy).toBe(false)
})

test('late and malformed states change nothing', () => {
  const { connect, views } = openChannel()
  const page = connect()
  page.report(idle, 5)
  // Revision 3 after 5 is passed over without an error.
  page.report({ ...idle, canvasId: 'late.json' }, 3)
  // The malformed states carry the newer revision 6, so it is their form that gets them refused,
  // not their age.
  for (const wrong of [{ executingCalls: [''] }, { retainedPaths: ['a/../b'] }, { ready: 'yes' }])
    expect(() => page.report({ ...idle, ...wrong }, 6)).toThrow('画布状态格式无效')
  expect(views()[0]!.paths).toEqual(['a.json'])
})
