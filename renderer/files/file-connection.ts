import type { Endpoint } from '#contracts/api/endpoint'
import { failure } from '#contracts/errors'
import { WORKSPACE_FILE_ROUTE, workspaceFileReference } from '#contracts/workspace/workspace-reference'
import {
  currentScopeProject,
  DEFAULT_PROJECT,
  normalizeWorkspaceOwner,
  workspaceOwnerHeaders,
  workspaceStorageKey,
} from '#renderer/scope'
import { workspaceFileError } from './file-error.ts'
import { isFileList, isFilesRevision } from './file-list.ts'
import { readReply, unconfirmed } from './file-reply.ts'
import { knownFilesOf } from './known-files.ts'

export type FileConnection = ReturnType<typeof connectFiles>

/**
 * The way to one project's files, for the account and project that the page shows now; or for `left`, a project of the
 * same account that it may have left.
 */
export function connectFiles(directory: string, left?: string) {
  const owner = normalizeWorkspaceOwner(directory)
  const project = left ?? currentScopeProject()
  const scope = { origin: location.origin, owner, project, defaultProject: DEFAULT_PROJECT }
  /** Requests name every project but the default one. */
  const namedProject = left ?? (project === DEFAULT_PROJECT ? undefined : project)
  const key = workspaceStorageKey(owner, project)
  const known = knownFilesOf(key)
  /** Not for work that began in another project, and asks for its files only now. */
  const isShown = workspaceStorageKey(directory) === key

  /** Fails when the page shows another account or project by now. */
  function headers() {
    if (!left && (!isShown || currentScopeProject() !== project))
      throw failure('工作区项目已切换，请刷新页面', 409, { scopeChanged: true })
    return workspaceOwnerHeaders(owner)
  }

  /** Gives failures too: the caller reads them. A foreign address, as a node may hold one, never gets our headers. */
  async function request(address: string, init: RequestInit = {}) {
    if (URL.parse(address, location.href)?.origin !== location.origin)
      throw workspaceFileError('文件路径无效', 422)
    return fetch(address, {
      cache: 'no-store',
      ...init,
      headers: { ...headers(), ...(init.headers as object) },
    })
  }

  /** As `ask` does it, for this project and with this client's failures. */
  async function change<Input extends object, Output>(
    { path, method }: Endpoint<Input, Output>,
    input: Input,
    signal?: AbortSignal,
  ) {
    const address = fileAddress({ project: namedProject }, path)
    const reply = await request(address, { method, body: JSON.stringify(input), signal })
    return (await readReply(reply)) as Output
  }

  async function listFiles(signal?: AbortSignal) {
    const body = await readReply(await request(fileAddress({ project: namedProject }), { signal }))
    const { entries, filesRevision } = body
    if (!isFileList(entries) || !isFilesRevision(filesRevision)) throw unconfirmed()
    return { entries, filesRevision }
  }

  return {
    owner,
    project,
    namedProject,
    known,
    headers,
    request,
    change,
    listFiles,
    /** The plain path where an address means a file of this project; other texts stay as they are. */
    ownPath(path: string) {
      const reference = workspaceFileReference(path, scope)
      if (reference?.sameScope === false) throw workspaceFileError('节点不能读取其他账号或项目的文件', 409)
      return reference?.path ?? path
    },
  }
}

/** An address with the given values in the given order: watchers compare its text. */
export function fileAddress(query: Record<string, string | undefined>, route: string = WORKSPACE_FILE_ROUTE) {
  const given = Object.entries(query).filter(([, value]) => value !== undefined)
  const text = given.map(([name, value]) => `${name}=${encodeURIComponent(value!)}`).join('&')
  return text ? `${route}?${text}` : route
}
