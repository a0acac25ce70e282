import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import { membersOf } from '#director-document/edits/assemblies'
import {
  directorModeSchema,
  isDirectorActivityActive,
  type DirectorActivity,
  type DirectorMode,
} from '#director-document/schema/activity'
import {
  aspectOf,
  aspectRatioSchema,
  defaultStageSettings,
  stageLightingFromScene,
} from '#director-document/schema/stage'
import type { StageLighting, StageRecord, StageSettings } from '#director-document/schema/stage'
import type { CommitOptions, Mutator } from '#renderer/director/document/document-types'
import { stableJson } from '#renderer/director/document/stable-json'
import { useDirectorDocument } from '#renderer/director/document/use-director-document'
import { showDirectorError } from '#renderer/director/errors'
import { resolveOwnView, resolvePlanViews } from '#renderer/director/stage/offscreen'
import type { StageLook } from '#renderer/director/stage/stage-types'
import { createAssetRegistry } from './asset-registry.ts'
import type { DirectorSurroundings } from './director-surroundings.ts'

export type DirectorState = ReturnType<typeof useDirectorState>

export const BUSY = '导演台正在生成或导出，请等待完成'

/** What all parts of a stage's node share: its document, how it is shown, and what is going on. */
export function useDirectorState(surroundings: DirectorSurroundings) {
  const { nodeId, data, files } = surroundings
  const lifetime = new AbortController()
  onScopeDispose(() => lifetime.abort(failure('导演节点已关闭，导出已停止', 409)))
  const isDisposed = () => lifetime.signal.aborted

  const registry = createAssetRegistry(surroundings)
  const store = useDirectorDocument({
    ...{ nodeId, data, files, isDisposed },
    adoptCopy: registry.adoptCopy,
    resolveViews(scene, requests, signal) {
      // only places count here, and a model or a panorama that is lost must not keep its object from being deleted
      const bound = JSON.stringify(
        requests.map(({ view, plan }) => [
          view.camera.tracking,
          plan?.tracks.map(({ objectId }) => objectId),
        ]),
      )
      const objectList = scene.objectList.filter(
        ({ objType, halvixId }) => objType !== 'external' || bound.includes(JSON.stringify(halvixId)),
      )
      return resolvePlanViews(
        { ...scene, objectList },
        requests,
        { resolveExternalAsset: registry.resolve },
        signal,
      )
    },
  })
  let loading = store.loadModel()

  const lighting = stableJson((): StageLighting => ({
    ...stageLightingFromScene(store.scene.value),
    ...store.stage.value.lighting,
  }))
  const settings = stableJson((): StageSettings => {
    const { sceneSettings, panorama } = store.stage.value
    return { ...defaultStageSettings, ...sceneSettings, panoramaUrl: panorama && files().url(panorama.url) }
  })
  const aspectRatio = computed(
    () => aspectRatioSchema.safeParse(store.stage.value.aspectRatio).data ?? '16:9',
  )
  const aspect = computed(() => aspectOf(aspectRatio.value))
  const look = computed((): StageLook => ({
    aspect: aspect.value,
    lighting: lighting.value,
    settings: settings.value,
    resolveExternalAsset: registry.resolve,
  }))

  const aiMode = computed<DirectorMode>({
    get: () =>
      directorModeSchema.safeParse(data.aiMode).data ?? (data.selectedPlanId ? 'animation' : 'scene'),
    set(mode) {
      data.aiMode = directorModeSchema.parse(mode)
      if (mode === 'scene') data.selectedPlanId = ''
    },
  })
  watch(
    store.selectedPlan,
    (plan, before) => {
      if (plan) data.aiMode = 'animation'
      else if (before) data.lastPlanId = before.id
    },
    { flush: 'sync', immediate: true },
  )

  const selectedObjectId = ref('')
  /** The assistant's runs. */
  const tasks = shallowRef<DirectorActivity[]>([])
  const busy = ref(false)
  const exportingVideo = ref(false)
  /** Empty, or which still is being made: an anchor's id, "animation-camera" or "download". */
  const exportingImage = ref('')
  const exporting = computed(() => exportingVideo.value || exportingImage.value !== '')
  const running = computed(() => tasks.value.some(isDirectorActivityActive))

  /** Edits, exports and runs exclude each other. Whoever comes second is refused, not queued. */
  function ensureDirectorReady(signal?: AbortSignal) {
    signal?.throwIfAborted()
    const error = store.modelError.value
    if (isDisposed() || store.modelLoading.value || error) throw failure(error || '导演台尚未就绪', 409)
    if (busy.value || exporting.value || running.value) throw failure(BUSY, 409)
  }

  /** Holds the busy flag for a piece of work, which then calls the store itself. */
  async function whileBusy<Result>(work: () => Promise<Result>, signal?: AbortSignal) {
    await loading
    ensureDirectorReady(signal)
    busy.value = true
    try {
      return await work()
    } finally {
      busy.value = false
    }
  }

  const report = (error: unknown, fallback = '物体修改失败') =>
    void (isDisposed() || showDirectorError(error, fallback))

  /** Whether the edit was made; if not, the user has been told. */
  async function commitDirectorEdit(
    mutate: Mutator,
    options: CommitOptions & { onFailure?(error: unknown): void } = {},
  ) {
    try {
      await whileBusy(() => store.commit(mutate, options), options.signal)
      return true
    } catch (error) {
      options.onFailure?.(error)
      report(error)
      return false
    }
  }

  return {
    ...{ surroundings, nodeId, data, store, registry, isDisposed, lifetime: lifetime.signal },
    ...{ lighting, settings, aspectRatio, aspect, look, aiMode, selectedObjectId, tasks },
    ...{ busy, exportingVideo, exportingImage, exporting, running },
    ...{ ensureDirectorReady, whileBusy, commitDirectorEdit, report },
    exportProgress: ref(0),
    editorOpen: ref(false),
    selectedObjectIds: computed(() =>
      membersOf(store.scene.value.objectList, selectedObjectId.value).length ? [selectedObjectId.value] : [],
    ),

    /** Shows the animation that was open before the base scene, else the newest. */
    showLastPlan() {
      const { value: plans } = store.plans
      data.selectedPlanId = (plans.find(({ id }) => id === data.lastPlanId) ?? plans.at(-1))?.id ?? ''
    },

    /** The load that is running, or has run. It never fails. */
    loaded: () => loading,
    /** The load; after a failure it begins anew. */
    reload: () => (store.modelError.value ? (loading = store.loadModel()) : loading),

    /** Of the scene's own camera, for whoever begins there. */
    ownView: (signal?: AbortSignal) => resolveOwnView(store.scene.value, look.value, signal),

    /** Settles once no write is under way. */
    async saved() {
      await loading
      await store.saved()
    },

    async updateStage(stage: StageRecord, signal?: AbortSignal) {
      await loading
      ensureDirectorReady(signal)
      await store.updateStage(stage, signal)
    },
  }
}
