import type { Object3D, Scene } from 'three'
import type { RuntimeContext } from './runtime-context.ts'

const bindings = new WeakMap<Object3D, RuntimeContext>()

/** For outside callers that name no scene. Inside the engine the scope is always passed. */
export const pageContexts: { active?: RuntimeContext; fallback?: RuntimeContext } = {}

export const isScene = (value: unknown): value is Scene => (value as Scene | null)?.isScene === true

export const isObject3D = (value: unknown): value is Object3D =>
  (value as Object3D | null)?.isObject3D === true

/** Binding a scene also makes its context the active one. */
export function bindRuntimeContext(object: Object3D, context: RuntimeContext) {
  bindings.set(object, context)
  if (isScene(object)) pageContexts.active = context
  return context
}

export function unbindRuntimeContext(object: Object3D) {
  bindings.delete(object)
}

/** The context of the object, or of its nearest ancestor that has one. */
export function boundContextOf(start: Object3D | null | undefined) {
  for (let object = start; object; object = object.parent) {
    const context = bindings.get(object)
    if (context) return context
  }
}
