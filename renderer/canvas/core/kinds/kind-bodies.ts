import { shallowReactive, type Component } from 'vue'
import { pluginKinds } from './plugin-kinds.ts'

/** What is inside the frame of a kind's nodes; it loads when the first of them is drawn. */
export type BodyLoader = () => Promise<{ default: Component }>

const loaders = new Map<string, BodyLoader>()
const loaded = shallowReactive(new Map<string, Component>())

/** Says what draws nodes of a type: a component, or how to fetch one. */
export function enterKindBody(type: string, body: { component: Component } | { load: BodyLoader }) {
  if ('load' in body) loaders.set(type, body.load)
  else loaded.set(type, body.component)
}

/** What draws nodes of a type; nothing while its code isn't there. */
export const kindBody = (type: string) => loaded.get(type) ?? pluginKinds.bodies.get(type)

/** Fetches the code of a kind. A type that is none has nothing to fetch. */
export async function loadKindBody(type = '') {
  const load = loaders.get(type)
  if (load && !loaded.has(type)) loaded.set(type, (await load()).default)
}
