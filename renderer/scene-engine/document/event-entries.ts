/*
 * Reads the `events` of a record: keeps entries under known event names, checks their shape and
 * lists their actions. Problems are returned as text beside the entry rather than thrown, so one
 * caller can report them while another skips the entry. Both the check and the listing of actions
 * rest on the same test for an action.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { recordOf, safeEntries, trimmed } from '#renderer/scene-engine/basics/values'

/** The only events that anything can be bound to. */
const CORE_EVENT_NAMES = new Set(
  `click dblclick pointerdown pointerup pointerover pointerout keydown keyup
  scene.ready scene.dispose object.ready object.dispose`.split(/\s+/),
)

/**
 * Blanks around a name are ignored but case counts: " click " is known, "Click" is not.
 */
export const isCoreEventName = (name: unknown) => CORE_EVENT_NAMES.has(trimmed(name))

/** Why an entry of a record's `events` can't be used, or null. */
function validateEventConfig(entry: unknown) {
  // The order of the checks decides which problem is told, as just the first is returned. An entry
  // with neither `action` nor `actions` passes as usable.
  if (!isRecord(entry)) return 'events entry must be an object'
  const { handler, action, actions } = entry
  if (trimmed(handler)) return 'events handler strings are not supported; use script or domain trigger fields'
  if (action != null && !isAction(action)) return 'events action must be an object with non-empty type'
  if (actions == null) return null
  if (!Array.isArray(actions)) return 'events actions must be an array'
  // One bad item makes the whole entry unusable. For a list whose second item has no type the
  // message names actions[1].
  const bad = actions.findIndex(item => !isAction(item))
  return bad < 0 ? null : `events actions[${bad}] must be an object with non-empty type`
}

/** The entries under a core event name, usable or not. */
export const writtenEventEntries = (events: unknown) =>
  safeEntries(events)
    .filter(([name]) => isCoreEventName(name))
    .map(([name, entry]) => ({ eventName: trimmed(name), entry, problem: validateEventConfig(entry) }))

const listEventEntries = (events: unknown) =>
  writtenEventEntries(events)
    .filter(({ problem }) => problem === null)
    .map(({ eventName, entry }) => [eventName, recordOf(entry)] as const)

/**
 * True for a usable entry even if it holds no action. An entry with a problem doesn't count.
 */
export const listensTo = (record: unknown, ...eventNames: string[]) =>
  listEventEntries(recordOf(record).events).some(([name]) => eventNames.includes(name))

/** The single `action` first. */
export const actionsOf = ({ action, actions }: JsonRecord) =>
  [action, ...(Array.isArray(actions) ? actions : [])].filter(isAction)

/**
 * A type made of blanks is as good as none.
 */
const isAction = (value: unknown): value is JsonRecord => isRecord(value) && trimmed(value.type) !== ''
