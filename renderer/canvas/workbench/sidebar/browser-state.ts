import { reactive, ref } from 'vue'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import type { NodeFilter } from './node-entries.ts'

/** What the user looks for, and the groups that are folded in the list. Kept while the list is closed. */
export const browserState = perCanvas('nodeBrowser', () => ({
  filter: reactive<NodeFilter>({ text: '', kind: '', rating: 0 }),
  folded: reactive(new Set<string>()),
  /** The user has asked to search, and the field is yet to take the keyboard. */
  wantsSearch: ref(false),
}))
