/*
 * Runs the ledger, the sending and the input actions together over one draft, against a client
 * whose submits stay open until the test answers them. Each test plays the two sources of news in
 * an order of its own: `see` hands the ledger a view as the stream would, while resolving or
 * rejecting a submit gives the server's reply. What is left in the draft is then compared as short
 * strings.
 */
import { expect, test, vi } from 'vitest'
import { ref } from 'vue'
import type { AgentSubmitRequest } from '#contracts/agent/conversation-requests'
import type { ConversationView } from '#contracts/agent/conversation-view'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { createDraft } from '#renderer/agent-chat/drafts/conversation-draft'
import { createInputActions } from './input-actions.ts'
import { createInputLedger } from './input-ledger.ts'
import { createSending } from './sending.ts'

const FILE = 'agent/abcdef.json'
const QUEUED = { file: FILE, submissionId: 7, status: 'queued', mode: 'followUp' }

/** A conversation whose server answers when, and what, the test says. */
function setUp() {
  const draft = createDraft()
  const ledger = createInputLedger(draft)
  // Every submit is kept with its own `resolve` and `reject`, so a test can look at the request
  // and pick the moment of the reply.
  const submits: (PromiseWithResolvers<JsonRecord> & { request: AgentSubmitRequest })[] = []
  const client = {
    create: vi.fn(),
    receipt: vi.fn(),
    updateInput: vi.fn(),
    submit(request: AgentSubmitRequest, signal: AbortSignal) {
      const reply = Promise.withResolvers<JsonRecord>()
      // `cancelSends` waits for the queue to go idle, so an abort has to end the open reply.
      // Without this listener it would wait for ever.
      signal.addEventListener('abort', () => reply.reject(signal.reason))
      submits.push({ ...reply, request })
      return reply.promise
    },
  }
  // The file is set from the start, so `prepare` skips creating a conversation.
  const shared = { client, ledger, file: ref(FILE), locked: ref(false) }
  const sending = createSending({
    ...shared,
    settings: () => ({ modelId: 'm' }),
    upload: async () => {},
    waitForObserver: async () => 'observer',
    onCreated() {},
    onSent() {},
    onSignedOut() {},
    onFailed() {},
  })
  const actions = createInputActions({
    ...shared,
    sending,
    writing: { takeBack() {} },
    restoring: ref(false),
  })
  // `nativeId` has to be defined: the ledger returns early from a view without one, and nothing
  // would be reconciled.
  const empty = { nativeId: 1, messages: [], pendingInputs: [], pausedInputs: [], answeredInputIds: [] }
  return {
    ...{ client, ledger, sending, actions, submits },
    // Counts from one, and gives the entry itself once it exists. The wait is needed because
    // `admit` passes several awaits before it calls `submit`.
    submitted: (count: number) => vi.waitUntil(() => submits[count - 1], { interval: 1 }),
    see: (view: object) =>
      ledger.reconcilePendingInputs({ ...empty, ...view } as unknown as ConversationView),
    // Empty parts are left out, so an input without an error reads 'a queued'.
    states: () =>
      draft.pendingInputs.map(({ id, status, error }) => [id, status, error].filter(Boolean).join(' ')),
  }
}

const taken = { messages: [{ id: 'a', role: 'user' }] }
const listed = { pendingInputs: [{ entryId: 'a', submissionId: 7, mode: 'followUp' }] }
const paused = { pausedInputs: [{ id: 'a', content: 'words', submissionId: 7, mode: 'followUp' }] }
const UNTRUSTED = 'a failed 未收到有效的发送回执，结果待确认，可用原消息重试'

// The view is seen before the reply in every row. In the second, the pause ranks 2 and the late
// "queued" only 1, so 'cancelled' holds; settling it again puts back the error text that
// reconciling had cleared.
test.each<[string, object, JsonRecord | Error, string[]]>([
  ['a late "queued" revives nothing that was taken', taken, QUEUED, []],
  ['nor what was stopped', paused, QUEUED, ['a cancelled 这条提交已结束，移回输入框后可重新发送']],
  ['a lost reply is no failure once the stream has shown the message', taken, new TypeError(), []],
  ['or its place in the queue', listed, new TypeError(), ['a queued']],
  ['else the message is kept', {}, new TypeError(), ['a failed 发送结果待确认，可用同一条消息重试']],
  ['signed out', {}, failure('no', 401), ['a failed 请先登录']],
  ['a receipt without a mode', {}, { ...QUEUED, mode: 'x' }, [UNTRUSTED]],
  ['a receipt without a number', {}, { ...QUEUED, submissionId: 0 }, [UNTRUSTED]],
  ['a receipt of another conversation', {}, { ...QUEUED, file: 'other' }, [UNTRUSTED]],
])('%s', async (_, view, reply, expected) => {
  const { sending, submitted, see, states } = setUp()
  const sent = sending.send({ id: 'a' })
  const { resolve, reject } = await submitted(1)
  see(view)
  if (reply instanceof Error) reject(reply)
  else resolve(reply)
  // Resolves after a rejected reply too, since `submitInput` turns the failure into the state of
  // the input.
  await sent
  expect(states()).toEqual(expected)
})

test('messages go one at a time; those cancelled are kept, and tried again under their own ids', async () => {
  const { sending, actions, ledger, submits, submitted, states } = setUp()
  for (const id of 'ab') void sending.send({ id, mode: 'followUp' })
  await submitted(1)
  // Aborts both: 'a' through its open reply, 'b' at `throwIfAborted` when its turn comes. That is
  // why only one submit was ever made.
  await sending.cancelSends(failure('cancelled'))
  expect([submits.length, sending.admitting.value, states()]).toEqual([
    1,
    false,
    ['a failed cancelled', 'b failed cancelled'],
  ])

  // Two clicks may cause only one more submit, so the list below holds 'a' twice: the first
  // attempt and a single retry.
  for (const _click of [1, 2]) void actions.retryInput(ledger.all()[0]!)
  ;(await submitted(2)).resolve(QUEUED)
  await expect.poll(() => sending.admitting.value).toBe(false)
  expect(submits.map(({ request }) => `${request.inputId} ${request.whenBusy}`)).toEqual([
    'a followUp',
    'a followUp',
  ])
})

test('one that leaves the queue unseen is asked after', async () => {
  const { client, actions, see, states } = setUp()
  see(listed)
  client.receipt.mockResolvedValue({ ...QUEUED, status: 'applied' })
  // The empty view no longer lists 'a', which is still queued, so `see` returns it as the one to
  // ask about.
  const checked = actions.checkInputReceipt(see({})[0]!)
  expect(states()).toEqual(['a failed 消息状态待确认，可重试'])
  await checked
  // An 'applied' settlement makes the ledger skip the entry, so this late view can't add it again.
  see(listed)
  expect(states()).toEqual([])
})

test('a paused message that was removed or resumed does not come back with a stale view', async () => {
  const removing = setUp()
  removing.see(paused)
  removing.client.updateInput.mockResolvedValue({ status: 'aborted' })
  await removing.actions.withdrawInput(removing.ledger.all()[0]!)
  removing.see(paused)
  expect(removing.states()).toEqual([])

  const { see, actions, submitted, states } = setUp()
  see(paused)
  void actions.resumePausedInputs()
  const { request } = await submitted(1)
  // The new input names 'a' as its `resumeInputId`, which keeps the ledger from listing the paused
  // one beside it.
  see(paused)
  expect(request).toMatchObject({ prompt: 'words', resumeInputId: 'a', whenBusy: 'followUp' })
  expect(states()).toEqual([`${request.inputId} sending`])
})
