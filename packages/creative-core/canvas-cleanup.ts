import { failure } from '#contracts/errors'
import { msg, type Message } from '#contracts/i18n/message'
import { isRecord, parseJson, recordOf } from '#contracts/json'
import { mayBeLeft, nodeFolder, nodeOf } from '#contracts/workspace/project-layout'
import { isMarkdownFile, isWithin, isWorkspacePath } from '#contracts/workspace/workspace-path'
import { workspaceFileReference, type ReferenceScope } from '#contracts/workspace/workspace-reference'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { hasCanvasHeader, hasCanvasMarker } from './canvas-document.ts'
import { canvasFileReferences } from './canvas-references.ts'
import { CHARACTERS_PATH, characterFileReferences } from './character-references.ts'
import { getMarkdownFileReferences } from './markdown/markdown-references.ts'

/** What clean-up needs to know of a canvas. `formerNodes` have left it, and their files may still be there. */
export type CleanupCanvas = {
  path: string
  nodes: { id: string; data?: unknown }[]
  formerNodes?: readonly string[]
}

/** Reads a JSON file; undefined when it is no canvas. A canvas that can't be understood stops the clean-up. */
export function canvasCleanupDocument(bytes: Uint8Array, path: string): CleanupCanvas | undefined {
  const text = new TextDecoder().decode(bytes)
  const value = parseJson(text)
  if (value === undefined && hasCanvasHeader(text))
    throw failure(msg`无法确认画布 ${path} 的文件引用，画布与素材均未删除`, 409)
  if (!hasCanvasMarker(value)) return
  if (!isUtf8(bytes)) throw failure(msg`无法确认画布 ${path} 的字符编码，画布与素材均未删除`, 409)
  const { nodes } = value
  const ids = Array.isArray(nodes) ? nodes.map(node => (isRecord(node) ? node.id : undefined)) : ['']
  if (!ids.every(id => typeof id === 'string' && id !== '') || new Set(ids).size < ids.length)
    throw failure(msg`无法确认画布 ${path} 的节点归属，画布与素材均未删除`, 409)
  const formerNodes = Object.keys(recordOf(value.formerNodes))
  return { path, nodes: nodes as CleanupCanvas['nodes'], formerNodes }
}

/** The folders in which the nodes of a canvas have kept their files. */
export const nodeFoldersOf = ({ nodes, formerNodes = [] }: CleanupCanvas) =>
  [...nodes.map(({ id }) => id), ...formerNodes].map(nodeFolder)

export type CanvasCleanup = {
  /** The nodes' folders that are to go with their canvas. */
  directories: readonly string[]
  removedFiles: ReadonlySet<string>
  /** All canvases of the project, the removed ones too. */
  canvases: readonly CleanupCanvas[]
  /** All files of the project. */
  files: readonly { path: string; mime: string }[]
  scope: ReferenceScope
  /** Fails for a file that is not UTF-8. */
  readText: (path: string) => string | Promise<string>
  /** Files and folders that running jobs hold. */
  activePaths?: readonly unknown[]
}

/** All that may use the files of a project. */
export type FileUsers = Pick<CanvasCleanup, 'canvases' | 'files' | 'scope' | 'readText'>

/** Refuses to remove nodes' folders while anything that stays still uses a file in them, or might. */
export async function assertCanvasCleanupSafe(cleanup: CanvasCleanup) {
  const { directories, removedFiles, canvases } = cleanup
  if (!directories.length) return
  assertOwned(
    directories,
    canvases.filter(({ path }) => removedFiles.has(path)),
  )
  await findUses(cleanup, (_directory, refusal) => {
    throw failure(refusal, 409)
  })
}

/** The folders of removed nodes that nothing uses but what goes with them. */
export async function unusedNodeFolders(cleanup: CanvasCleanup) {
  for (let { directories } = cleanup; ;) {
    const used = new Set<string>()
    if (directories.length) await findUses({ ...cleanup, directories }, directory => used.add(directory))
    if (!used.size) return directories
    // what lies in a folder that stays can use others
    directories = directories.filter(directory => !used.has(directory))
  }
}

/**
 * Whether any canvas or document uses a file. That the node lives in whose folder it lies is no use of it. Fails where
 * something can't be read.
 */
export async function isFileUsed(file: string, users: FileUsers) {
  let isUsed = false
  await visitReferences({ ...users, directories: [], removedFiles: new Set() }, path => {
    isUsed ||= isWithin(file.toLowerCase(), path.toLowerCase())
  })
  return isUsed
}

async function findUses(cleanup: CanvasCleanup, found: (directory: string, refusal: Message) => void) {
  const { directories, removedFiles, canvases } = cleanup
  const folders = new Map(directories.map(directory => [directory.toLowerCase(), directory]))
  for (const canvas of canvases.filter(({ path }) => !removedFiles.has(path)))
    for (const folder of nodeFoldersOf(canvas)) {
      const directory = folders.get(folder.toLowerCase())
      if (directory)
        found(
          directory,
          msg`素材目录 ${directory} 仍被保留画布 ${canvas.path} 的节点使用，画布与素材均未删除`,
        )
    }
  await visitReferences(cleanup, (path, refuse) => {
    const [first, second] = path.toLowerCase().split('/')
    const used =
      second === undefined && first === 'assets'
        ? directories
        : [folders.get(`${first}/${second}`) ?? []].flat()
    for (const directory of used) found(directory, refuse(directory))
  })
}

/** Gives each path that something names which stays, and why a folder that holds it can't go. */
async function visitReferences(
  { directories, removedFiles, canvases, files, scope, readText, activePaths = [] }: CanvasCleanup,
  use: (path: string, refuse: (directory: string) => Message) => void,
) {
  const documents = files.filter(
    ({ path, mime }) => mime !== FOLDER_MIME && isMarkdownFile(path, mime) && !removedFiles.has(path),
  )
  const documentAt = new Map(documents.map(({ path }) => [path.toLowerCase(), path]))
  const unread = new Set<string>()

  const keep: typeof use = (path, refuse) => {
    use(path, refuse)
    const document = documentAt.get(path.toLowerCase())
    if (document !== undefined) unread.add(document)
  }

  for (const path of activePaths) {
    if (!isWorkspacePath(path)) throw failure('无法确认活跃任务的素材目录，画布与素材均未删除', 409)
    keep(path, directory => msg`素材目录 ${directory} 仍被活跃任务使用，画布与素材均未删除`)
  }
  for (const { path: canvas, nodes } of canvases.filter(({ path }) => !removedFiles.has(path))) {
    const references = canvasFileReferences(nodes, scope)
    for (const path of [...references.map(reference => reference.path), ...pathsIn(nodes, scope)])
      keep(path, directory => msg`素材目录 ${directory} 仍被保留画布 ${canvas} 使用，画布与素材均未删除`)
    for (const { path, kind } of references) if (kind === 'text' && !removedFiles.has(path)) unread.add(path)
  }
  // a text that a deleted node has left uses nothing, unless something else leads there
  const living = new Set(canvases.flatMap(({ nodes }) => nodes.map(({ id }) => id)))
  for (const { path } of documents) {
    const goes = directories.some(directory => isWithin(path, directory))
    if (!goes && (!mayBeLeft(path) || living.has(nodeOf(path)!))) unread.add(path)
  }
  if (files.some(({ path }) => path === CHARACTERS_PATH) && !removedFiles.has(CHARACTERS_PATH))
    unread.add(CHARACTERS_PATH)

  // reading a document can add others
  for (const document of unread)
    for (const path of await readReferences(document, readText, scope))
      keep(path, directory => msg`素材目录 ${directory} 仍被文档 ${document} 使用，画布与素材均未删除`)
}

function assertOwned(directories: readonly string[], removed: readonly CleanupCanvas[]) {
  const owned = new Set(removed.flatMap(nodeFoldersOf))
  for (const directory of directories)
    if (!owned.has(directory) || !isWorkspacePath(directory) || directory.split('/').length !== 2)
      throw failure(msg`素材目录 ${directory} 不属于本次删除的画布，画布与素材均未删除`, 409)
}

async function readReferences(path: string, readText: CanvasCleanup['readText'], scope: ReferenceScope) {
  try {
    const text = await readText(path)
    return path === CHARACTERS_PATH
      ? characterFileReferences(text, scope)
      : getMarkdownFileReferences(text, path, scope)
  } catch (cause) {
    throw failure(msg`无法确认文档 ${path} 的素材引用，画布与素材均未删除`, 409, { cause })
  }
}

/** Any text in a node may name a file, also where no rule of ours expects one. */
export function pathsIn(nodes: CleanupCanvas['nodes'], scope: ReferenceScope) {
  const paths: string[] = []
  const values: unknown[] = nodes.map(({ data }) => data)
  for (const value of values) {
    const reference = workspaceFileReference(value, scope)
    if (reference?.sameScope) paths.push(reference.path)
    if (typeof value === 'object' && value !== null)
      for (const inner of Object.values(value)) values.push(inner)
  }
  return paths
}

function isUtf8(bytes: Uint8Array) {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    return true
  } catch {
    return false
  }
}
