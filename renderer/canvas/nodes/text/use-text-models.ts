import { useEventListener, useIntervalFn } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import type { GenerationClient } from '#renderer/generation'
import { showErrorToast } from '#renderer/kit'
import { selectedTextModel, type ListedTextModel } from '#renderer/models'

export type TextModels = ReturnType<typeof useTextModels>

/** The models that could write in a node. One that has none yet takes the app's, once they are read. */
export function useTextModels(node: GraphNode, client: GenerationClient) {
  const list = shallowRef<ListedTextModel[]>()
  const reading = shallowRef<Promise<boolean>>()
  const find = (key: unknown) => list.value?.find(model => storedModelKey(model) === key)

  async function read(quiet: boolean) {
    try {
      list.value = await client.getModels()
      const usual = selectedTextModel.value ? find(selectedTextModel.value) : list.value[0]
      if (usual) node.data.model ||= storedModelKey(usual)
      return true
    } catch (error) {
      list.value = []
      if (!quiet) showErrorToast(error, '模型读取失败')
      return false
    } finally {
      reading.value = undefined
    }
  }

  return {
    /** Nothing until they were read. */
    list,
    find,
    chosen: computed(() => find(node.data.model)),
    loading: computed(() => reading.value !== undefined),
    /** Gives whether they could be read. */
    load: (quiet = false) => (reading.value ??= read(quiet)),
  }
}

/** While the models are shown: providers come and go in the settings, and at the service. */
export function keepModelsFresh({ load }: TextModels, isBusy: () => boolean) {
  const refresh = () => isBusy() || document.hidden || void load(true)
  useEventListener(window, 'focus', refresh)
  useEventListener(document, 'visibilitychange', refresh)
  useIntervalFn(refresh, 30_000, { immediateCallback: true })
}
