/*
 * Holds the state of the preset library: the open tab, the search and the number of columns. Tab
 * and columns live in local storage; the search starts empty each time. The presets shown follow
 * from the tab's list and the search.
 */
import { useLocalStorage } from '@vueuse/core'
import { computed, ref } from 'vue'
import { officialPromptPresets } from './official-presets.ts'
import { listMinePromptPresets, recentPromptPresets, type PromptPreset } from './prompt-presets.ts'

type Tab = { value: string; label: string; empty?: string; list: () => PromptPreset[] }

export const presetTabs: readonly Tab[] = [
  { value: 'mine', label: '我的提示词库', empty: '暂无我的提示词预设', list: listMinePromptPresets },
  { value: 'official', label: '官方提示词库', list: officialPromptPresets },
  { value: 'recent', label: '最近使用', empty: '暂无最近使用的提示词预设', list: recentPromptPresets },
]

/** What the library shows, and how; the next opening begins the same way. */
export function usePresetList() {
  const storedTab = useLocalStorage('quorvex.promptPresets.tab', 'official', { flush: 'sync' })
  const storedColumns = useLocalStorage('quorvex.promptPresets.columns', '6', { flush: 'sync' })
  // An unknown stored tab falls back to the second one, the official library, so the order of
  // `presetTabs` matters here.
  const tab = computed(() => presetTabs.find(({ value }) => value === storedTab.value) ?? presetTabs[1]!)
  const search = ref('')
  const wanted = computed(() => search.value.trim().toLowerCase())
  const changes = ref(0)

  return {
    tab,
    search,
    choose: (value: string) => (storedTab.value = value),
    columns: computed({
      // Stored text may be anything: "20" gives 8, "2" gives 4, and "abc" or "0" gives 6.
      get: () => Math.min(8, Math.max(4, Math.round(Number(storedColumns.value)) || 6)),
      set: count => (storedColumns.value = String(count)),
    }),
    presets: computed(() => {
      // Reading the counter ties the list to it, so reread() makes it load again after presets
      // were changed.
      void changes.value
      return tab.value
        .list()
        .filter(({ title, prompt }) => `${title}\n${prompt}`.toLowerCase().includes(wanted.value))
    }),
    /** A translation key. */
    emptyText: computed(() => (!wanted.value && tab.value.empty) || '没有找到匹配的提示词预设'),
    reread: () => changes.value++,
  }
}
