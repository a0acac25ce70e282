/** "node" plug-ins add canvas nodes, "ext" plug-ins add file viewers. */
export type PluginKind = 'node' | 'ext'

export const MAX_PLUGIN_BYTES = 20 * 1024 * 1024

/** What a script's first line begins with, and the object of the page on which the script registers itself. */
const kinds = {
  node: { header: 'quorvexNode', registry: 'quorvexNodes' },
  ext: { header: 'quorvexExt', registry: 'quorvexExts' },
} as const

/** The JSON in a script's first line; undefined without one. Throws when it is malformed. */
export function readPluginMetadata(script: string, kind: PluginKind): unknown {
  const header = new RegExp(`^/\\*! ${kinds[kind].header}:(.*?) \\*/(?:\\r?\\n|$)`).exec(script)?.[1]
  return header === undefined ? undefined : JSON.parse(header)
}

export const pluginExportNames = (kind: PluginKind): [string] => [kinds[kind].registry]

/** The names under which a script registers itself: first those after a dot, then those in brackets. */
export function inspectPluginExports(script: string, kind: PluginKind): string[] {
  const { registry } = kinds[kind]
  const name = '([a-zA-Z][a-zA-Z\\d]*)'
  return [`\\s*\\.\\s*${name}`, `\\s*\\[\\s*["']${name}["']\\s*\\]`].flatMap(member =>
    Array.from(script.matchAll(new RegExp(registry + member, 'g')), match => match[1]!),
  )
}

/** Whether a script may ask for the canvas service of that name. */
export const usesCanvasHost = (script: string, hostName: string) => script.includes(hostName)

/** The key under which the canvas offers a service to its nodes, also to those of plug-ins. */
export const canvasInjectionKey = (serviceName: string) => Symbol.for(serviceName)
