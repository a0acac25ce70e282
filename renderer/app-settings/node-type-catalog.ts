import { BUILT_IN_NODES } from '#contracts/plugins/built-in-nodes'

/** The kinds of node that the canvas offers, in menu order. */
export const nodeTypeCatalog = BUILT_IN_NODES.map(({ name, displayName, group }) => ({
  type: `remote-${name}` as const,
  label: displayName,
  group,
}))
