import { computedAsync } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import type { ExtensionContext } from '#renderer/documents/viewers/extension-context'

/** The address of a view's file, for as long as the view lives; empty until it is known. */
export function useFileAddress({ files, resource }: ExtensionContext, onError: (error: unknown) => void) {
  const { url, release } = files.acquireUrl(resource.path)
  onScopeDispose(release)
  return computedAsync(() => url, '', { onError })
}
