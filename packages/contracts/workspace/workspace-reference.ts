import { hasUrlScheme, isWorkspacePath } from './workspace-path.ts'

/** Whose document is being read: references into other projects or accounts are not its own. */
export type ReferenceScope = {
  /** The origin that an absolute file address must carry. */
  origin?: string
  /** With "local" the address's owner is not compared. */
  ownerMode?: string
  owner: string
  project: string
  /** The project meant by an address that names none. */
  defaultProject: string
}

export type WorkspaceReference = { path: string; sameScope: boolean }

/** The server's route for project files; documents and nodes store its addresses. */
export const WORKSPACE_FILE_ROUTE = '/api/imagine/workspace/files'

/** The project file that a relative path or a file address means; undefined when it means none. */
export function workspaceFileReference(
  value: unknown,
  scope?: ReferenceScope,
): WorkspaceReference | undefined {
  if (typeof value !== 'string' || !value.trim()) return
  if (isWorkspacePath(value) && !hasUrlScheme(value)) return { path: value, sameScope: true }
  const url = parseWorkspaceUrl(value, scope)
  const path = url?.searchParams.get('path')
  if (url?.pathname !== WORKSPACE_FILE_ROUTE || !isWorkspacePath(path)) return
  return { path, sameScope: !scope || inScope(url, scope) }
}

/** Without an origin, addresses are read against one that can never be reached. */
export function parseWorkspaceUrl(value: string, scope?: ReferenceScope) {
  return URL.parse(value, scope?.origin || 'http://workspace.invalid')
}

function inScope(url: URL, { origin, ownerMode, owner, project, defaultProject }: ReferenceScope) {
  const local = ownerMode === 'local'
  return (
    (origin ? url.origin === origin : !local) &&
    (local || (url.searchParams.get('owner') ?? owner) === owner) &&
    (url.searchParams.get('project') || defaultProject) === project
  )
}
