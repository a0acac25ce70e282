/*
 * Assembles everything one director node needs: shared state, the operations on its scene, plans,
 * files, exports and links, the card preview, the editor session and the host for the editor. All
 * parts are built once around the same state object, and the open editor's store is reached
 * through a ref that is read at the time of use. Opening the editor reloads the document first and
 * then fetches what lies around it. The hooks let the canvas wait for pending saves, and they
 * throw to refuse an action.
 */
import { shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { copyJson } from '#director-document/records'
import { readDirectorAssetIndex } from '#renderer/director/document/director-client'
import type { EditorStore } from '#renderer/director/editor/store/editor-store'
import { assertFree } from '#renderer/director/tools/director-tool'
import { translateUi } from '#renderer/i18n'
import { areOthersAtWork } from '#renderer/keys'
import { useCardPreview } from './card-preview.ts'
import { useDirectorState } from './director-state.ts'
import type { DirectorSurroundings } from './director-surroundings.ts'
import { createEditorHost } from './editor-host.ts'
import { useEditorSession } from './editor-session.ts'
import { stageExports } from './exports.ts'
import { imports } from './imports.ts'
import { planEdits } from './plan-edits.ts'
import { sceneEdits } from './scene-edits.ts'
import { shareLink } from './share-link.ts'

export type Director = ReturnType<typeof useDirector>

/** One stage, for as long as its node is drawn. */
export function useDirector(surroundings: DirectorSurroundings) {
  const state = useDirectorState(surroundings)
  const { nodeId, data, store, registry } = state
  /** The editor enters its store here while it is open. */
  const editor = shallowRef<EditorStore>()
  // The editor doesn't exist yet at this point, so planEdits gets a function to look it up and not
  // its value. The same object is given to the host below, which thus works with the very
  // functions returned here.
  const operations = {
    ...sceneEdits(state),
    ...planEdits(state, () => editor.value),
    ...imports(state),
    ...stageExports(state),
    ...shareLink(state),
  }

  // A plain variable, not a ref: the session's function reads it afresh at each call, and
  // openEditor sets it.
  let assetIndexRevision = ''
  const session = useEditorSession(state, () => ({
    mode: state.aiMode.value,
    selectedPlanId: data.selectedPlanId ?? '',
    selectedObjectIds: state.selectedObjectIds.value,
    editor: editor.value?.getContext() ?? null,
    assetIndexRevision,
    externalAssetIndexRevision: registry.revision.value,
    durableJobs: operations.durableJobs.value.map(({ id, type, state, progress }) => ({
      id,
      type,
      state,
      progress,
    })),
  }))

  return {
    ...state,
    ...operations,
    ...useCardPreview(state),
    editor,
    session,
    host: createEditorHost(state, operations),

    /** It stays closed while the document can't be had. */
    async openEditor() {
      await state.reload()
      // The three run side by side. If one of them rejects, openEditor rejects as well and the
      // lines that open the editor aren't reached.
      const [index] = await Promise.all([
        readDirectorAssetIndex(nodeId),
        registry.read(),
        operations.refreshDirectorJobs(),
      ])
      assetIndexRevision = index?.revision ?? ''
      // The node may have been disposed of during the waits above, hence the check at the very
      // end.
      state.editorOpen.value = !state.isDisposed() && !store.modelError.value
    },

    /** What the canvas asks before it saves, deletes or copies the node. */
    hooks: {
      // Saves first and then decides. A reload is refused during an export or a run, a close
      // during an export alone; without a reason nothing is refused.
      async save(reason?: 'reload' | 'close') {
        await state.saved()
        if (reason === 'reload' && (state.exporting.value || state.running.value))
          throw failure('导演台正在生成或导出，请完成后再刷新节点', 409)
        if (reason === 'close' && state.exporting.value)
          throw failure('节点正在处理任务，请等它完成或先取消。', 409)
      },
      // Doesn't wait for a save. The editor is checked for work in progress only when others are
      // at work too.
      delete() {
        if (state.exporting.value) throw failure('正在导出，请完成后再删除导演节点', 409)
        if (areOthersAtWork()) assertFree(editor.value)
      },
      async copy() {
        await state.saved()
        // Checked after the save, so that an error the save leaves behind stops the copy as well.
        if (store.modelError.value)
          throw failure(msg`导演台当前无法复制：${translateUi(store.modelError.value)}`, 409)
        // A copy of the JSON, so later edits of this node don't reach the new one. The anchors
        // come from the store's own list and override those in the model document.
        const modelSnapshot = copyJson({ ...store.modelDocument.value, anchors: store.anchors.value })
        return { modelPath: undefined, modelSnapshot, directorActivity: [] }
      },
    },
  }
}
