import { clamp, useElementSize } from '@vueuse/core'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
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
  const workspace = shallowRef<HTMLElement>()
  const { width } = useElementSize(workspace, undefined, { box: 'border-box' })
  const room = () => (width.value || innerWidth) - STAGE_ROOM
  const chosen = reactive({ left: storedWidth('left'), right: storedWidth('right') })

  const layout = reactive({
    workspace,
    /** As chosen. Where the window has become too small for that, both panels give way. */
    widths: computed((): typeof chosen => {
      const taken = (layout.leftPage ? chosen.left : 0) + (layout.rightOpen ? chosen.right : 0)
      const share = Math.min(1, room() / taken)
      return { left: bounded('left', chosen.left * share), right: bounded('right', chosen.right * share) }
    }),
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
      const { left, right } = Object.assign(chosen, layout.widths)
      const other = side === 'left' ? layout.rightOpen && right : layout.leftPage && left
      chosen[side] = bounded(side, Math.min(room() - (other || 0), wanted))
      remember(storageKey('left'), String(chosen.left))
      remember(storageKey('right'), String(chosen.right))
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

const bounded = (side: PanelSide, width: number) =>
  Math.round(clamp(width, panelWidths[side].least, panelWidths[side].most))
const storedWidth = (side: PanelSide) => Number(recall(storageKey(side))) || panelWidths[side].usual
