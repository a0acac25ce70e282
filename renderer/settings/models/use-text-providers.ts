/*
 * Holds the state behind the list of text providers: what is loaded, what the search leaves, and
 * which entries are being tested or deleted. Calling useTextProviders starts both loads at once.
 * The lists are computed from the shared model state, so they follow a reload without being copied
 * here.
 */
import { ElMessage } from 'element-plus'
import { computed, ref } from 'vue'
import { textApi } from '#contracts/api/text-models'
import { OFFICIAL_PROVIDER_ID, type PublicTextProvider } from '#contracts/models/text-models'
import { translateUi } from '#renderer/i18n'
import { describeError, showErrorToast } from '#renderer/kit'
import {
  findTextModel,
  loadCloudTextModels,
  loadProviders,
  providerList,
  requestRemoveProvider,
  selectedTextModel,
  testProvider,
  textModelOptions,
} from '#renderer/models'
import { ask } from '#renderer/requests'

/** The app's own text models and the user's providers, and what can be done with them in their list. */
export function useTextProviders() {
  const loading = ref(true)
  const error = ref('')
  /** The ids of those that are being tested, and of the one that is being deleted. */
  const testing = ref(new Set<string>())
  const removing = ref('')
  const search = ref('')

  const providers = computed(providerList)
  const cloudModels = computed(() =>
    textModelOptions.value.filter(({ providerId }) => providerId === OFFICIAL_PROVIDER_ID),
  )
  const choice = computed(() => findTextModel(textModelOptions.value, selectedTextModel.value))
  const searchable = computed(() => providers.value.length > 4)
  // With four providers or fewer the query counts as empty. Text left in the search from a longer
  // list then can't hide entries after a deletion.
  const query = computed(() => (searchable.value ? search.value.trim().toLowerCase() : ''))
  const found = computed(() =>
    providers.value.filter(({ label, apiUrl, notes, models }) =>
      [label, apiUrl, notes, ...models.map(({ id }) => id)].join(' ').toLowerCase().includes(query.value),
    ),
  )

  // A failed provider list becomes the text in error instead of a rejection, so loading still
  // ends.
  void Promise.all([
    loadCloudTextModels(true),
    loadProviders(true).catch(
      cause => (error.value = describeError(cause, '供应商列表读取失败')?.message ?? ''),
    ),
  ]).then(() => (loading.value = false))

  /** Without a provider, tests the app's own models. */
  async function test(provider?: PublicTextProvider) {
    const id = provider?.id ?? OFFICIAL_PROVIDER_ID
    const first = provider ? provider.models[0]?.id : cloudModels.value[0]?.modelId
    // Prefers the selected model if it belongs to this provider, then the provider's first model,
    // then an empty id.
    const modelId = choice.value?.providerId === id ? choice.value.modelId : (first ?? '')
    // A set, because several providers can be tested at the same time; each run takes out only its
    // own id.
    testing.value.add(id)
    try {
      await (provider ? testProvider({ ...provider, modelId }) : testCloudModel(modelId))
      ElMessage.success(translateUi('连接成功'))
    } catch (cause) {
      showErrorToast(cause, '读取失败')
    } finally {
      testing.value.delete(id)
    }
  }

  async function remove({ id }: PublicTextProvider) {
    removing.value = id
    try {
      await requestRemoveProvider(id)
      await loadCloudTextModels(true)
      ElMessage.success(translateUi('已删除'))
    } catch (cause) {
      showErrorToast(cause, '删除失败')
    } finally {
      removing.value = ''
    }
  }

  return {
    loading,
    error,
    providers,
    cloudModels,
    choice,
    search,
    searchable,
    query,
    found,
    testing,
    removing,
    test,
    remove,
  }
}

/**
 * A tiny completion serves as the test: it counts as passed when the request succeeds, whatever
 * the reply says.
 */
const testCloudModel = (model: string) => ask(textApi.complete, { model, prompt: 'Reply with OK.' })
