import { useEventListener } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
import { statusOf } from '#contracts/errors'
import type { ImageModel, MediaModel } from '#contracts/models/media-models'
import type { GenerationClient } from '#renderer/generation'
import { showNodeErrorNotice } from '#renderer/kit'

/** In the view of a tool: the models that can do its work. They are read as it opens. */
export function useImageModels(
  client: GenerationClient,
  capable: (models: readonly MediaModel[]) => ImageModel[],
) {
  const all = shallowRef<readonly MediaModel[]>([])
  const loading = shallowRef(true)
  const signedOut = shallowRef(false)

  async function load({ stale = false } = {}) {
    try {
      all.value = await client.getMediaModels(false, { stale })
      signedOut.value = false
    } catch (error) {
      signedOut.value = statusOf(error) === 401
      if (!signedOut.value) throw error
    } finally {
      loading.value = false
    }
  }
  const reload = () => void load({ stale: true }).catch(error => showNodeErrorNotice(error, '模型读取失败'))
  reload()
  useEventListener(window, 'quor-media-models', () => void load({ stale: true }).catch(() => {})) // it has told why

  return {
    models: computed(() => capable(all.value)),
    loading,
    load,
    reload,
    /** Why there are none, as a translation key. */
    emptyText: (none: string) => (loading.value ? '正在加载…' : signedOut.value ? '登录后可选择模型' : none),
  }
}
