import { ref, watch } from 'vue'
import type { AnimationPlan } from '#director-document/schema/plan'
import type { DirectorScene } from '#director-document/schema/scene'
import type { StageLook } from '#renderer/director/stage/stage-types'
import { renderDirectorPreview } from '#renderer/director/stage/stills'
import { untilNextRun } from '#renderer/kit'
import type { DirectorState } from './director-state.ts'

/** The picture on the node's card. It is made once the node is near the view, and never while the editor is open. */
export function useCardPreview({ surroundings, store, look, editorOpen, report }: DirectorState) {
  const preview = ref('')
  const cache = new WeakMap<object, { scene: DirectorScene; look: string; image: string }>()

  /** Drawn only if that plan hasn't been seen in that scene and light. */
  async function previewOf(
    scene: DirectorScene,
    plan: AnimationPlan | undefined,
    shown: StageLook,
    signal?: AbortSignal,
  ) {
    const known = cache.get(plan ?? scene)
    if (known?.scene === scene && known.look === JSON.stringify(shown)) return known.image
    const image = await renderDirectorPreview(scene, plan, shown, signal)
    cache.set(plan ?? scene, { scene, look: JSON.stringify(shown), image })
    return image
  }

  const wanted = () => surroundings.isPreviewReady() && !store.modelLoading.value && !store.modelError.value
  watch(
    [wanted, editorOpen, store.scene, store.selectedPlan, look],
    async ([isWanted, open, scene, plan, shown]) => {
      // nobody recognises an empty stage by its picture, which is all but black
      const isEmpty = !scene.objectList.length && !shown.settings?.panoramaUrl
      if (!isWanted || isEmpty) preview.value = ''
      if (!isWanted || isEmpty || open) return
      const signal = untilNextRun()
      try {
        const image = await previewOf(scene, plan, shown, signal)
        if (!signal.aborted) preview.value = image
      } catch (error) {
        if (!signal.aborted) report(error, '预览生成失败')
      }
    },
    { immediate: true },
  )
  return { preview, previewOf }
}
