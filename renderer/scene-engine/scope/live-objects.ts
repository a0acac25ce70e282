/*
 * Forwards registration and lookups to the object registry of the right runtime context. Every
 * call goes through registryOf, and no state is kept here.
 */
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'
import type { RegisterOptions } from './object-registry.ts'
import { getRuntimeContext, type Scope } from './runtime-context.ts'

const registryOf = (scope?: Scope) => getRuntimeContext(scope).objectRegistry

/** Attaches the record where the object has none. Without a scope, add the object to its scene first. */
export function registerObject<T extends Object3D>(
  object: T,
  record?: ObjectRecord | null,
  options: RegisterOptions & { runtimeScope?: Scope } = {},
  scope?: Scope,
) {
  // The scope argument wins over the one in the options. The object itself comes last, and its
  // place in the scene graph then decides which registry is meant.
  return registryOf(scope ?? options.runtimeScope ?? object).registerObject(object, record, options)
}

export const getObjectByHalvixId = (id: unknown, scope?: Scope) => registryOf(scope).getObjectByHalvixId(id)

export const getObjectByRefName = (refName: unknown, scope?: Scope) =>
  registryOf(scope).getObjectByRefName(refName)

export const getObjectsByName = (name: unknown, scope?: Scope) => registryOf(scope).getObjectsByName(name)

/**
 * The root doubles as the scope, so the registry rebuilt is the one its own context holds.
 */
export const rebuildObjectRegistryFromScene = (root: Object3D, options?: { clear?: boolean }) =>
  registryOf(root).rebuildObjectRegistryFromScene(root, options)
