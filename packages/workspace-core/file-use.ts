import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { isRecord } from '#contracts/json'
import { isSystemPath, mayBeCanvas } from '#contracts/workspace/project-layout'
import { isInternalAssetPath, isMarkdownFile, isWithin } from '#contracts/workspace/workspace-path'
import type { ReferenceScope } from '#contracts/workspace/workspace-reference'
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
export type FileFate = { kind: 'overwrite'; mime: string } | { kind: 'remove' } | { kind: 'rename' }

type FileReference = { path: string; kind: string }
type KnownUse = { revision: string; references: readonly FileReference[] }
type Reader = {
  /** Whether documents of this kind that lie in the changed tree itself may still use it. */
  follows(fate: FileFate): boolean
  references(scope: FileScope, path: string, owner: ReferenceScope): Promise<readonly FileReference[]>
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
    if (isSystemPath(path) || isInternalAssetPath(path)) return
    const rows = (await this.#index.rows(scope)).filter(row => !isFolder(row))
    const owner = this.referenceScope(scope)
    const key = JSON.stringify(owner)
    const known = this.#known.get(key) ?? new Map<string, KnownUse>()
    this.#known.set(key, known)
    // a canvas is no material of others, so one that is damaged is no reason to keep another in its place
    const isCanvas = fate.kind !== 'overwrite' && mayBeCanvas(path) && rows.some(row => row.path === path)
    const present = new Set(rows.map(row => row.path))
    for (const gone of [...known.keys()].filter(entry => !present.has(entry))) known.delete(gone)

    for (const [isUser, reader] of [
      [({ path }: FileRow) => mayBeCanvas(path), this.#canvases],
      [isDocument, this.#documents],
      [isCharacterFile, this.#characters],
    ] as const)
      for (const row of rows.filter(isUser)) {
        if (isWithin(row.path, path) && reader.follows(fate)) continue
        let entry = known.get(row.path)
        if (entry?.revision !== row.revision) {
          const references = await reader.references(scope, row.path, owner).catch(() => undefined)
          if (!references && isCanvas) continue
          if (!references) throw reader.unreadable(row.path)
          known.set(row.path, (entry = { revision: row.revision, references }))
        }
        if (entry.references.some(reference => touches(reference, path, fate))) throw reader.inUse(row.path)
      }
  }

  #canvases: Reader = {
    follows: fate => fate.kind === 'remove',
    references: async (scope, path, owner) => {
      if (!(await this.#reader.isCanvasFile(scope, path))) return []
      const { nodes } = JSON.parse((await this.#reader.read(scope, path)).bytes.toString('utf8'))
      if (!Array.isArray(nodes) || !nodes.every(node => isRecord(node) && typeof node.id === 'string'))
        throw new TypeError('a canvas without nodes')
      return canvasFileReferences(nodes, owner)
    },
    unreadable: path => failure(msg`无法确认画布 ${path} 的文件引用，原件已保留`, 409),
    inUse: path => failure(msg`该文件仍被画布 ${path} 作为原件使用，请保持原位，另存副本后整理`, 409),
  }

  #documents: Reader = {
    follows: fate => fate.kind !== 'overwrite', // a moved document's links are rewritten
    references: async (scope, path, owner) =>
      markdownFileReferences((await this.#reader.read(scope, path)).bytes.toString('utf8'), path, owner),
    unreadable: path => failure(msg`无法确认 ${path} 的素材引用，原件已保留`, 409),
    inUse: path => failure(msg`该文件仍被文档 ${path} 作为原件使用，请保持原位，另存副本后整理`, 409),
  }

  #characters: Reader = {
    ...this.#documents,
    follows: () => false,
    references: async (scope, path, owner) =>
      characterFileReferences((await this.#reader.read(scope, path)).bytes.toString('utf8'), owner).map(
        used => ({ path: used, kind: 'media' }),
      ),
    inUse: () => failure('该文件仍被角色使用，请保持原位，另存副本后整理', 409),
  }
}

const isCharacterFile = ({ path }: FileRow) => path === CHARACTERS_PATH

function isDocument({ path, mime }: FileRow) {
  return isMarkdownFile(path, mime) && !isSystemPath(path)
}

/** Replacing a file's text is fine for those who read it; replacing a picture changes their work. */
function touches(reference: FileReference, path: string, fate: FileFate) {
  if (!isWithin(reference.path, path)) return false
  if (fate.kind !== 'overwrite' || reference.kind === 'media') return true
  return reference.kind === 'link' && /^(image|audio|video)\//i.test(fate.mime)
}
