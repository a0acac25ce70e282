import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'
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

/** What a user is told when the server lacks what an operation needs to be safe. */
const missingTexts = {
  copyFilesBatch: '当前服务尚不支持批量素材复制，请更新后重试',
  copyCanvasSnapshots: '当前服务尚不支持独立复制画布，复制已停止',
  nonRecursiveRemove: '当前服务无法保证保留目录内容，删除已停止',
  treeSourceEntries: '当前服务无法核对选中的文件版本，请更新后重试',
}

/** The way to one project's files, for the account and project that the page shows now. */
export function connectFiles(directory: string) {
  const owner = normalizeWorkspaceOwner(directory)
  const project = currentScopeProject()
  const scope = { origin: location.origin, owner, project, defaultProject: DEFAULT_PROJECT }
  /** Requests name every project but the default one. */
  const namedProject = project === DEFAULT_PROJECT ? undefined : project
  const key = workspaceStorageKey(owner, project)
  const known = knownFilesOf(key)
  /** Not for work that began in another project, and asks for its files only now. */
  const isShown = workspaceStorageKey(directory) === key

  /** Fails when the page shows another account or project by now. */
  function headers() {
    if (!isShown || currentScopeProject() !== project)
      throw failure('工作区项目已切换，请刷新页面', 409, { scopeChanged: true })
    return workspaceOwnerHeaders(owner)
  }

  /** Gives failures too: the caller reads them. */
  const request = (address: string, init: RequestInit = {}) =>
    fetch(address, { cache: 'no-store', ...init, headers: { ...headers(), ...(init.headers as object) } })

  async function listFiles(signal?: AbortSignal) {
    const body = await readReply(await request(fileAddress({ project: namedProject }), { signal }))
    const { entries, filesRevision } = body
    if (!isFileList(entries)) throw unconfirmed()
    known.capabilities = isRecord(body.capabilities) ? body.capabilities : {}
    if (known.capabilities.guardedCanvasRemove !== true) return { entries, guardedCanvasRemove: false }
    if (!isFilesRevision(filesRevision)) throw unconfirmed()
    return { entries, guardedCanvasRemove: true, filesRevision }
  }

  /** A server that could do something once still can; one that couldn't is asked again. */
  async function canDo(capability: keyof typeof missingTexts | 'copyFiles' | 'markdownFileLinks') {
    if (known.capabilities[capability] !== true) await listFiles()
    return known.capabilities[capability] === true
  }

  return {
    owner,
    project,
    namedProject,
    known,
    headers,
    request,
    listFiles,
    canDo,
    async demand(capability: keyof typeof missingTexts) {
      if (!(await canDo(capability))) throw workspaceFileError(missingTexts[capability], 501)
    },
    /** The plain path where an address means a file of this project; other texts stay as they are. */
    ownPath(path: string) {
      const reference = workspaceFileReference(path, scope)
      if (reference?.sameScope === false) throw workspaceFileError('节点不能读取其他账号或项目的文件', 409)
      return reference?.path ?? path
    },
  }
}

/** An address with the given values in the given order: watchers compare its text. */
export function fileAddress(query: Record<string, string | undefined>, route = WORKSPACE_FILE_ROUTE) {
  const given = Object.entries(query).filter(([, value]) => value !== undefined)
  const text = given.map(([name, value]) => `${name}=${encodeURIComponent(value!)}`).join('&')
  return text ? `${route}?${text}` : route
}
