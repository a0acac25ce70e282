import { computed, onScopeDispose, reactive, ref } from 'vue'
import { personalizationApi } from '#contracts/api/personalization'
import { failure, type StatusError } from '#contracts/errors'
import { ask } from '#renderer/requests'
import { workInScope } from '#renderer/scope'
import { holdEdits } from '#renderer/settings/unsaved-edits'

export type PersonalizationDocumentState = ReturnType<typeof usePersonalDocument>

const TIMEOUT = 30_000

/** One of the texts that the user writes for the agent. It stays with the project in which it was opened. */
export function usePersonalDocument(name: 'global' | 'agents' | 'memory') {
  const content = ref('')
  const savedContent = ref('')
  const loaded = ref(false)
  const loading = ref(false)
  const saving = ref(false)
  const error = ref('')
  const edited = computed(() => content.value !== savedContent.value)
  holdEdits(() => edited.value)
  /** Of the saved content; null while there is no file. */
  let revision: string | null = null

  const work = workInScope()
  const closed = new AbortController()
  onScopeDispose(() => closed.abort())

  const options = () => ({ work, signal: AbortSignal.any([closed.signal, AbortSignal.timeout(TIMEOUT)]) })

  /** Takes the stored text in place of whatever was typed. False when it couldn't. */
  async function load() {
    if (loading.value || saving.value) return false
    loading.value = true
    error.value = ''
    try {
      const stored = await ask(personalizationApi.read, { document: name }, options())
      content.value = savedContent.value = stored.content
      revision = stored.revision
      return (loaded.value = true)
    } catch {
      error.value = '读取失败，请重试'
      return false
    } finally {
      loading.value = false
    }
  }

  /** What is typed meanwhile stays as an edit. */
  async function write(text: string) {
    saving.value = true
    try {
      const written = { document: name, content: text, revision: revision ?? undefined }
      const stored = await ask(personalizationApi.write, written, options())
      savedContent.value = text
      revision = stored.revision
    } finally {
      saving.value = false
    }
  }

  async function save() {
    if (!loaded.value || loading.value || saving.value || !edited.value) return
    error.value = ''
    await write(content.value).catch(({ status }: StatusError) => {
      error.value = status === 409 ? '内容已被其他窗口修改，请重新加载后再保存' : '保存失败，请重试'
    })
  }

  /** Empties it, whatever it holds by now. */
  async function clear() {
    if (!(await load())) throw failure('读取失败，请重试', 502)
    await write('')
    content.value = ''
  }

  return reactive({
    content,
    loaded,
    loading,
    saving,
    error,
    edited,
    closed: closed.signal,
    load,
    save,
    clear,
  })
}
