/** The account and the project that the page works for now. */

export {
  assertWorkspaceScope,
  chosenScopeProject,
  currentScopeProject,
  DEFAULT_PROJECT,
  getWorkspaceScope,
  normalizeWorkspaceOwner,
  onWorkspaceScopeReset,
  scopeSignal,
  setWorkspaceProject,
  setWorkspaceSession,
  workInScope,
  workspaceOwnerHeaders,
  type WorkspaceScope,
  workspaceStorageKey,
} from './workspace-scope.ts'
