import { trimmed } from '#renderer/scene-engine/basics/values'
import { idOf } from '#renderer/scene-engine/document/identities'
import {
  addBinding,
  describeEventTarget,
  getBindings,
  type BindingPayload,
} from '#renderer/scene-engine/complete/events/event-bindings'
import type { EventContext } from '#renderer/scene-engine/complete/events/event-context'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import type {
  EventListenerManager,
  GlobalListener,
} from '#renderer/scene-engine/complete/services/event-manager-slot'
import { Group, type Object3D } from 'three'
import { dismissTriggerOf, isPanelRecord } from './panel-record.ts'

type DismissContext = { manager: EventListenerManager; sceneToken?: string; runtimeScope?: Scope }

const BUILT_IN = 'infoPanel.dismiss'

/** Managers whose scene already hides its panels on Escape. */
const listeningForEscape = new WeakSet<EventListenerManager>()

/** Makes a click, a double click or Escape hide the panels that ask for it. Gives the new bindings' ids. */
export function bindInfoPanelDismissals(root: Object3D, context: DismissContext) {
  const ids: string[] = []
  let hidesOnEscape = false
  root.traverse(panel => {
    if (panel === root || !isPanelRecord(attachedRecordOf(panel))) return
    if (dismissTriggerOf(attachedRecordOf(panel)) === 'keydown') hidesOnEscape = true
    else ids.push(...addInfoPanelDismissBinding(panel, context))
  })
  if (hidesOnEscape) listenForEscape(root, context.manager)
  return ids
}

/** For one panel, in place of what it had. */
export function registerInfoPanelDismiss(panel: Object3D | null, context: DismissContext) {
  const { manager, sceneToken } = context
  if (!panel || !manager) return []
  const scope = completeContext(context.runtimeScope ?? panel)
  const record = attachedRecordOf(panel)
  const old = getBindings(idOf(record), undefined, scope).filter(
    binding => isDismissal(binding.payload) && (!trimmed(sceneToken) || binding.sceneToken === sceneToken),
  )
  for (const { id } of old) scope.eventBindingRegistry.removeBinding(id)
  for (const { eventName } of old) manager.notifyBindingRemoved(eventName)
  if (dismissTriggerOf(record) === 'keydown') listenForEscape(rootOf(panel), manager)
  return addInfoPanelDismissBinding(panel, { ...context, runtimeScope: scope })
}

export function setInfoPanelVisibility(object: Object3D, visible: boolean, { applyToSubtree = true } = {}) {
  const targets: Object3D[] = []
  if (applyToSubtree) object.traverse(node => attachedRecordOf(node) && targets.push(node))
  for (const target of targets.length > 0 ? targets : [object]) {
    target.visible = visible
    if (!(target instanceof Group)) for (const material of materialsOf(target)) material.visible = visible
  }
}

function addInfoPanelDismissBinding(panel: Object3D, { manager, sceneToken, runtimeScope }: DismissContext) {
  const target = describeEventTarget(panel)
  const eventName = dismissTriggerOf(attachedRecordOf(panel))
  if (target?.objType !== 'infopanel' || (eventName !== 'click' && eventName !== 'dblclick')) return []
  const scope = runtimeScope ?? panel
  const isBound = getBindings(target.halvixId, eventName, scope).some(
    binding => isDismissal(binding.payload) && (!trimmed(sceneToken) || binding.sceneToken === sceneToken),
  )
  if (isBound) return []
  const payload = {
    builtin: BUILT_IN,
    handler: ({ object }: EventContext) => dismiss(object ?? panel),
  }
  const binding = addBinding(
    { ...target, executorKind: 'core', eventName, source: 'runtime', payload, sceneToken },
    scope,
  )
  if (!binding) return []
  manager.notifyBindingAdded(eventName)
  return [binding.id]
}

const isDismissal = (payload: BindingPayload | null) => payload?.builtin === BUILT_IN

function dismiss(panel: Object3D) {
  setInfoPanelVisibility(panel, false, { applyToSubtree: false })
  Object.assign(attachedRecordOf(panel) ?? {}, { visible: false })
}

/** Once for each manager, however many panels there are. */
function listenForEscape(root: Object3D, manager: EventListenerManager) {
  if (listeningForEscape.has(manager)) return
  const listener: GlobalListener = ({ nativeEvent }) => {
    if (!(nativeEvent instanceof KeyboardEvent) || nativeEvent.key !== 'Escape') return
    nativeEvent.preventDefault()
    root.traverse(object => {
      const record = attachedRecordOf(object)
      if (object.visible && isPanelRecord(record) && dismissTriggerOf(record) === 'keydown') dismiss(object)
    })
  }
  if (manager.registerGlobalListener('keydown', listener)) listeningForEscape.add(manager)
}

function rootOf(object: Object3D) {
  let root = object
  while (root.parent) root = root.parent
  return root
}
