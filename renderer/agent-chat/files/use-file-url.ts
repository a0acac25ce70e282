import { shallowRef, watch } from 'vue'
import { createWorkspaceFileClient } from '#renderer/files'

export type WantedFile = {
  directory?: string
  /** Without one, nothing is asked for. */
  path?: string
  /** A small picture of it is enough. */
  small?: boolean
}

/** The address of a project file, for as long as it is wanted. Empty until it is there. */
export function useFileUrl(wanted: () => WantedFile) {
  const url = shallowRef('')
  const error = shallowRef<unknown>()

  watch(
    [() => wanted().directory, () => wanted().path, () => wanted().small],
    async ([directory, path, small], _, onOutdated) => {
      url.value = ''
      error.value = undefined
      if (!directory || !path) return
      const files = createWorkspaceFileClient(directory)
      const acquired = small ? files.acquirePreviewUrl(path, undefined, 320) : files.acquireUrl(path)
      let outdated = false
      onOutdated(() => {
        outdated = true
        acquired.release()
      })
      try {
        const address = await acquired.url
        if (!outdated) url.value = address
      } catch (failed) {
        if (!outdated) error.value = failed
      }
    },
    { immediate: true },
  )

  return { url, error }
}
