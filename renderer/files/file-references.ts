import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { currentScopeProject, DEFAULT_PROJECT } from '#renderer/scope'

/** A project file, wherever it is spoken of. */
export type WorkspaceFileReference = { path: string; project: string }

export const workspaceRef = (path: string): WorkspaceFileReference => ({
  path,
  project: currentScopeProject(),
})

/** The project file behind an address of this app; nothing for other addresses. */
export function workspaceRefFromUrl(address?: string | null): WorkspaceFileReference | undefined {
  const url = address ? URL.parse(address, location.href) : null
  const path = url?.searchParams.get('path')
  if (!path || url?.origin !== location.origin || url.pathname !== WORKSPACE_FILE_ROUTE) return undefined
  return { path, project: url.searchParams.get('project') || DEFAULT_PROJECT }
}

/** False for the addresses that nodes may hold in place of a project path. */
export const isPlainWorkspacePath = (text?: string) =>
  Boolean(text) && !/^(data:|blob:|https?:|\/api\/imagine\/)/i.test(text!)
