/*
 * Keeps a project's tabs and dock layout in the settings-backed storage, under a key made from its
 * directory. A restore waits for the dock, opens the recorded tabs one after another and only then
 * applies the layout, which is taken only if its panels are exactly the open tabs. Saving starts
 * after that, so a half-restored set can't overwrite the record.
 */
import { useDebounceFn } from '@vueuse/core'
import type { SerializedDockview } from 'dockview-vue'
import { onScopeDispose, watch } from 'vue'
import { settingsBackedStorage } from '#renderer/app-settings'
import { showDocumentError } from '#renderer/documents/document-error'
import type { DocumentScope } from '#renderer/documents/document-scope'
import { recordOf, type DocumentTabs, type TabRecord } from './document-tabs.ts'

type DocumentLayoutRecord = { layout?: SerializedDockview; tabs?: TabRecord[] }

const SAVE_AFTER_MS = 250

/** Each project finds its tabs, splits and sizes as they were left. */
export function useStoredLayout({ directory, signal }: DocumentScope, tabs: DocumentTabs) {
  const key = `quorvex:documentLayout:${directory}`
  const records = () => tabs.all().map(recordOf)
  let isRestored = false

  function save() {
    if (!isRestored || signal.aborted) return
    const record = JSON.stringify({ layout: tabs.dock.value!.toJSON(), tabs: records() })
    // Both the watch and the layout event lead here, often with nothing new to write.
    if (record !== settingsBackedStorage.getItem(key)) settingsBackedStorage.setItem(key, record)
  }

  async function restore() {
    await tabs.waitForDock()
    const stored = read(key)
    const earlier = Array.isArray(stored.tabs) ? stored.tabs : []
    // `how` carries the old id, by which the layout's panels find their tabs again.
    for (const { selection, ...how } of earlier)
      await tabs.openSelection(selection, { ...how, behind: true }).catch(() => {
        // its file has gone since
        const document = tabs.get(how.id)?.document
        // Unsaved text keeps its tab, even if the document has an error.
        if (document?.context.error && !document.context.dirty) tabs.drop(document)
      })
    try {
      if (stored.layout && !signal.aborted)
        stayInFront(tabs, earlier[0]?.id, () => applyLayout(tabs, stored.layout!))
    } finally {
      // Reached even if the layout can't be applied, so later changes are still saved. If the dock
      // never comes, it is not reached, and the record stays untouched.
      isRestored = true
      tabs.dock.value!.onDidLayoutChange(useDebounceFn(save, SAVE_AFTER_MS))
      save()
    }
  }

  // The dock knows nothing of `preview` or the viewer, so its layout event alone would miss
  // changes to them.
  watch(() => JSON.stringify(records()), save)
  onScopeDispose(() => (isRestored = false))
  return { restored: restore().catch(showDocumentError), save }
}

/** Whoever has opened a document while the tabs came back, or writes in the first of them, goes on there. */
function stayInFront(tabs: DocumentTabs, first: string | undefined, change: () => void) {
  // Tab and focus are noted before the change, which may move both.
  const front = tabs.active.value
  const { activeElement } = document
  const isWriting = activeElement instanceof HTMLElement && activeElement.closest('.ext-view') !== null
  change()
  // If tab `a` was stored first and `b` is now in front, `b` returns to the front. If `a` is in
  // front and nobody writes, the layout's own choice stands.
  if (front && (isWriting || front.id !== first)) tabs.panelOf(front)?.api.setActive()
  if (isWriting) activeElement.focus()
}

/** Only a layout of exactly the open tabs. Their views stay as they are. */
export function applyLayout(tabs: DocumentTabs, layout: SerializedDockview) {
  const ids = Object.keys(layout.panels)
  // Ids are unique on both sides, so equal counts and no unknown id mean the same set.
  if (!ids.length || ids.length !== tabs.all().length || !ids.every(tabs.get)) return
  // A label may have changed since the layout was stored.
  for (const id of ids) layout.panels[id]!.title = tabs.get(id)!.document.context.resource.label
  tabs.dock.value!.fromJSON(layout, { reuseExistingPanels: true })
}

function read(key: string): DocumentLayoutRecord {
  try {
    // `Object` turns a stored `null` into an empty object, so that reading its fields can't throw.
    return Object(JSON.parse(settingsBackedStorage.getItem(key) ?? '{}'))
  } catch {
    return {}
  }
}
