import { shallowRef } from 'vue'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

/** A node that can be chosen; one that is already can be let go. */
export type ReferenceChoice = { chosen: boolean; toggle: () => void }

/** The user points at nodes whose results another node is to use. */
export type ReferencePick = {
  /** Who asks. */
  nodeId: string
  choices: ReadonlyMap<string, ReferenceChoice>
}

/** One at a time for each canvas; nothing while nobody picks. */
export const referencePick = perCanvas('referencePick', () => shallowRef<ReferencePick>())
