/*
 * Keeps the running sign-ins in memory so that a page can follow them by polling. `start` returns
 * a first state at once while the sign-in goes on; its events and prompts change that state, and
 * `input` passes the user's answer back to the waiting prompt. Success or failure puts a final
 * state in its place. Cancelling, the timer and the watcher all end a flow through the same abort
 * signal.
 */
import type { AuthEvent, AuthPrompt } from '@earendil-works/pi-ai'
import { SIGN_IN_FAILED } from '#cloud-client/sign-in/account'
import type { SignInCallbacks } from '#cloud-client/sign-in/sign-in-provider'
import { failure } from '#contracts/errors'
import type { ModelOAuthFlowState, PublicModelAccount } from '#contracts/models/model-sign-in'
import { untilAborted } from '#contracts/until-aborted'

type Flow = {
  state: ModelOAuthFlowState
  ending: AbortController
  expiresAt: number
  /** Takes the answer to the state's prompt. */
  answer?: (text: string) => void
}

const MOST_FLOWS = 5
const LIFETIME = 15 * 60_000
const ANSWER_LENGTH = 8192

/** The sign-ins that are under way, as the page follows them. A finished one stays until it is cancelled. */
export class SignInFlows {
  readonly #flows = new Map<string, Flow>()

  /** `watcher` aborts when nobody follows the sign-in any more. */
  start(signIn: (callbacks: SignInCallbacks) => Promise<PublicModelAccount>, watcher?: AbortSignal) {
    watcher?.throwIfAborted()
    // Finished flows count too, until they are cancelled or their 15 minutes are over.
    if (this.#flows.size >= MOST_FLOWS) throw failure('请先取消其他 OAuth 登录')
    const requestId = crypto.randomUUID()
    const flow: Flow = {
      state: { requestId, pending: true },
      ending: new AbortController(),
      expiresAt: Date.now() + LIFETIME,
    }
    this.#flows.set(requestId, flow)

    const { signal } = flow.ending
    const cancel = () => this.cancel(requestId)
    // `unref` lets the process exit while a flow is still waiting.
    const timer = setTimeout(cancel, LIFETIME).unref()
    signal.addEventListener('abort', () => clearTimeout(timer))
    // Passing `signal` removes this listener once the flow has ended, so a long-lived watcher
    // doesn't collect them.
    watcher?.addEventListener('abort', cancel, { signal })

    void signIn({
      signal,
      notify: event => notify(flow, event),
      prompt: question => ask(flow, question),
    }).then(
      account => (flow.state = { requestId, pending: false, account }),
      // neither told nor logged: a vendor's failure may quote its tokens
      () => (flow.state = { requestId, pending: false, error: SIGN_IN_FAILED }),
    )
    return flow.state
  }

  poll(requestId: string) {
    const flow = this.#flows.get(requestId)
    // timers stand still while the machine sleeps
    if (!flow || flow.expiresAt <= Date.now()) throw failure('OAuth 登录已结束，请重试')
    return flow.state
  }

  input(requestId: string, promptId: string, text: string) {
    const flow = this.#flows.get(requestId)
    // An unknown flow, an answer to an earlier prompt and an overlong text fail alike.
    if (flow?.state.prompt?.id !== promptId || text.length > ANSWER_LENGTH)
      throw failure('OAuth 登录步骤已变化，请重试')
    // Removed before the answer is passed on, so sending the same one twice fails the second time.
    delete flow.state.prompt
    flow.answer!(text)
  }

  cancel(requestId: string) {
    this.#flows.get(requestId)?.ending.abort()
    this.#flows.delete(requestId)
  }

  stop() {
    // A Map allows entries to be deleted while its keys are being walked.
    for (const requestId of this.#flows.keys()) this.cancel(requestId)
  }
}

function notify({ state }: Flow, event: AuthEvent) {
  if (event.type === 'auth_url') state.verificationUri = event.url
  if (event.type !== 'device_code') return
  const { verificationUri, userCode, intervalSeconds: interval } = event
  Object.assign(state, { verificationUri, userCode, interval })
}

async function ask(flow: Flow, question: AuthPrompt) {
  const { state, ending } = flow
  const { type, message, signal: withdrawn } = question
  const options = type === 'select' ? question.options.map(({ id, label }) => ({ id, label })) : undefined
  // A fresh id for each question keeps a late answer from reaching the next one.
  const prompt = (state.prompt = { id: crypto.randomUUID(), type, message, options })
  try {
    const answer = new Promise<string>(resolve => (flow.answer = resolve))
    // Rejects when the whole flow ends or when the asker withdraws just this question, as happens
    // once the browser has brought the code.
    return await untilAborted(answer, AbortSignal.any([ending.signal, ...(withdrawn ? [withdrawn] : [])]))
  } finally {
    // By now a newer question may stand here, and it has to stay.
    if (state.prompt === prompt) delete state.prompt
  }
}
