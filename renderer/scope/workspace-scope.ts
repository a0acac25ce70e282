import { failure } from '#contracts/errors'

/** Whose files the page shows, and of which project. */
export type WorkspaceScope = { owner: string; project: string }

export const DEFAULT_PROJECT = 'default'

let owner = ''
let csrf = ''
let chosenProject: string | undefined
const resetListeners = new Set<() => void>()

export const getWorkspaceScope = (): WorkspaceScope => ({ owner, project: currentScopeProject() })
export const currentScopeProject = () => chosenProject ?? DEFAULT_PROJECT

/** Nothing until somebody has chosen one: requests made before that name no project. */
export const chosenScopeProject = () => chosenProject

/**
 * Holds the scope in which a piece of work starts. `step` waits for a result and then fails if the page has moved
 * to another account or project meanwhile, so that nothing lands in the wrong one.
 */
export function workInScope() {
  const scope = getWorkspaceScope()
  return {
    scope,
    async step<T>(result: PromiseLike<T>) {
      try {
        return await result
      } finally {
        assertWorkspaceScope(scope)
      }
    },
  }
}

/** Fails, as a cancellation that nobody is told of, when the page shows another scope by now. */
export function assertWorkspaceScope(held: WorkspaceScope) {
  if (held.owner !== owner || held.project !== currentScopeProject()) throw scopeChanged()
}

const scopeChanged = () =>
  failure('工作区已切换，原任务保留在原项目，请返回原项目查看', 409, { scopeChanged: true })

let scopeEnd = new AbortController()

/** Aborts when the page leaves the scope that it shows now. */
export const scopeSignal = () => scopeEnd.signal

/** What a request that changes the workspace carries. Takes an owner or a workspace directory. */
export function workspaceOwnerHeaders(expected: string) {
  if (normalizeWorkspaceOwner(expected) !== owner)
    throw failure('工作区账号已切换，请刷新页面', 409, { scopeChanged: true })
  return { 'content-type': 'application/json', 'x-workspace-owner': owner, 'x-csrf-token': csrf }
}

export function setWorkspaceSession(newOwner = '', newCsrf = '', project?: string) {
  const before = getWorkspaceScope()
  owner = normalizeWorkspaceOwner(newOwner)
  csrf = newCsrf
  if (project !== undefined) setWorkspaceProject(project)
  if (owner !== before.owner && currentScopeProject() === before.project) resetScope()
}

export function setWorkspaceProject(project = DEFAULT_PROJECT) {
  const before = currentScopeProject()
  chosenProject = project || DEFAULT_PROJECT
  if (chosenProject !== before) resetScope()
}

/** Calls back whenever the account or the project changes: time to drop caches and stop requests. */
export function onWorkspaceScopeReset(listener: () => void) {
  resetListeners.add(listener)
  return () => void resetListeners.delete(listener)
}

function resetScope() {
  scopeEnd.abort(scopeChanged())
  scopeEnd = new AbortController()
  for (const listener of resetListeners) {
    try {
      listener()
    } catch (error) {
      console.warn('[workspace] 工作区缓存清理失败', error) // the others must still drop theirs
    }
  }
}

const DIRECTORY_PREFIX = 'quorvex:'

/** The id of one owner's project inside the page, known to canvas and settings as `workspaceDirectory`. */
export function workspaceStorageKey(ofOwner = '', project = DEFAULT_PROJECT) {
  const directory = DIRECTORY_PREFIX + withoutPrefix(ofOwner)
  return project && project !== DEFAULT_PROJECT ? `${directory}:${project}` : directory
}

/** Owners may hold colons themselves, so only the current one can be told from the project after it. */
export function normalizeWorkspaceOwner(value = '') {
  const plain = withoutPrefix(value)
  return plain.startsWith(`${owner}:`) ? owner : plain
}

const withoutPrefix = (value: string) =>
  value.startsWith(DIRECTORY_PREFIX) ? value.slice(DIRECTORY_PREFIX.length) : value
