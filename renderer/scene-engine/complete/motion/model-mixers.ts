/*
 * Plays a model's clips through an AnimationMixer on its root object, or hands the root to the
 * state machine manager when its record has an animation graph. Registering puts the mixer in the
 * manager's own `mixers` and a release function in the module-wide `releases`, which the hook in
 * `objectDisposers` looks up by object. Mixers advance only when `updateRegisteredAnimationMixers`
 * is called with the seconds that have passed.
 */
import { kindKey, listOf } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { objectDisposers } from '#renderer/scene-engine/scope/object-trees'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { AnimationMixer, type Object3D } from 'three'
import { animationGraphOf } from './animation-graph.ts'
import type { AnimatedModel } from './animation-machines.ts'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    animationMixer: ReturnType<typeof createGltfMixerManager>
  }
}

/** How each model that is played for ever is let go. */
const releases = new WeakMap<Object3D, () => void>()

// The hook receives an object but no manager, so `releases` is its way to the right `mixers`. An
// object that was not registered has no entry and nothing happens to it.
objectDisposers.push(object => {
  releases.get(object)?.()
  return false
})

/** Plays every clip of a model for ever, unless its record has a graph for them. */
export function createGltfMixerManager(context: RuntimeContext) {
  const mixers = new Map<Object3D, AnimationMixer>()

  function unregisterAnimationMixerForRoot(root: Object3D) {
    mixers.get(root)?.stopAllAction()
    mixers.delete(root)
  }
  return {
    unregisterAnimationMixerForRoot,
    tryRegisterGltfAnimationMixers(root: Object3D, model: AnimatedModel, record?: ObjectRecord | null) {
      const clips = listOf(model.animations) as NonNullable<AnimatedModel['animations']>
      // This return comes before the unregistering, so a model without clips leaves alone whatever
      // the root already plays.
      if (clips.length === 0) return undefined
      // The old mixer must stop before either branch below, or a root registered again would have
      // two players writing to the same nodes.
      unregisterAnimationMixerForRoot(root)
      const { animationStateMachine: machines } = completeContext(context)
      if (animationGraphOf(record ?? attachedRecordOf(root)))
        return machines.registerAnimationStateMachine(root, model, record)
      // The opposite switch: a root that had a graph earlier leaves the state machines before it
      // gets a mixer.
      machines.unregisterAnimationStateMachine(root)
      const mixer = new AnimationMixer(root)
      for (const clip of clips) mixer.clipAction(clip).play()
      mixers.set(root, mixer)
      releases.set(root, () => unregisterAnimationMixerForRoot(root))
      return mixer
    },
    // The record's mode is read at each update. A root in 'basic' mode gets no time but keeps its
    // mixer, so its clips go on from the same point once the mode changes.
    updateRegisteredAnimationMixers(deltaSeconds: number) {
      for (const [root, mixer] of mixers)
        // out of the scene it rests, and goes on if it comes back
        if (root.parent && kindKey(attachedRecordOf(root)?.animationMode) !== 'basic')
          mixer.update(deltaSeconds)
    },
    dispose: () => [...mixers.keys()].forEach(unregisterAnimationMixerForRoot),
  }
}

export const registerGltfAnimationMixers = (root: Object3D, model: AnimatedModel, record?: ObjectRecord) =>
  completeContext(root).animationMixer.tryRegisterGltfAnimationMixers(root, model, record)
