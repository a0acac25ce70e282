/*
 * Loads the media models, keeps those of one type in reactive state and finds the node's own among
 * them by its stored key. Loading starts when the node becomes active, on a window event, or when
 * a caller asks. Each way goes through `load`, which records a failure in the state before it
 * throws, so callers only decide whether to show it.
 */
import { useEventListener } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { MediaModel } from '#contracts/models/media-models'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { isActiveNode } from '#renderer/canvas/core/graph/document-views'
import type { GenerationClient, GenerationFailure } from '#renderer/generation'
import { userErrorText } from '#renderer/i18n'
import { showNodeErrorNotice } from '#renderer/kit'
import { storedModelKey } from './model-key.ts'

/** The models of one kind, for a node that stores the key of its own in `data.model`. */
export function useMediaModels<Type extends MediaModel['type']>(
  node: GraphNode,
  client: GenerationClient,
  type: Type,
) {
  type Model = Extract<MediaModel, { type: Type }>
  const models = shallowRef<Model[]>([])
  const loading = ref(false)
  const signedOut = ref(false)
  const error = ref('')
  // A reply may come after the scope has ended; it must not write a model into the node then.
  let gone = false
  onScopeDispose(() => (gone = true))

  async function load({ stale = true } = {}) {
    loading.value = true
    try {
      const all = await client.getMediaModels(false, { stale })
      if (gone) return
      models.value = all.filter((model): model is Model => model.type === type)
      // Only an empty choice is filled. A stored key that the list lacks stays, and `model` is
      // undefined meanwhile.
      if (!node.data.model && models.value[0]) node.data.model = storedModelKey(models.value[0])
      signedOut.value = false
      error.value = ''
    } catch (cause) {
      // Being signed out is a state, not an error: `load` resolves then, so whoever awaits
      // `loadFresh` has to look at `signedOut` too. The former list stays after a failure.
      signedOut.value = (cause as GenerationFailure).status === 401
      error.value = signedOut.value ? '' : userErrorText(cause)
      if (!signedOut.value) throw cause
    } finally {
      loading.value = false
    }
  }
  const loadQuietly = () => void load().catch(() => {}) // the picker says why its list is empty

  useEventListener(window, 'quor-media-models', loadQuietly)
  const graph = useCanvasGraph()
  watch(
    () => isActiveNode(graph, node),
    active => active && loadQuietly(),
    { immediate: true },
  )

  return {
    models,
    model: computed(() => models.value.find(model => storedModelKey(model) === node.data.model)),
    loading,
    signedOut,
    error,
    /** For agents: no list that is out of date. */
    loadFresh: () => load({ stale: false }),
    /** The user opens the list. */
    reload: () => void load().catch(cause => gone || showNodeErrorNotice(cause, '模型读取失败')),
  }
}
