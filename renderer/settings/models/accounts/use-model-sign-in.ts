/*
 * Runs a vendor's sign-in from start to end and keeps the account list of one vendor. login starts
 * a flow and polls it while it is pending; show publishes each pending state in challenge, answers
 * an obvious prompt and opens the browser, and submit sends what the user typed. running holds the
 * flow's AbortController and doubles as the busy flag, while version tells a late account reply
 * from the current one. cancel ends both kinds of work, and runs again when the owning scope is
 * disposed.
 */
import { ElMessage } from 'element-plus'
import { computed, onScopeDispose, reactive, ref, shallowRef } from 'vue'
import type { Endpoint } from '#contracts/api/endpoint'
import { modelSignInApi } from '#contracts/api/model-sign-in'
import { failure } from '#contracts/errors'
import type {
  ModelAccountSummary,
  ModelOAuthFlowState,
  PublicModelAccount,
  SignInMethod,
} from '#contracts/models/model-sign-in'
import type { OAuthProviderId } from '#contracts/models/text-models'
import { pause } from '#contracts/pause'
import { translateUi } from '#renderer/i18n'
import { describeError, showErrorToast } from '#renderer/kit'
import { ask } from '#renderer/requests'
import { canAnswer, obviousAnswer } from './sign-in-prompts.ts'

export type ModelSignIn = ReturnType<typeof useModelSignIn>

const FAILED = 'OAuth 登录失败，请重试'

/** One sign-in at a time at a vendor of models, and the accounts of one vendor. */
export function useModelSignIn(onSignedIn?: (account: PublicModelAccount, signal: AbortSignal) => unknown) {
  const running = shallowRef<AbortController>()
  const challenge = shallowRef<ModelOAuthFlowState>()
  const input = ref('')
  const canSubmit = computed(() => canAnswer(challenge.value?.prompt, input.value))

  const accounts = shallowRef<ModelAccountSummary[]>([])
  /** False when this build lacks a setting that the vendor's sign-in needs. */
  const configured = ref(true)
  const accountsLoading = ref(false)
  const accountsError = ref('')
  let version = 0

  async function login(provider: OAuthProviderId, method: SignInMethod = 'browser', replaceKey = '') {
    cancel()
    const flow = (running.value = new AbortController())
    const { signal } = flow
    let requestId = ''
    try {
      // heard to its end also when cancelled: only its id can end the flow that it starts
      let state = await ask(modelSignInApi.start, { provider, method, replaceKey })
      requestId = state.requestId
      while (state.pending) {
        signal.throwIfAborted()
        show(state)
        // The interval counts in seconds and is at least one: a missing interval or 0 waits 1000
        // ms, 5 waits 5000 ms.
        await pause(Math.max(1, state.interval ?? 1) * 1000, signal)
        state = await ask(modelSignInApi.poll, { requestId }, { signal })
      }
      if (!state.account?.providerKey) throw failure(FAILED)
      // Awaited inside the try, so a callback that throws is reported as a failed sign-in. The
      // check after it keeps a flow that was cancelled meanwhile from announcing success.
      await onSignedIn?.(state.account, signal)
      signal.throwIfAborted()
      ElMessage.success(translateUi('OAuth 登录成功'))
    } catch (error) {
      if (!signal.aborted) showErrorToast(error, FAILED)
    } finally {
      // Runs after success and failure alike; the id is still empty only when start itself failed.
      if (requestId) ask(modelSignInApi.cancel, { requestId }).catch(() => {}) // a flow ends by itself, too
      // A newer login may have put its own controller here already, and its challenge and input
      // must survive the end of the older flow.
      if (running.value === flow) forgetFlow()
    }
  }

  function show(state: ModelOAuthFlowState) {
    const before = challenge.value
    const { requestId, prompt, verificationUri } = state
    challenge.value = state
    // Each poll brings the same prompt again. Comparing ids keeps the text that is being typed;
    // only another prompt resets the field, to the obvious answer, else the first option's id,
    // else nothing.
    if (prompt?.id !== before?.prompt?.id) {
      const value = prompt && obviousAnswer(prompt)
      input.value = value ?? prompt?.options?.[0]?.id ?? ''
      // An empty string is a real answer, given to a text prompt that may stay blank, so the test
      // is for undefined and not for falsiness.
      if (value !== undefined)
        // a question that stays unanswered stays on the screen
        ask(modelSignInApi.input, { requestId, promptId: prompt!.id, value }).catch(() => {})
    }
    // Opens the browser once per address, not on each poll. openBrowser reads the address from
    // challenge, which therefore has to be set first.
    if (verificationUri !== before?.verificationUri) void openBrowser()
  }

  async function openBrowser() {
    const address = challenge.value?.verificationUri
    try {
      if (address) await window.quorDesktop!.openModelSignIn(address)
    } catch {
      ElMessage.warning(translateUi('浏览器没有打开，请点击“打开授权页面”手动打开'))
    }
  }

  async function submit() {
    if (!canSubmit.value) return
    const { requestId, prompt } = challenge.value!
    const typed = input.value
    input.value = '' // a second press finds nothing to send
    try {
      const answer = { requestId, promptId: prompt!.id, value: typed.trim() }
      await ask(modelSignInApi.input, answer, { signal: running.value?.signal })
    } catch (error) {
      // The question has changed or the flow is gone: the failure concerns nothing on screen, and
      // putting the old text back would overwrite the new field.
      if (challenge.value?.prompt?.id !== prompt!.id) return
      input.value = typed
      showErrorToast(error, FAILED)
    }
  }

  function cancel() {
    // Makes an account read under way drop its reply. That read then leaves the loading flag alone
    // too, so the next line clears it.
    version++
    accountsLoading.value = false
    running.value?.abort()
    forgetFlow()
  }

  function forgetFlow() {
    running.value = challenge.value = undefined
    input.value = ''
  }

  async function loadAccounts(provider: OAuthProviderId) {
    const own = ++version
    accountsLoading.value = true
    accountsError.value = ''
    try {
      const reply = await ask(modelSignInApi.accounts, { provider })
      if (own !== version) return
      accounts.value = reply.accounts
      configured.value = reply.configured
    } catch (error) {
      if (own === version) accountsError.value = describeError(error, '读取失败')?.message ?? ''
      // Thrown on although accountsError already shows it, so that a caller can tell that the list
      // wasn't read; one that doesn't care has to catch it.
      throw error
    } finally {
      if (own === version) accountsLoading.value = false
    }
  }

  /** After the work, the list shows what has come of it. */
  const thenLoad =
    <Given extends object>(change: Endpoint<Given>) =>
    async (provider: OAuthProviderId, given: Given) => {
      // A change that fails throws here, and the list is not read again.
      await ask(change, given)
      await loadAccounts(provider)
    }

  onScopeDispose(cancel)
  return reactive({
    busy: computed(() => Boolean(running.value)),
    challenge,
    input,
    canSubmit,
    accounts,
    configured,
    accountsLoading,
    accountsError,
    login,
    submit,
    cancel,
    openBrowser,
    loadAccounts,
    labelAccount: thenLoad(modelSignInApi.labelAccount),
    removeAccount: thenLoad(modelSignInApi.removeAccount),
    setDefaultAccount: thenLoad(modelSignInApi.setDefaultAccount),
    readUsage: thenLoad(modelSignInApi.readUsage),
  })
}
