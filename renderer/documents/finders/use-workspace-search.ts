/*
 * Holds the state of project-wide search and replace. A search fills the results file by file, the
 * preview must be on before a replacement runs, and what was written is kept for undo. Searching
 * and replacing exclude each other through two refs that also serve as locks. Both replace and
 * undo write through writeAll, and replaceFile refuses a file whose text is no longer the expected
 * one.
 */
import { computed, onScopeDispose, ref, shallowReactive, shallowRef, watch } from 'vue'
import { msg, type Message } from '#contracts/i18n/message'
import { documentErrorText } from '#renderer/documents/document-error'
import { literalSpans, replaceMatches, spansBeside } from '#renderer/documents/literal-matches'
import type { DocumentSelection } from '#renderer/documents/resources'
import { useDocumentWorkspace } from '#renderer/documents/use-document-workspace'
import { listFileExtensions, textFileSuffixes } from '#renderer/documents/viewers/extension-list'
import { searchFiles, type SearchFileResult } from './search-files.ts'

type TickedFile = SearchFileResult & {
  /** The node that keeps its text there. */
  node?: DocumentSelection
  /**
   * Ticked files are the ones that replace() writes.
   */
  selected: boolean
  error?: string
  /** Its text since it was replaced. */
  saved?: string
}

const MOST_FAILURES = 5

/** Finds a text in the project's files, and replaces it in those that the user ticks. */
export function useWorkspaceSearch() {
  const { scope, project, replaceFile } = useDocumentWorkspace()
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
  /** By the last replacement. They outlive its search. */
  const replaced = shallowRef<TickedFile[]>([])

  function cancel() {
    if (searching.value) status.value = msg`搜索已取消；以下为已找到的部分结果。`
    // The controller is dropped at once, so a new search may start before the cancelled one has
    // wound up.
    searching.value?.abort()
    searching.value = undefined
  }

  function clear() {
    cancel()
    // A running replacement finishes its current file and then stops; an idle one stays undefined.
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
    // Keeps hold of this search's own counts, since clear() takes them out of the ref.
    const counted = counts.value
    status.value = msg`正在搜索磁盘文件…`
    try {
      // Must be awaited before textFileSuffixes() is asked below.
      await listFileExtensions()
      const { entries } = await scope.files.list('', signal)
      const canvases = await project.findCanvases(entries, signal)
      const nodes = await project.findNodeTexts(entries, signal, canvases)
      // a canvas's file is no text: its matches would hide those of texts, and can't be replaced
      const texts = entries.filter(({ path }) => !canvases.has(path))
      const paths = new Set(entries.map(({ path }) => path))
      const limit = await searchFiles(scope.files, texts, {
        ...{ query: query.value, caseSensitive: caseSensitive.value, suffixes: textFileSuffixes(), signal },
        isThere: path => paths.has(path),
        onRead(found) {
          counted.read++
          if (!found) return
          // A file whose matches all touch addresses has nothing to replace, so it starts
          // unticked.
          const selected = found.replaceable > 0
          // Reactive on its own, so that ticking a file or setting its error updates the view and
          // `ticked`.
          results.push(shallowReactive({ ...found, node: nodes.get(found.path), selected }))
        },
        onTooLarge: () => counted.tooLarge++,
        onFailed(path, error) {
          // Every failure is counted, but only the first five are listed.
          if (counted.failed++ < MOST_FAILURES) failures.value.push(`${path}: ${documentErrorText(error)}`)
        },
      })
      // A cancelled search must not write its closing status over that of cancel() or of a newer
      // search.
      signal.throwIfAborted()
      status.value =
        limit ??
        (counted.failed ? msg`搜索结束，部分文件读取失败；上方显示前 5 项失败原因。` : msg`搜索完成。`)
    } catch (error) {
      // Returns before `searching` is reset below, because by now it may hold the controller of a
      // newer search.
      if (signal.aborted) return
      status.value = msg`搜索未完成：${documentErrorText(error)}。以下为已找到的部分结果。`
    }
    searching.value = undefined
  }

  /** File by file: one that fails keeps its text, and the others go on. */
  async function writeAll(files: readonly TickedFile[], write: (file: TickedFile) => Promise<void>) {
    // Works on a copy: write() unticks files, which changes `ticked` while the loop runs.
    const [written, waiting] = [[] as TickedFile[], [...files]]
    replacing.value = 'running'
    while (waiting.length && replacing.value === 'running') {
      const file = waiting.shift()!
      try {
        await write(file)
        file.error = ''
        written.push(file)
      } catch (error) {
        file.error = documentErrorText(error)
      }
    }
    replacing.value = undefined
    preview.value = false
    // The rest includes files that failed and those not reached after a stop.
    return { written, rest: files.length - written.length }
  }

  async function replace() {
    if (replacing.value || !preview.value) return
    const { written, rest } = await writeAll(ticked.value, async file => {
      // Searched anew, because the matches kept for display are limited in number and may not be
      // all.
      const found = literalSpans(file.text, query.value, caseSensitive.value)
      const matches = [...spansBeside(found, file.addresses)]
      const text = replaceMatches({ text: file.text, matches }, replacement.value)
      // Where the replacement equals what it replaces, nothing is written, yet the file counts as
      // done.
      if (text !== file.text) await replaceFile(file.path, file.text, text)
      Object.assign(file, { saved: text, selected: false })
    })
    // If no file was written, the previous replacement can still be undone.
    if (written.length) replaced.value = written
    // clear() may have run meanwhile; without counts there is no search left to report on.
    if (!counts.value) return
    const places = written.reduce((sum, { replaceable }) => sum + replaceable, 0)
    status.value = msg`已替换 ${written.length} 个文件中的 ${places} 处，${rest} 个文件未替换。`
  }

  /** Takes the last replacement back, but for files that have changed since. */
  async function undo() {
    if (replacing.value) return
    const { written, rest } = await writeAll(replaced.value, async file => {
      // The reverse of replace(): the saved text is expected on disk, and the searched text is put
      // back. If the file has changed, replaceFile rejects and it keeps its newer text.
      if (file.saved !== file.text) await replaceFile(file.path, file.saved!, file.text)
      Object.assign(file, { saved: undefined, selected: true })
    })
    // Files that couldn't be restored stay in the list, so undo can be tried on them again.
    replaced.value = replaced.value.filter(file => !written.includes(file))
    status.value = msg`已恢复 ${written.length} 个文件，${rest} 个文件未恢复。`
  }

  // Runs synchronously, because replace() searches with the current query: old results must be
  // gone before it can be called with a new one.
  watch([query, caseSensitive], clear, { flush: 'sync' })
  // Another replacement text needs a new preview before it can be written.
  watch(replacement, () => (preview.value = false))
  onScopeDispose(clear)

  return {
    ...{ query, replacement, caseSensitive, results, ticked, replaced, counts, failures, status },
    ...{ searching, replacing, preview, search, cancel, clear, replace, undo },
  }
}
