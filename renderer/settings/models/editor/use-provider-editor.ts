/*
 * Holds the state of one opening of the provider editor: the form, the fetched models, the busy
 * flags and an account sign-in of its own. It starts from a stored provider, from a preset or from
 * an empty custom form. For a vendor with accounts, the account list is loaded and a matching
 * account fills in key and address, which in turn reads its models. moveOn raises version whenever
 * the form turns to something else, and answers asked for under an older version are dropped.
 */
import { ElMessage } from 'element-plus'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import type { ProviderModel, PublicTextProvider } from '#contracts/models/text-models'
import { translateUi } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'
import { listProviderModels, saveProvider, testProvider } from '#renderer/models'
import { useModelSignIn } from '#renderer/settings/models/accounts/use-model-sign-in'
import { CUSTOM_PRESET } from '#renderer/settings/models/presets/builtin-presets'
import type { TextProviderPreset } from '#renderer/settings/models/presets/preset'
import { presetById } from '#renderer/settings/models/presets/preset-catalogue'
import { dotted } from '#renderer/settings/models/provider-words'
import {
  formOfPreset,
  formOfProvider,
  formProblem,
  idOfName,
  mergeFetchedModels,
  modelEntry,
  providerOfForm,
} from './provider-form.ts'

export type EditorAccount = { providerKey: string; apiUrl: string; label?: string; models?: ProviderModel[] }

/** A provider to edit, or what a new one starts from; with neither, the user picks a preset first. */
export type EditorStart = {
  /**
   * Wins over the preset when both are given.
   */
  provider?: PublicTextProvider
  preset?: TextProviderPreset
  /**
   * Counts only together with a preset.
   */
  account?: EditorAccount
}

/** One opening of the editor. */
export function useProviderEditor(start: EditorStart, existingIds: () => string[]) {
  const { provider } = start
  const hasKey = provider?.hasKey ?? false
  const signIn = useModelSignIn()

  const form = ref(provider ? formOfProvider(provider) : formOfPreset(CUSTOM_PRESET, '', []))
  const picking = ref(!provider)
  // While true, typing a name leaves the id alone; a stored provider keeps the id it has.
  const idTyped = ref(Boolean(provider))
  const fetched = shallowRef<ProviderModel[]>([])
  const reading = ref(false)
  const testing = ref(false)
  const saving = ref(false)
  /** None for a provider that is set up by hand. */
  const preset = computed(() => {
    const { presetId, oauthProvider } = form.value
    // A provider stored without a presetId is matched by its oauthProvider: "codex" finds
    // "openai-oauth", while others count as custom and so have no preset.
    const id = presetId ?? (oauthProvider === 'codex' ? 'openai-oauth' : 'custom')
    return id === 'custom' ? undefined : presetById(id)
  })

  let version = 0
  /** What was asked for so far concerns the form no longer. */
  function moveOn() {
    version++
    // Requests that are left behind skip their own cleanup, so their flags are cleared here.
    reading.value = testing.value = false
    signIn.cancel()
  }
  onScopeDispose(moveOn)

  /** Its result, its failure and its end all count only while the form is the one that asked. */
  async function request<Result>(
    busy: { value: boolean },
    asked: Promise<Result>,
    failed: string,
    then: (result: Result) => void,
  ) {
    // Taken before the first await, so a caller that has to move on must do so before it calls
    // request, as chooseAccount does.
    const own = version
    busy.value = true
    try {
      const result = await asked
      if (own === version) then(result)
    } catch (error) {
      if (own === version) showErrorToast(error, failed)
    } finally {
      if (own === version) busy.value = false
    }
  }

  function applyPreset(chosen: TextProviderPreset, account?: EditorAccount) {
    // Comes first, so that no late answer lands in the new form. The form is then replaced before
    // chooseAccount writes key, address and models into it.
    moveOn()
    const name = chosen.id === 'custom' ? '' : dotted(translateUi(chosen.label), translateUi(chosen.variant))
    form.value = formOfPreset(chosen, account?.label || name, existingIds())
    picking.value = idTyped.value = false
    fetched.value = []
    signIn.accounts = []
    if (account) chooseAccount(account)
    // Comes after chooseAccount, whose moveOn would cancel the read. With a key already chosen, it
    // fills the list and leaves the choice as it is.
    void loadAccounts()
  }

  function pickAnother() {
    moveOn()
    picking.value = true
  }

  async function loadAccounts() {
    const own = version
    if (!form.value.oauthProvider) return
    await signIn.loadAccounts(form.value.oauthProvider).catch(() => {}) // the list shows its own failure
    // While the list was loading, the form may have moved on or got a key by hand or by choice,
    // and that must not be replaced.
    if (own !== version || form.value.apiKey) return
    // A stored provider looks for the account that is linked to its id, a new one for the default
    // account.
    const account = signIn.accounts.find(one =>
      provider ? one.providerIds.includes(provider.id) : one.isDefault,
    )
    if (account) chooseAccount(account)
  }

  function chooseAccount({ providerKey: apiKey, apiUrl, models }: EditorAccount) {
    moveOn()
    Object.assign(form.value, { apiKey, apiUrl })
    fetched.value = []
    // Models that came with the account replace those of the form without asking the service; an
    // empty array counts as known too.
    if (models) return void (form.value.models = models.map(modelEntry))
    const asked = listProviderModels({ apiUrl, protocol: form.value.protocol, apiKey })
    void request(reading, asked, '获取模型列表失败', list => {
      fetched.value = list
      // A form without models takes the whole list; otherwise the entries stay and are only
      // brought up to date.
      form.value.models = form.value.models.length
        ? mergeFetchedModels(form.value, list)
        : list.map(modelEntry)
    })
  }

  function readModels() {
    const { apiUrl, protocol, apiKey } = form.value
    const asked = listProviderModels({
      id: provider?.id,
      apiUrl: apiUrl.trim(),
      protocol,
      apiKey: apiKey.trim() || undefined,
    })
    return request(reading, asked, '获取模型列表失败', list => {
      fetched.value = list
      // Unlike in chooseAccount, an empty form stays empty here: new models are only offered
      // through fetched, for the user to tick.
      form.value.models = mergeFetchedModels(form.value, list)
      if (list.length) ElMessage.success(translateUi('获取到 {0} 个模型，勾选要用的', { 0: list.length }))
      else warn('服务没有返回模型列表，可以直接输入模型 ID 添加')
    })
  }

  function nameTyped(name: string) {
    if (!idTyped.value) form.value.id = idOfName(name, existingIds())
  }

  function test() {
    const { oauthProvider, apiKey, models } = form.value
    if (oauthProvider && !hasKey && !apiKey.trim()) return warn('请先登录账号')
    // a new provider's id names nothing yet, and must not lend it the key of another
    const asked = testProvider({
      ...providerOfForm(form.value, hasKey),
      id: provider?.id,
      modelId: models[0]!.id,
    })
    void request(testing, asked, '读取失败', () => ElMessage.success(translateUi('连接成功')))
  }

  /** The saved provider; nothing when the user was told why there is none. */
  async function save() {
    // A second press during a save sends nothing and returns undefined, as a failed check does.
    if (saving.value) return
    const problem = formProblem(form.value, {
      editing: Boolean(provider),
      hasKey,
      existingIds: existingIds(),
    })
    if (problem) return warn(problem)
    saving.value = true
    try {
      const saved = await saveProvider(providerOfForm(form.value, hasKey))
      ElMessage.success(translateUi('已保存'))
      return saved
    } catch (error) {
      showErrorToast(error, '保存失败')
    } finally {
      saving.value = false
    }
  }

  // The form already holds the stored provider, so only its accounts are missing; applyPreset
  // would replace it with the preset's values.
  if (provider) void loadAccounts()
  else if (start.preset) applyPreset(start.preset, start.account)

  return {
    form,
    preset,
    picking,
    idTyped,
    fetched,
    reading,
    testing,
    saving,
    signIn,
    applyPreset,
    pickAnother,
    chooseAccount,
    readModels,
    nameTyped,
    test,
    save,
  }
}

/**
 * With grouping, Element Plus folds equal messages into one with a counter, so repeated presses
 * don't pile up. It returns nothing, which lets callers return it directly.
 */
const warn = (text: string) => void ElMessage.warning({ message: translateUi(text), grouping: true })
