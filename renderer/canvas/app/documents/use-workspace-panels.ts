/*
 * Keeps which panel is in view, and lets the latest request win when switches overlap. Going to
 * the documents waits for their component; going back to the canvas shows it first and saves the
 * documents behind it. A locate event that arrives under the documents brings the canvas back and
 * is then sent again.
 */
import { useEventListener } from '@vueuse/core'
import { nextTick, ref, shallowRef, type Component } from 'vue'
import type { WorkspacePanel } from '#renderer/canvas/app/agent/control/workspace-panels'
import { loadDocumentWorkspace, type DocumentWorkspace } from '#renderer/documents'
import { showErrorToast } from '#renderer/kit'
import { tellPage } from '#renderer/page'

const LOCATE_EVENT = 'quor-canvas-locate-node'

/** A project shows its canvases or its documents. The documents load when they are first needed, and stay from then on. */
export function useWorkspacePanels(documents: () => DocumentWorkspace | undefined) {
  const panel = ref<WorkspacePanel>('canvas')
  const view = shallowRef<Component>()
  // Runs ahead of `panel` while the documents load. If the canvas is asked for meanwhile, that
  // call returns true at once, and the waiting switch to the documents finds `wanted` changed and
  // gives false.
  let wanted = panel.value

  const load = async () => void (view.value ??= await loadDocumentWorkspace())

  async function switchWorkspacePanel(to: WorkspacePanel) {
    wanted = to
    if (to === panel.value) return true
    try {
      if (to === 'document') await load()
    } catch (error) {
      showErrorToast(error, '文档面板无法打开')
    }
    // After a failed load `view` is still empty, so the panel stays as it was.
    if (wanted !== to || !view.value) return false
    panel.value = to
    // Callers go on only once the new panel is rendered, as the locate listener below needs.
    await nextTick()
    // Not awaited: the switch counts as done even if this save fails later, which then shows as a
    // toast.
    if (to === 'canvas')
      documents()
        ?.flushSave()
        .catch(error => showErrorToast(error, '文本保存失败'))
    return true
  }

  // only the canvas in view hears it
  useEventListener(window, LOCATE_EVENT as 'x', async ({ detail }: CustomEvent) => {
    if (panel.value === 'document' && (await switchWorkspacePanel('canvas'))) tellPage(LOCATE_EVENT, detail)
  })

  return { view, current: () => panel.value, switchTo: switchWorkspacePanel, load, documents }
}
