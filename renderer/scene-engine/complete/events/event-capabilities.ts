/*
 * Decides which events an object of a given type may be bound to. A map holds the permitted names
 * by type; it is filled for the built-in types when the module loads, and later calls can add or
 * replace entries. The two `object.` events skip the map and are judged by the kind alone.
 */
import { kindKey } from '#renderer/scene-engine/basics/values'
import { isCoreEventName } from '#renderer/scene-engine/document/event-entries'
import { RUNTIME_RECORD_TYPES } from '#renderer/scene-engine/document/record-kinds'

const POINTER_AND_KEYS = 'click dblclick pointerdown pointerup pointerover pointerout keydown keyup'.split(
  ' ',
)
const SCENE_EVENTS = ['scene.ready', 'scene.dispose']
const OBJECT_EVENTS = ['object.ready', 'object.dispose']

const capabilities = new Map<string, Set<string>>()

/** What objects of a kind can be bound to, besides their own coming and going. */
export function registerObjTypeEventCapabilities(objType: string, eventNames: string[]) {
  if (!kindKey(objType)) throw new Error('[eventMechanism] registerObjTypeEventCapabilities requires objType')
  if (!Array.isArray(eventNames))
    throw new Error('[eventMechanism] registerObjTypeEventCapabilities requires eventNames array')
  // Replaces what the type had rather than adding to it. Names that aren't core events are dropped
  // without a word.
  capabilities.set(kindKey(objType), new Set(eventNames.filter(isCoreEventName).map(name => name.trim())))
}

for (const objType of ['scene', 'camera', 'light']) registerObjTypeEventCapabilities(objType, SCENE_EVENTS)
for (const objType of 'box group native mesh sphere ring infopanel domain'.split(' '))
  registerObjTypeEventCapabilities(objType, [...POINTER_AND_KEYS, ...SCENE_EVENTS])

export function isEventAllowedForObjType(objType: string, eventName: string) {
  const kind = kindKey(objType)
  if (OBJECT_EVENTS.includes(eventName))
    return kind !== '' && !RUNTIME_RECORD_TYPES.has(kind) && kind !== 'pass' && kind !== 'default'
  // A type that was not registered gets nothing from here. A camera may have `scene.ready` but not
  // `click`, unless it is registered anew.
  return capabilities.get(kind)?.has(eventName) === true
}
