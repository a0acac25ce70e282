import { computed, onScopeDispose, ref, shallowReactive, shallowRef, watch } from 'vue'
import { documentErrorText } from '#renderer/documents/document-error'
import { replaceMatches } from '#renderer/documents/literal-matches'
import { useDocumentWorkspace } from '#renderer/documents/use-document-workspace'
import { listFileExtensions, textFileSuffixes } from '#renderer/documents/viewers/extension-list'
import { msg, type Message } from '#renderer/i18n'
import { searchFiles, type SearchFileResult } from './search-files.ts'

type TickedFile = SearchFileResult & { selected: boolean; saved?: boolean; error?: string }

const MOST_FAILURES = 5

/** Finds a text in the project's files, and replaces it in those that the user ticks. */
export function useWorkspaceSearch() {
  const { scope, replaceFile } = useDocumentWorkspace()
  const query = ref('')
  const replacement = ref('')
  const caseSensitive = ref(false)
  const results = shallowReactive<TickedFile[]>([])
  /** Nothing before a search. */
  const counts = ref<{ read: number; tooLarge: number; failed: number }>()
  const failures = ref<string[]>([])
  const status = shallowRef<Message>()
  const searching = shallowRef<AbortController>()
  const replacing = ref<'running' | 'stopping'>()
  const preview = ref(false)
  const ticked = computed(() => results.filter(({ selected }) => selected))

  function cancel() {
    if (searching.value) status.value = msg`搜索已取消；以下为已找到的部分结果。`
    searching.value?.abort()
    searching.value = undefined
  }

  function clear() {
    cancel()
    replacing.value &&= 'stopping'
    results.length = failures.value.length = 0
    counts.value = status.value = undefined
    preview.value = false
  }

  async function search() {
    if (!query.value || searching.value || replacing.value) return
    clear()
    const { signal } = (searching.value = new AbortController())
    counts.value = { read: 0, tooLarge: 0, failed: 0 }
    const counted = counts.value
    status.value = msg`正在搜索磁盘文件…`
    try {
      await listFileExtensions()
      const limit = await searchFiles(scope.files, {
        ...{ query: query.value, caseSensitive: caseSensitive.value, suffixes: textFileSuffixes(), signal },
        onRead(found) {
          counted.read++
          if (found) results.push(shallowReactive({ ...found, selected: !found.truncated }))
        },
        onTooLarge: () => counted.tooLarge++,
        onFailed(path, error) {
          if (counted.failed++ < MOST_FAILURES) failures.value.push(`${path}: ${documentErrorText(error)}`)
        },
      })
      signal.throwIfAborted()
      status.value =
        limit ??
        (counted.failed ? msg`搜索结束，部分文件读取失败；上方显示前 5 项失败原因。` : msg`搜索完成。`)
    } catch (error) {
      if (signal.aborted) return
      status.value = msg`搜索未完成：${documentErrorText(error)}。以下为已找到的部分结果。`
    }
    searching.value = undefined
  }

  /** File by file: one that fails keeps its text, and the others go on. */
  async function replace() {
    if (replacing.value || !preview.value) return
    const waiting = [...ticked.value]
    let [done, failed] = [0, 0]
    replacing.value = 'running'
    while (waiting.length && replacing.value === 'running') {
      const file = waiting.shift()!
      const text = replaceMatches(file, replacement.value)
      try {
        if (text !== file.text) await replaceFile(file.path, file.text, text)
        Object.assign(file, { saved: true, selected: false, error: '' })
        done++
      } catch (error) {
        file.error = documentErrorText(error)
        failed++
      }
    }
    replacing.value = undefined
    preview.value = false
    if (!counts.value) return
    status.value = waiting.length
      ? msg`替换已停止：成功 ${done} 个文件，失败 ${failed} 个，未处理 ${waiting.length} 个。请重新搜索以刷新结果。`
      : msg`替换结束：成功 ${done} 个文件，失败 ${failed} 个。请重新搜索以刷新结果。`
  }

  watch([query, caseSensitive], clear, { flush: 'sync' })
  watch(replacement, () => (preview.value = false))
  onScopeDispose(clear)

  return {
    ...{ query, replacement, caseSensitive, results, ticked, counts, failures, status },
    ...{ searching, replacing, preview, search, cancel, clear, replace },
  }
}
