import { useElementBounding, type MaybeComputedElementRef } from '@vueuse/core'
import { messageConfig } from 'element-plus'
import { onScopeDispose, watchEffect } from 'vue'

const GAP = 12

/** Some toasts stay until they are closed, and would cover what can be pressed there. */
export function useToastsBelow(bar: MaybeComputedElementRef) {
  const usual = messageConfig.offset ?? 0
  const { bottom } = useElementBounding(bar)
  watchEffect(() => (messageConfig.offset = Math.max(usual, bottom.value + GAP)))
  onScopeDispose(() => (messageConfig.offset = usual))
}
