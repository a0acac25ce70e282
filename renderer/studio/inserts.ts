import { shallowRef } from 'vue'
import { t } from '#renderer/i18n'
import type { PendingCanvasInsert } from '#renderer/page'
import { getWorkspaceScope, type WorkspaceScope } from '#renderer/scope'
import type { PlayKey } from './play-templates.ts'

type Entry = WorkspaceScope & { insert: PendingCanvasInsert }
export type Inserts = ReturnType<typeof createInserts>

/** What the studio hands to the canvases: each project's canvas takes its own, one by one. */
export function createInserts() {
  const entries = shallowRef<Entry[]>([])
  const matches = (entry: Entry, { owner, project }: WorkspaceScope, id = entry.insert.id) =>
    entry.owner === owner && entry.project === project && entry.insert.id === id

  function add(insert: PendingCanvasInsert, scope = getWorkspaceScope()) {
    if (entries.value.some(entry => matches(entry, scope, insert.id))) return
    entries.value = [...entries.value, { ...scope, insert }]
  }

  return {
    add,
    addPlayPrompt(key: PlayKey) {
      const text = t(`shell.play.${key}.prompt`)
      add({ id: `play-${key}-${Date.now()}`, kind: 'text', label: '画布起点', text })
    },
    /** The next one for a project's canvas. */
    next: (scope: WorkspaceScope) => entries.value.find(entry => matches(entry, scope))?.insert,
    /** The canvas has placed it and saved. */
    acknowledge(id: string, scope: WorkspaceScope) {
      entries.value = entries.value.filter(entry => !matches(entry, scope, id))
    },
  }
}
