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

/** The nearest provider's service. */
export function useCanvasService<Key extends keyof CanvasServices>(key: Key) {
  const service = findCanvasService(key)
  if (!service) throw new Error(`No component around this one offers “${key}”.`)
  return service
}

/** A service that not every canvas has. */
export const findCanvasService = <Key extends keyof CanvasServices>(key: Key) =>
  inject<CanvasServices[Key] | undefined>(key, undefined)
