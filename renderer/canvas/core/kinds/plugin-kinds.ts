import { computed, reactive, shallowReactive, type Component } from 'vue'
import { isRecord, type JsonRecord } from '#contracts/json'
import { isBuiltInNode } from '#contracts/plugins/built-in-nodes'
import type { NodePort } from '#renderer/canvas/core/ports/typed-values'
import { onWorkspaceScopeReset } from '#renderer/scope'

/** A plug-in's body, which may say of itself what menus must know before there is a node. */
export type PluginBody = Component & { icon?: Component; handles?: unknown }

const noKinds = () => ({
  /** The list of plug-ins is being read: a type that isn't known may yet be one. */
  reading: false,
  /** The kinds that are switched on, sorted by type. */
  listed: [] as readonly { type: string; label: string }[],
  /** The rest goes by type. A body stays when its plug-in leaves the list, so that its nodes are still drawn. */
  bodies: shallowReactive(new Map<string, PluginBody>()),
  loads: shallowReactive(new Map<string, Promise<void>>()),
  errors: shallowReactive(new Map<string, string>()),
  configs: new Map<string, JsonRecord>(),
})

/** The kinds that the project's plug-ins bring, for all of its canvases. `nodes/plugin` fills it. */
export const pluginKinds = shallowReactive(noKinds())
onWorkspaceScopeReset(() => Object.assign(pluginKinds, noKinds()))

/** All kinds that will come are there, or have failed. */
export const pluginKindsSettled = computed(() => !pluginKinds.reading && !pluginKinds.loads.size)

export const pluginTypeOf = (name: string) => `remote-${name}`
export const pluginNameOf = (type: string) => type.slice('remote-'.length)

/** Whether only a plug-in could draw nodes of this type. */
export const isPluginType = (type = '') => type.startsWith('remote-') && !isBuiltInNode(pluginNameOf(type))

/** The settings of a kind. The record stays the same when they are saved anew, so whoever holds it follows. */
export function nodeConfig(type: string) {
  const config = pluginKinds.configs.get(type) ?? reactive<JsonRecord>({})
  pluginKinds.configs.set(type, config)
  return config
}

/** A copy of the ports that a kind's body declares. */
export function declaredPorts(type: string): NodePort[] {
  const declared = pluginKinds.bodies.get(type)?.handles
  const isPort = (port: unknown) => isRecord(port) && typeof port.id === 'string' && port.dataType
  return Array.isArray(declared) ? JSON.parse(JSON.stringify(declared.filter(isPort))) : []
}
