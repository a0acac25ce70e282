// A graph of states over a model's clips, as a record's `animationGraph` describes it.
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  finite,
  kindKey,
  numeric,
  ownField,
  recordOf,
  recordsOf,
  trimmed,
} from '#renderer/scene-engine/basics/values'

/**
 * A graph that passed `animationGraphOf`: `defaultState` names an existing state. The order of
 * `transitions` is their priority.
 */
export type AnimationGraph = {
  states: JsonRecord
  defaultState: string
  parameters: JsonRecord
  transitions: JsonRecord[]
}
export type GraphParameters = Map<string, unknown>
/** Where a machine stands when its transitions are asked. */
export type GraphMoment = { state: string; parameters: GraphParameters; events: ReadonlySet<string> }

const DEFAULT_FADE_SECONDS = 0.2

/** Null for a record without a usable graph, whose clips then simply play. */
export function animationGraphOf(record: unknown): AnimationGraph | null {
  const { states, defaultState, parameters, transitions } = recordOf(recordOf(record).animationGraph)
  if (!isRecord(states)) return null
  // Without a default, the first key of `states` is where the machine starts. Empty `states` give
  // a blank name, which the next check turns into null.
  const first = trimmed(defaultState) || Object.keys(states)[0] || ''
  if (!isRecord(ownField(states, first))) return null
  return {
    states,
    defaultState: first,
    parameters: recordOf(parameters),
    transitions: recordsOf(transitions),
  }
}

/**
 * A parameter without a default starts as false if declared boolean, else as 0.
 */
export const initialParameters = (graph: AnimationGraph): GraphParameters =>
  new Map(
    Object.entries(graph.parameters).map(([name, declared]) => [
      name,
      convertParameter(graph, name, recordOf(declared).default),
    ]),
  )

/** By the type that the graph declares; a number where it declares none. */
export function convertParameter(graph: AnimationGraph, name: string, value: unknown) {
  const isBoolean = ['bool', 'boolean'].includes(kindKey(recordOf(ownField(graph.parameters, name)).type))
  // Truthiness decides for booleans, so each non-empty string is true, even 'false'. What can't be
  // read as a number becomes 0.
  return isBoolean ? Boolean(value) : (numeric(value) ?? 0)
}

/** The first transition that holds; its fade is in seconds. */
export function nextTransition(graph: AnimationGraph, moment: GraphMoment) {
  // A transition to the current state or to one that the graph lacks is passed over, so a later
  // one may still hold. A blank `from` means the same as `*`: from anywhere.
  const found = graph.transitions.find(({ from, to, when }) => {
    const target = trimmed(to)
    const leaves = ['', '*', moment.state].includes(trimmed(from))
    return (
      target !== moment.state && isRecord(ownField(graph.states, target)) && leaves && holds(when, moment)
    )
  })
  if (!found) return undefined
  // A missing, non-finite or negative fade becomes the default of 0.2 seconds; 0 is kept and means
  // a hard cut.
  const fade = finite(found.crossFade) ?? -1
  return { to: trimmed(found.to), fadeSeconds: fade >= 0 ? fade : DEFAULT_FADE_SECONDS }
}

/**
 * The first key in this order that a condition has is the one tested. `{ param: 'speed', lt: 5,
 * gt: 1 }` checks only `gt`, so a range can't be written as one condition.
 */
const COMPARISONS: [key: string, test: (value: unknown, wanted: unknown) => boolean][] = [
  ['eq', looselyEqual],
  ['ne', (value, wanted) => !looselyEqual(value, wanted)],
  ['gt', (value, wanted) => Number(value) > Number(wanted)],
  ['gte', (value, wanted) => Number(value) >= Number(wanted)],
  ['lt', (value, wanted) => Number(value) < Number(wanted)],
  ['lte', (value, wanted) => Number(value) <= Number(wanted)],
]

/**
 * An event goes before a parameter; if both are written, the parameter isn't looked at. A
 * condition with neither, or with a parameter but no comparison, is false, so a transition without
 * `when` never fires.
 */
function holds(when: unknown, { parameters, events }: GraphMoment) {
  const condition = recordOf(when)
  if (trimmed(condition.event)) return events.has(trimmed(condition.event))
  const name = trimmed(condition.param)
  const comparison = COMPARISONS.find(([key]) => key in condition)
  return (
    name !== '' && comparison !== undefined && comparison[1](parameters.get(name), condition[comparison[0]])
  )
}

function looselyEqual(left: unknown, right: unknown) {
  // One boolean side makes both boolean, so true equals 1. Otherwise two numeric values are
  // compared as numbers, and anything else must be strictly equal.
  if (typeof left === 'boolean' || typeof right === 'boolean') return Boolean(left) === Boolean(right)
  const numbers = [numeric(left), numeric(right)]
  return numbers.includes(undefined) ? left === right : numbers[0] === numbers[1]
}
