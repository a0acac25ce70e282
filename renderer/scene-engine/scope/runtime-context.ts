import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import type { RevisionContext } from '#renderer/scene-engine/defaults/revision'
import type { Camera, Object3D, WebGLRenderer } from 'three'
import { boundContextOf, isObject3D, pageContexts } from './context-binding.ts'
import { createObjectRegistry } from './object-registry.ts'
import { createBucketIndexStore, createDomainIndexStore, createObjTypeIndexStore } from './record-indexes.ts'

/** What the engine keeps for every scene. */
export interface ContextSlots {
  bucketIndex: ReturnType<typeof createBucketIndexStore>
  objTypeIndex: ReturnType<typeof createObjTypeIndexStore>
  domainIndex: ReturnType<typeof createDomainIndexStore>
  objectRegistry: ReturnType<typeof createObjectRegistry>
  compat: ReturnType<typeof createCompatHolder>
}

/**
 * What `complete` keeps besides, and nobody else can count on: each subject adds its slot by `declare module`, and its
 * maker by `addContextSlots`.
 */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type
export interface AddedSlots {}

/** All that the engine keeps for one scene. Two scenes on a page share nothing. */
export interface RuntimeContext extends ContextSlots, Partial<AddedSlots> {
  readonly __isHalvixRuntimeContext: true
  /** What arrives after this is freed, not added. */
  disposed: boolean
  /** What shows the scene, for what is added to it later. */
  view?: {
    camera?: Camera | null
    renderer?: WebGLRenderer | null
    /** For a scene that is drawn only when something has changed. */
    invalidate?: (() => unknown) | null
  }
  dispose(): void
}

/** Anything from which a context can be found. */
export type Scope =
  RuntimeContext | Object3D | { runtimeContext?: RuntimeContext | null; scene?: Object3D | null } | null

type Slots = ContextSlots & AddedSlots
type SlotMakers = { [Name in keyof Slots]?: (context: RuntimeContext) => Slots[Name] }

/** What still calls into others goes first. */
const DISPOSAL_ORDER =
  `eventManagerSlot eventBindingRegistry animationMixer animationStateMachine pointsMotion
  particleGpuCompute planeScrollMotion shaderMotion tweenGroup deployScheduler assetRegistry textureUrlCache
  textureSampling audioSession infoPanelDeploy objectRegistry bucketIndex objTypeIndex domainIndex descriptorSync
  descriptorBinding scenePassRegistry frameCommitScheduler entityRegistry compat`.split(/\s+/)

const slotMakers: SlotMakers = {
  bucketIndex: createBucketIndexStore,
  objTypeIndex: createObjTypeIndexStore,
  domainIndex: createDomainIndexStore,
  objectRegistry: context =>
    createObjectRegistry({
      bucketIndexStore: context.bucketIndex,
      objTypeIndexStore: context.objTypeIndex,
      domainIndexStore: context.domainIndex,
      ownerRuntimeContext: context,
    }),
  compat: createCompatHolder,
}

export function addContextSlots(makers: SlotMakers) {
  Object.assign(slotMakers, makers)
}

export function createRuntimeContext() {
  const context = { __isHalvixRuntimeContext: true, disposed: false, dispose } as RuntimeContext
  for (const [name, make] of Object.entries(slotMakers)) Object.assign(context, { [name]: make(context) })
  return context

  function dispose() {
    context.disposed = true
    context.view = undefined
    for (const name of new Set([...DISPOSAL_ORDER, ...Object.keys(slotMakers)])) {
      const slot: { dispose?(): void; clear?(): void } | undefined = Reflect.get(context, name)
      try {
        ;(slot?.dispose ?? slot?.clear)?.call(slot)
      } catch (error) {
        // the other slots must be freed all the same
        sceneLogger.warn(`[runtimeContext] dispose failed for "${name}":`, error)
      }
    }
    if (pageContexts.active === context) pageContexts.active = undefined
    if (pageContexts.fallback === context) pageContexts.fallback = undefined
  }
}

const isRuntimeContext = (value: unknown): value is RuntimeContext =>
  (value as RuntimeContext | null)?.__isHalvixRuntimeContext === true

const getDefaultRuntimeContext = () => (pageContexts.fallback ??= createRuntimeContext())

/** Where the scope tells nothing, it is the context of the scene that was bound last. */
export function getRuntimeContext(scope?: Scope): RuntimeContext {
  if (isRuntimeContext(scope)) return scope
  const named = isObject3D(scope)
    ? boundContextOf(scope)
    : (scope?.runtimeContext ?? boundContextOf(scope?.scene))
  return named ?? pageContexts.active ?? getDefaultRuntimeContext()
}

function createCompatHolder() {
  let held: RevisionContext | undefined
  return {
    get: () => held,
    set: (value: RevisionContext) => void (held = value),
    dispose: () => void (held = undefined),
  }
}
