/*
 * Carries out what the user does to inputs that are still pending: retry, steer into the running
 * turn, withdraw or resume. The user's actions go through act, which allows one at a time for each
 * input and shows errors. Whatever the server answers is brought into the ledger, which is asked
 * again after waits whether it still holds the input. Where it is unclear if an input arrived, its
 * receipt is read instead of sending it twice.
 */
import { tryOnScopeDispose } from '@vueuse/core'
import { ElMessage } from 'element-plus'
import { shallowReactive, type Ref } from 'vue'
import type { InputMode } from '#contracts/agent/conversation-view'
import { failure, statusOf } from '#contracts/errors'
import type { Writing } from './use-writing.ts'
import { reasonOf, UNREAD_RECEIPT, type AgentClient } from '#renderer/agent-chat/server/agent-client'
import { createInput, type AgentPendingInput } from '#renderer/agent-chat/drafts/conversation-draft'
import { translateUi, translateUserError } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'
import type { InputLedger, Settlement } from './input-ledger.ts'
import { forgetMessage } from './message-for-sign-in.ts'
import { readReceipt } from './read-receipt.ts'
import type { Sending } from './sending.ts'

/**
 * Of the three refs, restoring is the one that is written here; file and locked are only read.
 */
export type InputActionOptions = {
  client: Pick<AgentClient, 'receipt' | 'updateInput'>
  ledger: InputLedger
  sending: Pick<Sending, 'submitInput'>
  writing: Pick<Writing, 'takeBack'>
  file: Readonly<Ref<string>>
  locked: Readonly<Ref<boolean>>
  restoring: Ref<boolean>
}

/**
 * Translates the server's answer to an update into news for the ledger. It serves withdrawing as
 * well, where only what maps to "cancelled" counts as success. A status that isn't listed means
 * that it is too late.
 */
const STEERED = new Map<string, Settlement>([
  ...['applied', 'already_placed', 'placed', 'done'].map(status => [status, 'applied'] as const),
  ['queued', 'queued'],
  ['unanswered', 'cancelled'],
  ['aborted', 'cancelled'],
])

/** What can be done to an input that waits, has failed or was paused. */
export function createInputActions({
  client,
  ledger,
  sending,
  writing,
  file,
  locked,
  restoring,
}: InputActionOptions) {
  /** The ids of the inputs that something is being done to. */
  const acting = shallowReactive(new Set<string>())
  // Separate from acting, because a check also runs inside an action on the same input, where
  // acting would turn it away.
  const checking = new Set<string>()
  // Ends with the scope: it cuts off receipt requests, silences late errors and stops the resuming
  // of further inputs.
  const life = new AbortController()
  tryOnScopeDispose(() => life.abort())

  const nameOf = ({ id, submissionId }: AgentPendingInput) => ({ inputId: id, submissionId })
  const tellTooLate = () => void ElMessage.info(translateUi('这条消息已接入任务，无法再调整'))

  /** Asks what has become of an input that the page has lost sight of. */
  async function checkInputReceipt(input: AgentPendingInput) {
    if (!file.value || checking.has(input.id)) return
    checking.add(input.id)
    // Marked as failed before asking, so that the input can be retried if no answer comes.
    Object.assign(input, { status: 'failed', error: '消息状态待确认，可重试' })
    const { id: inputId, submissionId } = input
    try {
      const receipt = await client.receipt(
        file.value,
        submissionId ? { submissionId } : { inputId },
        life.signal,
      )
      // The receipt must name the very id that was asked for, and the same file, which may have
      // changed during the request. Otherwise it counts as unread.
      const echoed = submissionId ? receipt.submissionId === submissionId : receipt.inputId === inputId
      const told = echoed && receipt.file === file.value && readReceipt(receipt)
      if (!told) throw failure(UNREAD_RECEIPT, 502)
      // The input may have left the ledger while the receipt was on its way.
      if (ledger.has(input)) ledger.settle(input, told.news, told.mode)
    } catch (error) {
      // If something else has changed the status meanwhile, the error would no longer fit.
      if (input.status === 'failed') input.error = reasonOf(error, UNREAD_RECEIPT)
    }
    checking.delete(input.id)
  }

  async function act(input: AgentPendingInput, work: () => Promise<unknown>) {
    // A second click, a locked conversation or an input on its way is ignored without a message.
    if (locked.value || acting.has(input.id) || input.status === 'sending') return
    acting.add(input.id)
    try {
      await work()
    } catch (error) {
      if (!life.signal.aborted) showErrorToast(error, '补充消息操作未完成')
    }
    acting.delete(input.id)
  }

  /** Sends what has failed once more, just as it was; of one that may have arrived, it asks. */
  const retryInput = (input: AgentPendingInput) =>
    act(input, () =>
      input.submissionId === undefined ? sending.submitInput(input) : checkInputReceipt(input),
    )

  /** Brings it into the turn that is running, from wherever it stands. */
  const steerPendingInput = (input: AgentPendingInput) =>
    act(input, async () => {
      // A submissionId means that the input may have reached the server, so it must not simply be
      // sent again.
      const admitted = input.submissionId !== undefined
      // The check may change the status or remove the input, so the lines below read both afresh.
      // If it is still failed after that, nothing more is done and its error stays.
      if (input.status === 'failed' && admitted) await checkInputReceipt(input)
      if (!ledger.has(input)) return tellTooLate()
      if (input.status === 'cancelled') return resumePausedInput(input, 'steer')
      if (input.status === 'queued') return steerInput(input)
      // Without a submissionId it is submitted as it is, with its mode changed to "steer".
      if (!admitted) return sending.submitInput(Object.assign(input, { mode: 'steer' }))
    })

  async function steerInput(input: AgentPendingInput) {
    // The server may name another mode than the one asked for, and the ledger follows it.
    const { status, mode = 'steer' } = await client.updateInput(file.value, nameOf(input), 'steer')
    const news = STEERED.get(status)
    if (news) ledger.settle(input, news, mode)
    else tellTooLate()
  }

  // The input leaves the ledger only after the server has let go of it. With restore its content
  // goes back to the writing box, otherwise the message is forgotten.
  const withdrawInput = (input: AgentPendingInput, restore = false) =>
    act(input, async () => {
      restoring.value = restore // nothing may be typed that it would replace
      // Released on failure too, or writing would stay blocked; the error itself goes on to act.
      const ended = await endOnServer(input).finally(() => (restoring.value = false))
      if (!ended) {
        // Not awaited: the user hears at once that it is too late, while the receipt settles where
        // the input stands.
        void checkInputReceipt(input)
        return tellTooLate()
      }
      ledger.withdraw(input)
      if (restore) writing.takeBack(input)
      else forgetMessage(input.id)
    })

  // Tells whether the input is certain not to be handled any more: true lets it be withdrawn,
  // false means that it was taken up already.
  async function endOnServer(input: AgentPendingInput) {
    // Here there is nothing to end on the server, so it isn't asked.
    if (!file.value || input.status === 'waiting') return true
    try {
      const { status } = await client.updateInput(file.value, nameOf(input), 'withdraw')
      return STEERED.get(status) === 'cancelled'
    } catch (error) {
      // A failed input without a submissionId that the server answers with 401 or 404 counts as
      // never arrived, so it can be withdrawn. With a submissionId the same answer is an error.
      const neverArrived =
        [401, 404].includes(statusOf(error)!) && input.status === 'failed' && !input.submissionId
      if (neverArrived) return true
      throw error
    }
  }

  /** The server has closed the paused input's id, so that it goes again under a new one. */
  function resumePausedInput(paused: AgentPendingInput, mode: InputMode) {
    const { prompt, attachments, mentions } = paused
    // Takes over the content and names the paused input in resumeInputId, which ties the two
    // together for the server.
    const input = createInput({ prompt, attachments, mentions, mode, resumeInputId: paused.id })
    // The ledger gets the new input along with the withdrawal of the old one, before it is sent.
    ledger.withdraw(paused, input)
    return sending.submitInput(input)
  }

  async function resumePausedInputs() {
    for (const input of ledger.all()) {
      // Each round waits for a sending, so the lock, the scope and the ledger are looked at again
      // before the next one.
      if (locked.value || life.signal.aborted) return
      if (input.status === 'cancelled' && ledger.has(input))
        await resumePausedInput(input, input.mode ?? 'followUp')
    }
  }

  return { acting, checkInputReceipt, retryInput, steerPendingInput, withdrawInput, resumePausedInputs }
}

/**
 * The input's own error comes first; the general texts depend on whether it failed or was left
 * unhandled.
 */
export const pendingInputStatusText = ({ status, error }: AgentPendingInput) =>
  translateUserError(
    error ?? (status === 'failed' ? '没有发出去，可以重试' : '这条消息没有被处理，可以移回输入框重新发送'),
  )
