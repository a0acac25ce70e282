import { messageConfig } from 'element-plus'
import { onScopeDispose } from 'vue'

/** Toasts show at the bottom for as long as the caller lives: at the top they would cover its headings. */
export function useBottomToasts() {
  const { placement, offset } = messageConfig
  Object.assign(messageConfig, { placement: 'bottom', offset: 28 })
  onScopeDispose(() => Object.assign(messageConfig, { placement, offset }))
}
