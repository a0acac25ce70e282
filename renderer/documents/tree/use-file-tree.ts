/*
 * Holds a project's file listing together with the view state that decides which of its rows show.
 * refresh reads the files, then the canvases and what belongs to their nodes, and publishes the
 * result in one assignment, from which entries and rows are recomputed. The nodes of an unfolded
 * canvas are read separately by loadNodes, into view.nodeLists. Both kinds of reading hang on the
 * controller in load, so a new refresh also drops node lists still on their way.
 */
import { until } from '@vueuse/core'
import { computed, onScopeDispose, reactive, ref, shallowReactive, shallowRef, watch } from 'vue'
import { intlLocale } from '#contracts/i18n/languages'
import { msg } from '#contracts/i18n/message'
import { pause } from '#contracts/pause'
import { isAppFile } from '#contracts/workspace/project-layout'
import { isInternalAssetPath, rebasePath } from '#contracts/workspace/workspace-path'
import { settingsBackedStorage } from '#renderer/app-settings'
import { documentErrorText } from '#renderer/documents/document-error'
import { useDocumentWorkspace } from '#renderer/documents/use-document-workspace'
import { onNameChange, type WorkspaceFileEntry } from '#renderer/files'
import { currentMessageLanguage, translateUi } from '#renderer/i18n'
import { entryKey, foldersAbove, treeEntries, type FileTreeEntry } from './tree-entries.ts'
import { sectionOf, treeRows, type NodeList, type SectionId } from './tree-rows.ts'

export type FileTree = ReturnType<typeof useFileTree>

const GRID_KEY = 'quorvex:documentTreeGrid'
/** Files come in handfuls. */
const NEWS_MS = 200

/** The project's files, and how much of them the user has unfolded. */
export function useFileTree() {
  const { scope, project, isActive } = useDocumentWorkspace()
  const { files, host } = scope
  /** Nothing until they have been read. They stay while they are read anew. */
  const listing = shallowRef<{ listed: WorkspaceFileEntry[]; entries: FileTreeEntry[] }>()
  const loading = ref(false)
  const notice = ref('')
  const view = shallowReactive({
    filter: '',
    expanded: reactive(new Set<string>()),
    collapsed: reactive(new Set<SectionId>()),
    showAll: reactive(new Set<SectionId>()),
    nodeLists: shallowReactive(new Map<string, NodeList>()),
    grid: settingsBackedStorage.getItem(GRID_KEY) === '1',
  })
  watch(
    () => view.grid,
    grid => settingsBackedStorage.setItem(GRID_KEY, grid ? '1' : '0'),
  )
  const failedThumbnails = reactive(new Set<string>())
  const entries = computed(() => listing.value?.entries ?? [])
  let load = new AbortController()

  async function refresh() {
    load.abort()
    if (!isActive()) return
    const { signal } = (load = new AbortController())
    loading.value = true
    notice.value = ''
    try {
      const listed = (await files.list('', signal)).entries
      const canvases = await project.findCanvases(listed, signal)
      const nodeTexts = await project.findNodeTexts(listed, signal, canvases)
      const named = await project.nameByNodes(listed, signal, canvases)
      // Checked once more before anything is published, as an abort may have come without making
      // the last call fail; an outdated reading would otherwise overwrite a newer one.
      signal.throwIfAborted()
      // a node's text is listed under its canvas
      const shown = named.filter(entry => !isAppFile(entry) && !nodeTexts.has(entry.path))
      listing.value = { listed, entries: treeEntries(shown, canvases, intlLocale(currentMessageLanguage())) }
      failedThumbnails.clear()
      // The union also covers canvases that are gone. Folded ones lose their list too, so expand
      // reads them afresh.
      for (const path of new Set([...canvases, ...view.nodeLists.keys()]))
        if (canvases.has(path) && view.expanded.has(entryKey('canvas', path))) void loadNodes(path)
        else view.nodeLists.delete(path)
    } catch (error) {
      // An aborted reading leaves loading and notice alone, because a newer refresh may already
      // have set them for itself.
      if (signal.aborted) return
      listing.value = undefined
      notice.value = translateUi(
        msg`读取${translateUi('工作区')}失败：${documentErrorText(error)}。可重新展开目录或刷新重试。`,
      )
    }
    loading.value = false
  }

  let isDue = false
  /** For changes that others make: one reading shows all that come together, and ends none that somebody waits for. */
  async function refreshSoon() {
    if (isDue) return
    isDue = true
    await pause(NEWS_MS)
    // A reading under way is waited for rather than aborted. isDue falls before the new one
    // starts, so news that comes during that reading asks for another.
    await until(loading).toBe(false)
    isDue = false
    await refresh()
  }

  async function loadNodes(path: string) {
    // Taken once at the start: when refresh puts another controller into load, this signal is the
    // aborted one and the late list is dropped below.
    const { signal } = load
    // A list that is already there stays visible while it is read again; 'error' or nothing gives
    // way to 'loading'.
    if (!Array.isArray(view.nodeLists.get(path))) view.nodeLists.set(path, 'loading')
    const list = await host.listTextNodes(path, signal).then(
      nodes =>
        nodes.map(({ nodeId, label }): FileTreeEntry => {
          return { key: entryKey('node', path, nodeId), type: 'node', path, name: label, nodeId }
        }),
      () => 'error' as const,
    )
    if (!signal.aborted) view.nodeLists.set(path, list)
  }

  async function expand({ key, type, path }: FileTreeEntry, expanded: boolean) {
    if (!expanded) return void view.expanded.delete(key)
    view.expanded.add(key)
    // 'loading' and 'error' count as present, so unfolding again starts no second reading.
    if (type === 'canvas' && !view.nodeLists.has(path)) await loadNodes(path)
  }

  /** Unfolds all that hides a path. */
  function reveal(path: string) {
    const entry = entries.value.find(candidate => candidate.path === path)
    const section = (entry && sectionOf(entry)) ?? 'folders'
    view.filter = ''
    if (!isInternalAssetPath(path))
      for (const folder of foldersAbove(path)) view.expanded.add(entryKey('directory', folder))
    view.collapsed.delete(section)
    if (section.startsWith('assets')) view.collapsed.delete('assets')
    // rows is computed, so it already reflects the filter, folders and sections changed above. An
    // entry still absent is held back by its section's limit, which is why this check comes last.
    if (entry && !rows.value.some(({ key }) => key === entry.key)) view.showAll.add(section)
    return entry
  }

  /** What was unfolded stays so under its new name. */
  function followMove(from: string, to: string) {
    // Iterates over a copy: a key deleted and added again during the walk over the Set itself
    // would be visited again without end.
    for (const key of [...view.expanded]) {
      const [type, path] = JSON.parse(key)
      view.expanded.delete(key)
      view.expanded.add(entryKey(type, rebasePath(path, from, to)))
    }
  }

  const rows = computed(() => treeRows(entries.value, view))
  watch(isActive, refresh, { immediate: true })
  onNameChange(({ directory }) => directory === scope.directory && void refreshSoon())
  onScopeDispose(() => load.abort())

  return {
    listing,
    entries,
    rows,
    view,
    loading,
    notice,
    failedThumbnails,
    refresh,
    refreshSoon,
    loadNodes,
    expand,
    reveal,
    followMove,
  }
}
