/*
 * Gathers a director state and its operations into one reactive object for the editor. Reads
 * unwrap the refs of the state and store, while writes to stage fields go through the state's
 * updateStage. Requests that may reject are wrapped here, so the editor needs no error handling of
 * its own for them.
 */
import { computed, reactive, type Ref } from 'vue'
import type { MannequinRequest } from '#director-document/edits/mannequins'
import type { StageRecord } from '#director-document/schema/stage'
import { translateUi } from '#renderer/i18n'
import type { DirectorState } from './director-state.ts'
import type { stageExports } from './exports.ts'
import type { imports } from './imports.ts'
import type { planEdits } from './plan-edits.ts'
import type { sceneEdits } from './scene-edits.ts'
import type { shareLink } from './share-link.ts'

/**
 * What the five factories return is merged, so a function added to one of them reaches the host
 * through the spread without being listed here.
 */
export type DirectorOperations = ReturnType<typeof sceneEdits> &
  ReturnType<typeof planEdits> &
  ReturnType<typeof imports> &
  ReturnType<typeof stageExports> &
  ReturnType<typeof shareLink>

/**
 * All that passes between a node and its editor, which owns no data: values to read, six to write as well (`anchors`,
 * `lighting`, `sceneSettings`, `aspectRatio`, `aiMode`, `selectedObjectId`), and what the editor may ask for. None of
 * the requests fails; the user is told instead.
 */
export type EditorHost = ReturnType<typeof createEditorHost>

/**
 * The operations are spread first, so that the wrapped versions of addMannequin, exportVideo and
 * exportImage further down replace the raw ones. Moving the spread to the end would let their
 * rejections through to the editor.
 */
export function createEditorHost(state: DirectorState, operations: DirectorOperations) {
  const { store, data, surroundings, report } = state
  // A writable view of one stage field. Setting aspectRatio to '16:9' sends { aspectRatio: '16:9'
  // } to updateStage, and the getter goes on showing the stored value until the store changes. A
  // write refused because the stage is busy is therefore reported, and the old value stays
  // visible.
  const inStage = <Value>(field: keyof StageRecord, shown: Readonly<Ref<Value>>) =>
    computed({
      get: () => shown.value,
      set: value => void state.updateStage({ [field]: value }).catch(report),
    })
  const exportFailed = (error: unknown) => report(error, '导出失败，请重试')
  // Clearing this flag also ends the editor session's heartbeat and lets the card's preview be
  // drawn again, since both watch it.
  const close = () => void (state.editorOpen.value = false)

  // what the refs hold is handed on as it is, not made reactive
  return reactive({
    ...operations,
    scene: store.scene,
    plans: store.plans,
    /** The selected plan. */
    result: store.selectedPlan,
    selectedPlanId: computed(() => data.selectedPlanId ?? ''),
    documentLoading: store.modelLoading,
    documentUnavailable: computed(() => store.modelError.value !== ''),
    tasks: state.tasks,
    addingMannequin: state.busy,
    exportingVideo: state.exportingVideo,
    exportingImage: state.exportingImage,
    exportProgress: state.exportProgress,
    panoramaName: computed(() => (store.stage.value.panorama ? translateUi('全景背景') : '')),
    projectTitle: computed(() => data.projectTitle || translateUi('未命名导演场景')),
    canUndo: computed(() => store.undoStack.value.length > 0),
    canRedo: computed(() => store.redoStack.value.length > 0),
    externalAssets: state.registry.assets,
    aspect: state.aspect,
    look: state.look,

    anchors: store.anchors,
    lighting: inStage('lighting', state.lighting),
    sceneSettings: inStage('sceneSettings', state.settings),
    aspectRatio: inStage('aspectRatio', state.aspectRatio),
    aiMode: state.aiMode,
    selectedObjectId: state.selectedObjectId,

    close,
    save: state.saved,
    delete: surroundings.remove,
    create() {
      surroundings.addSibling()
      close()
    },
    // Writing the id is enough: the state's watcher then switches the mode to animation, or
    // remembers the plan that was left.
    selectPlan: (planId: string) => void (data.selectedPlanId = planId),
    showLastPlan: state.showLastPlan,
    // A rejection becomes undefined, and nothing is reported at this point.
    addMannequin: (request?: MannequinRequest) => operations.addMannequin(request).catch(() => undefined),
    // This catches what is thrown before the export's own error handling begins, such as the
    // refusal while the stage is busy. A render that fails later resolves with ok: false and has
    // had its message by then.
    exportVideo: (...request: Parameters<DirectorOperations['exportVideo']>) =>
      operations.exportVideo(...request).catch(exportFailed),
    exportImage: (...request: Parameters<DirectorOperations['exportImage']>) =>
      operations.exportImage(...request).catch(exportFailed),
  })
}
