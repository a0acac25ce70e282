// The `animations` of a record: an endless turn, a tween between two values, or an expression for each axis.
import { isRecord, type JsonRecord } from '#contracts/json'
import { finite, kindKey, listOf, numeric, ownField, trimmed } from '#renderer/scene-engine/basics/values'
import { readPosition, readRotation, readScale, type Vector } from '#renderer/scene-engine/basics/vectors'
import { evaluateNumericExpression } from '#renderer/scene-engine/complete/repair/numeric-expression'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import type { Object3D } from 'three'

/** `elapsed` is in milliseconds for tweens and in seconds for expressions. */
type EntryState = { elapsed: number; start?: Vector }
type Animate = (object: Object3D, entry: JsonRecord, deltaSeconds: number, state: EntryState) => void
type Axis = keyof Vector

/**
 * The order matters: it matches an axis to its place when an expression entry is written as an
 * array.
 */
const AXES: Axis[] = ['x', 'y', 'z']
const DEFAULT_DURATION = 1000
const READERS = { position: readPosition, rotation: readRotation, scale: readScale }

const ANIMATIONS = new Map<string, Animate>([
  ['rotate', turn],
  ['transform', tween],
  ['tween', tween],
  ['expression', followExpressions],
])

/**
 * Progress is kept beside the object and not in its record, and goes when the object is collected.
 */
const states = new WeakMap<Object3D, Map<unknown, EntryState>>()

export function runRecordAnimations(object: Object3D, deltaSeconds: number) {
  const record = attachedRecordOf(object)
  if (!record?.animations || kindKey(record.animationMode) === 'mixer') return
  // Wrapping and flattening lets `animations` be a single entry as well as a list.
  for (const [position, entry] of [record.animations].flat().entries()) {
    if (!isRecord(entry) || entry.enabled === false) continue
    const animate = ANIMATIONS.get(kindKey(entry.type))
    // An entry is known by its id, else its name, else its place in the list. Entries of one
    // object that share an id or name also share one state, and so one clock. For an unknown type
    // the optional call skips its arguments too, so no state is made.
    animate?.(object, entry, deltaSeconds, stateOf(object, entry.id ?? entry.name ?? position))
  }
}

function stateOf(object: Object3D, identity: unknown) {
  const known = states.get(object) ?? new Map<unknown, EntryState>()
  const state = known.get(identity) ?? { elapsed: 0 }
  states.set(object, known.set(identity, state))
  return state
}

function turn(object: Object3D, { axis = 'y', speed }: JsonRecord, deltaSeconds: number) {
  // Both 'z' and 'rotationZ' name the z axis. Any other text finds nothing and the object stays as
  // it is. The speed is in radians a second.
  const named = AXES.find(name => name === axis || `rotation${name.toUpperCase()}` === axis)
  if (named) object.rotation[named] += (finite(speed) ?? 0) * deltaSeconds
}

function tween(object: Object3D, entry: JsonRecord, deltaSeconds: number, state: EntryState) {
  state.elapsed += deltaSeconds * 1000
  const time = state.elapsed - Math.max(0, numeric(entry.delay) ?? 0)
  // During the delay the start is not read yet, so a tween without `from` sets out from the pose
  // the object has when the delay ends.
  if (time < 0) return
  const property = propertyOf(entry)
  const read = READERS[property]
  // The start is read once and kept. Read again at a later frame, `current` would give the pose
  // that the tween itself had already moved.
  const start = (state.start ??= read(entry.from, current(object, property)))
  // The start serves as fallback, so an axis that the target does not name stays where it began.
  const end = read(entry.to ?? entry.value, start)
  const progress = progressAt(time, entry)
  set(object, property, axis => start[axis] + (end[axis] - start[axis]) * progress)
}

function progressAt(time: number, { duration, repeat, yoyo }: JsonRecord) {
  // A duration of 0 or one that cannot be read becomes 1000, and a negative one becomes 1, so the
  // divisions below are by at least 1.
  const length = Math.max(1, numeric(duration) || DEFAULT_DURATION)
  const cycles =
    repeat === true || repeat === 'infinite' ? Infinity : Math.max(0, Math.floor(numeric(repeat) ?? 0))
  // Cycles count from 0 and `repeat` counts the extra ones, so `repeat: 1` allows cycles 0 and 1.
  const cycle = Math.floor(time / length)
  const share = (time % length) / length
  const isFinished = cycle > cycles
  // the moment between two cycles belongs to the one that has just ended
  const isEnd = time > 0 && share === 0
  const progress = isFinished || isEnd ? 1 : share
  // With yoyo, `repeat: 1` and a length of 1000, time 1000 gives cycle 1 and share 0, which is
  // shown as the end of cycle 0, so progress is 1. At 2000, cycle 2 is past the last, cycle 1 is
  // shown, and its reversal gives 0.
  const shownCycle = isFinished ? cycles : isEnd ? cycle - 1 : cycle
  return yoyo === true && shownCycle % 2 === 1 ? 1 - progress : progress
}

function followExpressions(object: Object3D, entry: JsonRecord, deltaSeconds: number, state: EntryState) {
  state.elapsed += deltaSeconds
  const duration = numeric(entry.duration) ?? 0
  // An expression has no end: `progress` runs from 0 towards 1 and starts over after each
  // duration, or stays 0 if there is none.
  const progress = duration > 0 ? ((state.elapsed * 1000) % duration) / duration : 0
  const variables = { t: state.elapsed, time: state.elapsed, delta: deltaSeconds, progress }
  const written = entry.expressions ?? entry.value
  const property = propertyOf(entry)
  const before = current(object, property)
  set(object, property, axis => {
    const value = Array.isArray(written) ? listOf(written)[AXES.indexOf(axis)] : ownField(written, axis)
    // The test is on the type, so a written 0 counts as a value, while blank text or a missing
    // axis keeps what the object had.
    if (typeof value !== 'number' && !trimmed(value)) return before[axis]
    try {
      return evaluateNumericExpression(value, variables)
    } catch {
      return before[axis] // a warning here would come at every frame
    }
  })
}

function propertyOf({ property }: JsonRecord) {
  return property === 'rotation' || property === 'scale' ? property : 'position'
}

function current(object: Object3D, property: keyof typeof READERS): Vector {
  const { x, y, z } = object[property]
  return { x, y, z }
}

function set(object: Object3D, property: keyof typeof READERS, valueOf: (axis: Axis) => number) {
  object[property].set(valueOf('x'), valueOf('y'), valueOf('z'))
}
