/*
 * Checks how a model's clips play, with and without an animation graph, on clips built in memory.
 * A helper sets up a scene, a registered model and its mixer, and returns a `step` that advances
 * the state machines and then the registered mixers. Since the clips move the root at a steady
 * pace, its position shows which clip ran and for how long.
 */
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import { AnimationClip, Group, NumberKeyframeTrack, Scene } from 'three'
import { expect, test } from 'vitest'
import '#renderer/scene-engine/complete/index'
import { catchWarnings } from '#renderer/scene-engine/basics/test-scenes'
import { bindRuntimeContext } from '#renderer/scene-engine/scope/context-binding'
import { disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { createRuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { registerGltfAnimationMixers } from './model-mixers.ts'

/** Two clips of a second each, which move along x and y. */
function animatedModel(record: Record<string, unknown>) {
  const context = createRuntimeContext()
  const scene = new Scene()
  bindRuntimeContext(scene, context)
  const root = new Group()
  scene.add(root)
  // The record has to be attached before the mixers are registered, because it decides between a
  // graph and plain playing.
  context.objectRegistry.registerObject(root, { halvixId: 'model', ...record })
  // Ten units in one second, so a position of 5 means half a second of clip time.
  const clip = (name: string, axis: string) =>
    new AnimationClip(name, 1, [new NumberKeyframeTrack(`.position[${axis}]`, [0, 1], [0, 10])])
  // The spaces around `jump` are deliberate: the graph names it without them.
  const mixer = registerGltfAnimationMixers(root, { animations: [clip('walk', 'x'), clip(' jump ', 'y')] })!
  const { animationStateMachine: machines, animationMixer } = completeContext(context)
  return {
    ...{ root, scene, machines, mixer },
    state: () => machines.getAnimationStateMachine('model')?.state,
    step(seconds: number) {
      machines.updateAnimationStateMachines(seconds)
      animationMixer.updateRegisteredAnimationMixers(seconds)
    },
  }
}

/**
 * The first transition listens to the same event as the second but leads to a state that doesn't
 * exist, so it must be skipped. Fades of 0 keep the positions exact, with no blend of two clips.
 */
const GRAPH = {
  states: {
    walking: { clips: [{ name: 'walk', speed: 0.5 }] },
    jumping: { clips: [{ name: 'jump', loop: false }, { name: 'fly' }] },
  },
  parameters: { tired: { type: 'Boolean' } },
  transitions: [
    { to: 'nowhere', when: { event: 'hop' } },
    { from: 'walking', to: 'jumping', when: { event: 'hop' }, crossFade: 0 },
    { from: '*', to: 'walking', when: { event: 'clipFinished' }, crossFade: 0 },
    { to: 'jumping', when: { param: 'tired', eq: 1 }, crossFade: 0 },
  ],
}

test('a graph plays the clips of its state, and moves on by events and parameters', () => {
  const warnings = catchWarnings()
  const { root, machines, state, step } = animatedModel({ animationGraph: GRAPH })
  step(1)
  // One second at speed 0.5 is half the clip: 0.5 × 10 = 5.
  expect([state(), root.position.x]).toEqual(['walking', 5])
  machines.fireAnimationEvent('model', ' hop ')
  step(0.5)
  expect([state(), root.position.y]).toEqual(['jumping', 5])
  // The missing clip costs a warning, while the state's other clip plays on.
  expect(warnings).toEqual(['[animationGraph] clip not found: fly for state jumping'])
  // Brings the jump to 1.1 seconds, beyond its end. The end is looked for before the mixer moves,
  // so the next step is the one that changes the state.
  step(0.6)
  step(0.1)
  expect(state()).toBe('walking')
  step(0.1)
  expect(state()).toBe('walking') // an event counts once
  // 'yes' is stored as true for a boolean parameter, and that equals the 1 in the transition.
  machines.setAnimationParameter(root, 'tired', 'yes')
  step(0.1)
  expect(state()).toBe('jumping')
  root.removeFromParent()
  step(0.1)
  // A model taken out of the scene loses its machine at the next update.
  expect(machines.getAnimationStateMachine(root)).toBeUndefined()
})

test('without a graph every clip plays, unless the record says otherwise', () => {
  // An array isn't a usable set of states, so this record counts as having no graph.
  const playing = animatedModel({ animationGraph: { states: [] } })
  const still = animatedModel({ animationMode: ' Basic ' })
  for (const { step } of [playing, still]) step(0.5)
  expect([...playing.root.position, ...still.root.position]).toEqual([5, 5, 0, 0, 0, 0])
  disposeObjectTree(playing.root)
  // Disposing of the model's tree must also stop its actions.
  expect(playing.mixer.stats.actions.inUse).toBe(0)
})
