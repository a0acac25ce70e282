import { reactive, ref, shallowRef, watch } from 'vue'
import type { MannequinJoint } from '#director-document/schema/mannequin'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { recall, remember } from '#renderer/page'
import type { EditorState } from './editor-state.ts'

export type EditorLayout = ReturnType<typeof useLayout>
export type PanelSide = 'left' | 'right'
export type LeftPage = 'scene' | 'actors' | 'cameras' | 'ratio' | 'library'

export const panelWidths = {
  left: { usual: 280, least: 220, most: 480 },
  right: { usual: 240, least: 220, most: 420 },
}
/** What the panels leave to the stage, where the window allows. */
const STAGE_ROOM = 360
const storageKey = (side: PanelSide) => `quorvex.director.${side}Width`

/** Which panels are open, on what, and how wide. */
export function useLayout(host: EditorHost, state: EditorState) {
  const layout = reactive({
    workspace: shallowRef<HTMLElement>(),
    widths: { left: storedWidth('left'), right: storedWidth('right') },
    /** Nothing while the left panel is folded away. */
    leftPage: ref<LeftPage>(),
    rightOpen: host.aiMode === 'scene',
    rightTab: ref<'properties' | 'assistant'>('properties'),
    /** Tab and joint stay when another mannequin is selected. */
    objectTab: ref<'properties' | 'pose'>('properties'),
    joint: ref<MannequinJoint>('head'),
    compositionGuide: false,
    /** The inspector's name field takes the focus, and turns this off. */
    renaming: false,

    setWidth(side: PanelSide, wanted: number) {
      const { least, most } = panelWidths[side]
      const other = layout.widths[side === 'left' ? 'right' : 'left']
      const available = (layout.workspace?.clientWidth || innerWidth) - other - STAGE_ROOM
      layout.widths[side] = Math.round(Math.max(least, Math.min(most, available, wanted)))
      remember(storageKey(side), String(layout.widths[side]))
    },

    showRight(tab: 'properties' | 'assistant') {
      layout.rightOpen = true
      layout.rightTab = tab
    },

    /** With nothing selected, the properties are the scene's. */
    clearSelection() {
      host.selectedObjectId = state.activeAnchorId = ''
      layout.rightTab = 'properties'
    },
  })

  // at once, so that whoever changes the mode can open the panel again
  watch(
    () => host.aiMode,
    mode => (layout.rightOpen = mode === 'scene'),
    { flush: 'sync' },
  )
  watch(
    () => state.recording,
    on => on && layout.showRight('properties'),
  )
  watch(
    () => state.running,
    running => running && layout.showRight('assistant'),
  )
  watch(
    () => host.selectedObjectId,
    () => state.running || (layout.rightTab = 'properties'),
  )
  return layout
}

const storedWidth = (side: PanelSide) => Number(recall(storageKey(side))) || panelWidths[side].usual
