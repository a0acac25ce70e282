/*
 * Runs one state machine for each model whose record has a usable animation graph. Registering
 * builds a mixer, enters the default state and returns the mixer; from then on, parameters and
 * events are only stored. The update for each frame reads them, makes at most one transition per
 * machine and advances its mixer. Machines are kept by root object, and one whose root has left
 * its parent is dropped at the next update.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { finite, numeric, ownField, recordOf, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import {
  AnimationMixer,
  LoopOnce,
  LoopRepeat,
  type AnimationAction,
  type AnimationClip,
  type Object3D,
} from 'three'
import {
  animationGraphOf,
  convertParameter,
  initialParameters,
  nextTransition,
  type AnimationGraph,
  type GraphParameters,
} from './animation-graph.ts'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    animationStateMachine: ReturnType<typeof createAnimationStateMachineManager>
  }
}

/** All that is asked of a loaded glTF. */
export type AnimatedModel = { animations?: AnimationClip[] }
/** A live object, its record's id, or the mixer that moves it. */
export type AnimationTarget = Object3D | AnimationMixer | string

/**
 * `actions` are those of the current state, in the order of its clip entries. `state` is blank
 * only until the default one is entered. The machine itself serves as the moment that
 * `nextTransition` reads.
 */
export type AnimationMachine = {
  root: Object3D
  mixer: AnimationMixer
  graph: AnimationGraph
  clips: Map<string, AnimationClip>
  parameters: GraphParameters
  events: Set<string>
  state: string
  actions: AnimationAction[]
}

const CLIP_FINISHED = 'clipFinished'

/** Two clocks never meet exactly. */
const END_TOLERANCE_SECONDS = 0.0001

/** Plays the clips of models whose record has a graph. */
export function createAnimationStateMachineManager(context: RuntimeContext) {
  const machines = new Map<Object3D, AnimationMachine>()

  // Resolves any kind of target to a root object first. A mixer is found through its root, so it
  // needn't be the machine's own.
  function getAnimationStateMachine(target: AnimationTarget) {
    const root =
      typeof target === 'string'
        ? context.objectRegistry.getObjectByHalvixId(target)
        : target instanceof AnimationMixer
          ? (target.getRoot() as Object3D)
          : target
    return (root && machines.get(root)) ?? undefined
  }
  // Stops the clips before the machine is forgotten, as nothing would advance or end them
  // afterwards. A target without a machine is ignored.
  function unregisterAnimationStateMachine(target: AnimationTarget) {
    const machine = getAnimationStateMachine(target)
    machine?.mixer.stopAllAction()
    if (machine) machines.delete(machine.root)
  }
  return {
    getAnimationStateMachine,
    unregisterAnimationStateMachine,
    isAnimationStateMachineRoot: (target: AnimationTarget) => getAnimationStateMachine(target) !== undefined,
    registerAnimationStateMachine(root: Object3D, model: AnimatedModel, record?: ObjectRecord | null) {
      const named = record ?? attachedRecordOf(root)
      const graph = animationGraphOf(named)
      if (!graph) return undefined
      // A root has one machine at most, so registering again replaces the earlier one. That
      // happens even if the new model turns out to have no clips.
      unregisterAnimationStateMachine(root)
      const clips = clipsByName(model)
      if (clips.size === 0)
        return void sceneLogger.warn('[animationGraph] no animation clips on glTF:', named?.name ?? root.name)
      const machine: AnimationMachine = {
        ...{ root, graph, clips, mixer: new AnimationMixer(root) },
        ...{ parameters: initialParameters(graph), events: new Set(), state: '', actions: [] },
      }
      machines.set(root, machine)
      enterAnimationState(machine, graph.defaultState)
      return machine.mixer
    },
    setAnimationParameter(target: AnimationTarget, name: string, value: unknown) {
      const machine = getAnimationStateMachine(target)
      if (!machine || !trimmed(name)) return false
      // Converted on the way in, so comparisons meet a boolean or a number. A name that the graph
      // doesn't declare is stored too, as a number.
      machine.parameters.set(trimmed(name), convertParameter(machine.graph, trimmed(name), value))
      return true
    },
    /** It counts for the next frame only. */
    fireAnimationEvent(target: AnimationTarget, name: string) {
      const machine = getAnimationStateMachine(target)
      if (!machine || !trimmed(name)) return false
      machine.events.add(trimmed(name))
      return true
    },
    updateAnimationStateMachines(deltaSeconds: number) {
      // A frame without time is skipped as a whole, so events fired before it wait for the next
      // real one.
      if (!((finite(deltaSeconds) ?? 0) > 0)) return
      // Unregistering deletes from the map during the loop, which a Map allows.
      for (const machine of machines.values())
        if (machine.root.parent) advance(machine, deltaSeconds)
        else unregisterAnimationStateMachine(machine.root)
    },
    // Works on a copy of the keys, since each call removes one.
    dispose: () => [...machines.keys()].forEach(unregisterAnimationStateMachine),
  }
}

function advance(machine: AnimationMachine, deltaSeconds: number) {
  // One finished clip is enough, even if others of the state still play. The event is raised again
  // in each frame while the state stays, so a transition that also needs another state to exist
  // isn't missed.
  if (machine.actions.some(hasEnded)) machine.events.add(CLIP_FINISHED)
  const transition = nextTransition(machine.graph, machine)
  // Cleared after the choice whether or not a transition was found, and before the state changes,
  // so one event can't drive two transitions.
  machine.events.clear()
  if (transition) enterAnimationState(machine, transition.to, transition.fadeSeconds)
  // Comes last, so a state entered in this frame already plays for its full length.
  machine.mixer.update(deltaSeconds)
}

function hasEnded(action: AnimationAction) {
  const { duration } = action.getClip()
  // Looping clips never end, and a clip without length isn't counted, as it would be over at once.
  // With a duration of 1, a time from 0.9999 on counts as ended.
  return action.loop === LoopOnce && duration > 0 && action.time >= duration - END_TOLERANCE_SECONDS
}

function enterAnimationState(machine: AnimationMachine, name: string, fadeSeconds = 0) {
  const state = ownField(machine.graph.states, name)
  if (!state) return sceneLogger.warn('[animationGraph] unknown state:', name)
  const before = machine.actions
  const actions = recordsOf(recordOf(state).clips).flatMap(entry => actionOf(machine, name, entry) ?? [])
  for (const [index, action] of actions.entries()) {
    // Old and new clips are paired by position, and extra new ones fade from the first. With two
    // old clips and three new, the third fades from the first old one.
    const previous = before[index] ?? before[0]
    // `reset` also cancels running fades, so it has to come before the cross-fade.
    action.reset().play()
    // The mixer returns the same action for the same clip, so a clip used by both states restarts
    // and must not fade from itself.
    if (previous && previous !== action) action.crossFadeFrom(previous, fadeSeconds, true)
  }
  // Old clips without a partner would otherwise play on at full weight.
  for (const action of before) if (!actions.includes(action)) action.fadeOut(fadeSeconds)
  machine.actions = actions
  machine.state = name
}

function actionOf(machine: AnimationMachine, state: string, entry: ObjectRecord) {
  const name = trimmed(entry.name)
  const clip = machine.clips.get(name)
  if (!clip) {
    if (name) sceneLogger.warn('[animationGraph] clip not found:', name, 'for state', state)
    return undefined
  }
  // This action may have been set up by another state with the same clip, so loop, clamp and speed
  // are all written anew on each entry.
  const action = machine.mixer.clipAction(clip)
  // The entry's speed goes before the state's, and values that aren't above 0 are passed over: an
  // entry with 0 in a state with 2 plays at 2. With neither, it plays at 1.
  const speed = [entry.speed, recordOf(machine.graph.states[state]).speed]
    .map(numeric)
    .find(value => Number(value) > 0)
  action.setLoop(entry.loop === false ? LoopOnce : LoopRepeat, entry.loop === false ? 1 : Infinity)
  // Holds a clip that plays once at its last frame, where `hasEnded` can still read its time in
  // the next update.
  action.clampWhenFinished = entry.loop === false
  action.timeScale = speed ?? 1
  action.enabled = true
  return action
}

function clipsByName({ animations = [] }: AnimatedModel) {
  const clips = new Map<string, AnimationClip>()
  for (const [index, clip] of animations.entries()) {
    // Unnamed clips are called by their place, counted from 0: the third is `clip_2`. Of two clips
    // with the same name, the first is kept.
    const name = trimmed(clip.name) || `clip_${index}`
    if (!clips.has(name)) clips.set(name, clip)
  }
  return clips
}
