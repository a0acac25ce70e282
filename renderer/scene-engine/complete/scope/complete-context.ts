import {
  type AddedSlots,
  getRuntimeContext,
  type RuntimeContext,
  type Scope,
} from '#renderer/scene-engine/scope/runtime-context'

/** The scene's context as it is once the complete engine has been imported: with every slot. */
export const completeContext = (scope?: Scope) => getRuntimeContext(scope) as RuntimeContext & AddedSlots
