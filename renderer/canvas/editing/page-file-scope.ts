import type { ReferenceScope } from '#contracts/workspace/workspace-reference'
import { DEFAULT_PROJECT, getWorkspaceScope } from '#renderer/scope'

/** Tells which file addresses in nodes mean files of the open project. */
export const pageFileScope = (): ReferenceScope => ({
  ...getWorkspaceScope(),
  defaultProject: DEFAULT_PROJECT,
  origin: location.origin,
})
