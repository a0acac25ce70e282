import { computed } from 'vue'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

const MOST_NODES = 20

/** Lights show what one works on. With many nodes selected they would say nothing, and slow down every frame. */
export const hasRoomForLights = perCanvas('edgeLights', ({ userSelectionActive, getSelectedNodes }) =>
  computed(() => !userSelectionActive.value && getSelectedNodes.value.length <= MOST_NODES),
)
