/*
 * Runs the list of actions that a binding carries, finding a handler by the action's `type`.
 * Handlers stand in one map for the whole module, so a registration isn't tied to a scene. The
 * work is a generator: a handler's result is yielded to whoever drives the steps, and what comes
 * back is stored before the next action starts.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import type { Steps } from '#renderer/scene-engine/basics/pending'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { actionsOf } from '#renderer/scene-engine/document/event-entries'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { resolveScriptRef } from '#renderer/scene-engine/complete/scripts/object-handle'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import type { Object3D } from 'three'
import type { EventBinding } from './event-bindings.ts'
import type { EventContext } from './event-context.ts'

export type ActionContext = EventContext & {
  sourceBinding: EventBinding
  actions: JsonRecord[]
  record: ObjectRecord | null
  object3D: Object3D | null
  ref(reference: unknown): Object3D | null
}
export type ActionHandler = (action: JsonRecord, context: ActionContext) => unknown
type ActionResult = { ok: true; result: unknown } | { ok: false; skipped: true }

const handlers = new Map<string, ActionHandler>()

/** Lets a host give a meaning to the actions of one `type`. The engine has none of its own. */
export function registerActionHandler(type: string, handler: ActionHandler) {
  // A blank type is ignored, and a second handler for the same type replaces the first.
  if (trimmed(type)) handlers.set(trimmed(type), handler)
}

/** One after another. One that fails ends the rest, unless it says `continueOnError`. */
export function* runBindingActions(binding: EventBinding, context: EventContext): Steps<ActionResult[]> {
  // The entry in the record wins; `payload.actions` counts only where there is no `eventConfig`.
  const actions = binding.payload?.eventConfig
    ? actionsOf(binding.payload.eventConfig)
    : (binding.payload?.actions ?? [])
  const { object = null, halvixId, eventName } = context
  const actionContext: ActionContext = {
    ...context,
    binding,
    sourceBinding: binding,
    actions,
    record: (object && attachedRecordOf(object)) ?? null,
    object3D: object,
    ref: reference => resolveScriptRef(reference, context),
  }
  const results: ActionResult[] = []
  for (const action of actions) {
    const type = trimmed(action.type)
    const handler = handlers.get(type)
    if (!handler) {
      // An unknown type doesn't end the list; it leaves a `skipped` result in its place.
      sceneLogger.warn('[eventMechanism] action skipped: unregistered type', { type, halvixId, eventName })
      results.push({ ok: false, skipped: true })
      continue
    }
    try {
      results.push({ ok: true, result: yield handler(action, actionContext) })
    } catch (error) {
      // Needs a literal true to go on. The failed action leaves no result, so three actions whose
      // second fails give two results, and positions no longer match those of `actions`.
      if (action.continueOnError !== true) throw error
      sceneLogger.warn('[eventMechanism] action failed; continuing', { type, halvixId, eventName, error })
    }
  }
  return results
}
