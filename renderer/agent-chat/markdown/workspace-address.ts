import type { InjectionKey, Ref } from 'vue'

/** The project of the text that is being drawn. */
export const markdownDirectory: InjectionKey<Readonly<Ref<string | undefined>>> = Symbol('markdownDirectory')

export const isWorkspaceRelative = (address: string) =>
  Boolean(address) && !/^([a-z][a-z\d+.-]*:|[/\\#])/i.test(address)

/** The path that an address names; nothing where it can't be decoded. */
export function addressPath(address: string) {
  try {
    return decodeURIComponent(address.split(/[?#]/)[0]!)
  } catch {
    return undefined
  }
}

/** The project file behind a relative address; nothing for one that could lead out of the project. */
export function workspacePathOf(address: string) {
  const path = isWorkspaceRelative(address) ? addressPath(address) : undefined
  if (!path || !isWorkspaceRelative(path) || /[\\\0-\x1f]/.test(path)) return
  return path.split('/').includes('..') ? undefined : path.replace(/^(\.\/)+/, '')
}
