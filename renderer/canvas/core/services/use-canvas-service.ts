import { inject, provide } from 'vue'
import { canvasInjectionKey } from '#contracts/plugins/plugin-script'
import type { CanvasServices } from './canvas-services.ts'

/** Offers services to all that is inside the calling component. */
export function provideCanvasServices(services: Partial<CanvasServices>) {
  for (const [key, service] of Object.entries(services)) {
    provide(key, service)
    provide(canvasInjectionKey(key), service)
  }
}

/** The nearest provider's service; nothing where nobody offers it. */
export const useCanvasService = <Key extends keyof CanvasServices>(key: Key) =>
  inject<CanvasServices[Key] | undefined>(key, undefined)
