import { failure, statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { isRecord } from '#contracts/json'
import { isAppFile, mayBeCanvas, mayBeLeft, nodeOf } from '#contracts/workspace/project-layout'
import { isInternalAssetPath, isMarkdownFile, isWithin } from '#contracts/workspace/workspace-path'
import type { ReferenceScope } from '#contracts/workspace/workspace-reference'
import { pathsIn } from '#creative-core/canvas-cleanup'
import { canvasFileReferences } from '#creative-core/canvas-references'
import { CHARACTERS_PATH, characterFileReferences } from '#creative-core/character-references'
import { markdownFileReferences } from '#creative-core/markdown/markdown-references'
import { DEFAULT_PROJECT_ID } from '#runtime-core/http/request-project'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { FileIndex, FileRow } from './file-index.ts'
import type { FileScope } from './file-scope.ts'
import { isFolder } from './file-index.ts'
import type { FileReader } from './file-reader.ts'

/** What is about to happen to a file that others may use in place. */
export type FileFate =
  | { kind: 'overwrite'; mime: string }
  /** The user may also delete what a node has left behind. */
  | { kind: 'remove'; byUser?: boolean }
  | { kind: 'rename' }

type FileReference = { path: string; kind: string }
type Use = {
  references: readonly FileReference[]
  /** Of a canvas: its nodes, and all that is said there of nodes' files. */
  nodes?: readonly string[]
  mentions?: readonly string[]
}
type KnownUse = Use & { revision: string }
type Reader = {
  /** Whether documents of this kind that lie in the changed tree itself may still use it. */
  follows(fate: FileFate): boolean
  read(scope: FileScope, path: string, owner: ReferenceScope): Promise<Use>
  unreadable(path: string): Error
  inUse(path: string): Error
}

/** Refuses to change a file under a canvas, a document or a saved character that uses it. */
export class FileUse {
  #index: FileIndex
  #reader: FileReader
  /** By owner and project, then by path: a document is read again only when it has changed. */
  #known = new Map<string, Map<string, KnownUse>>()

  constructor(index: FileIndex, reader: FileReader) {
    this.#index = index
    this.#reader = reader
  }

  referenceScope({ project }: FileScope): ReferenceScope {
    const { referenceScope, referenceOwner } = this.#index.hooks
    const owner = referenceOwner?.() ?? LOCAL_USER
    return referenceScope?.(project) ?? { owner, project, defaultProject: DEFAULT_PROJECT_ID }
  }

  async assertUnused(scope: FileScope, path: string, fate: FileFate) {
    const isLeft = fate.kind === 'remove' && fate.byUser && mayBeLeft(path)
    if (isAppFile({ path }) || (isInternalAssetPath(path) && !isLeft)) return
    if (fate.kind === 'overwrite' && isText(path, fate.mime)) return // who uses a text wants the new one
    const rows = (await this.#index.rows(scope)).filter(row => !isFolder(row))
    const owner = this.referenceScope(scope)
    const known = this.#knownAmong(rows, owner)
    // a canvas is no material of others, so one that is damaged is no reason to keep another in its place
    const isCanvas = fate.kind !== 'overwrite' && mayBeCanvas(path) && rows.some(row => row.path === path)
    const nodes = new Set<string | undefined>()
    const named = new Set<string>()

    const check = async (row: FileRow, reader: Reader) => {
      if (isWithin(row.path, path) && reader.follows(fate)) return
      let use: Use | undefined = known.get(row.path)
      if (known.get(row.path)?.revision !== row.revision) {
        use = await reader.read(scope, row.path, owner).catch(error => {
          // what has lost its content uses nothing, until that comes back
          if (isCanvas || (reader !== this.#canvases && statusOf(error) === 404)) return undefined
          throw reader.unreadable(row.path)
        })
        if (use) known.set(row.path, { ...use, revision: row.revision })
      }
      for (const id of use?.nodes ?? []) nodes.add(id)
      for (const reference of use?.references ?? []) {
        if (touches(reference, path, fate)) throw reader.inUse(row.path)
        named.add(reference.path)
      }
      if (isLeft && (use?.nodes?.includes(nodeOf(path)!) || use?.mentions?.includes(path)))
        throw reader.inUse(row.path)
    }
    for (const row of rows.filter(({ path }) => mayBeCanvas(path))) await check(row, this.#canvases)
    // a text that a deleted node has left uses nothing, unless something else leads there
    const isAlive = ({ path }: FileRow) => !mayBeLeft(path) || nodes.has(nodeOf(path)) || named.has(path)
    const documents = new Set(rows.filter(isDocument))
    for (let alive; (alive = [...documents].filter(isAlive)).length;)
      for (const row of alive) {
        documents.delete(row)
        await check(row, this.#documents)
      }
    for (const row of rows.filter(isCharacterFile)) await check(row, this.#characters)
    if (!isLeft) return
    const active = (await this.#index.hooks.canvasCleanupReferences?.(scope.project)) ?? []
    if (active.some(held => isWithin(path, held))) throw failure('该文件仍被正在进行的任务使用', 409)
  }

  #knownAmong(rows: readonly FileRow[], owner: ReferenceScope) {
    const key = JSON.stringify(owner)
    const known = this.#known.get(key) ?? new Map<string, KnownUse>()
    this.#known.set(key, known)
    const present = new Set(rows.map(row => row.path))
    for (const gone of [...known.keys()].filter(entry => !present.has(entry))) known.delete(gone)
    return known
  }

  #canvases: Reader = {
    follows: fate => fate.kind === 'remove',
    read: async (scope, path, owner) => {
      if (!(await this.#reader.isCanvasFile(scope, path))) return { references: [] }
      const { nodes } = JSON.parse((await this.#reader.read(scope, path)).bytes.toString('utf8'))
      if (!Array.isArray(nodes) || !nodes.every(node => isRecord(node) && typeof node.id === 'string'))
        throw new TypeError('a canvas without nodes')
      return {
        references: canvasFileReferences(nodes, owner),
        nodes: nodes.map(({ id }) => id),
        mentions: pathsIn(nodes, owner).filter(isInternalAssetPath),
      }
    },
    unreadable: path => failure(msg`无法确认画布 ${path} 的文件引用，原件已保留`, 409),
    inUse: path => failure(msg`该文件仍被画布 ${path} 作为原件使用，请保持原位，另存副本后整理`, 409),
  }

  #documents: Reader = {
    follows: fate => fate.kind !== 'overwrite', // a moved document's links are rewritten
    read: async (scope, path, owner) => {
      const text = (await this.#reader.read(scope, path)).bytes.toString('utf8')
      return { references: markdownFileReferences(text, path, owner) }
    },
    unreadable: path => failure(msg`无法确认 ${path} 的素材引用，原件已保留`, 409),
    inUse: path => failure(msg`该文件仍被文档 ${path} 作为原件使用，请保持原位，另存副本后整理`, 409),
  }

  #characters: Reader = {
    follows: () => false,
    read: async (scope, path, owner) => {
      const paths = characterFileReferences(
        (await this.#reader.read(scope, path)).bytes.toString('utf8'),
        owner,
      )
      return { references: paths.map(used => ({ path: used, kind: 'media' })) }
    },
    unreadable: () =>
      failure('已保存的角色无法读取，不能确认它们使用的文件。请先在“我的角色”中搁置损坏的文件', 409),
    inUse: () => failure('该文件仍被角色使用，请保持原位，另存副本后整理', 409),
  }
}

const isCharacterFile = ({ path }: FileRow) => path === CHARACTERS_PATH

const isDocument = (row: FileRow) => isMarkdownFile(row.path, row.mime) && !isAppFile(row)

const isText = (path: string, mime: string) => isMarkdownFile(path, mime) || /^text\//i.test(mime)

/** Replacing a file's text is fine for those who read it; replacing a picture changes their work. */
function touches(reference: FileReference, path: string, fate: FileFate) {
  if (!isWithin(reference.path, path)) return false
  if (fate.kind !== 'overwrite' || reference.kind === 'media') return true
  return reference.kind === 'link' && /^(image|audio|video)\//i.test(fate.mime)
}
