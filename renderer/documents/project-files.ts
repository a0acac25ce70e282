import { isUnnamedAsset, safeAssetName } from '#contracts/workspace/asset-name'
import { isAppFile, mayBeCanvas, nodeOf } from '#contracts/workspace/project-layout'
import { isMarkdownFile } from '#contracts/workspace/workspace-path'
import { readFileHeader, type WorkspaceFileEntry } from '#renderer/files'
import type { DocumentScope } from './document-scope.ts'
import { fewAtATime } from './few-at-a-time.ts'
import type { DocumentSelection } from './resources.ts'

export type ProjectFiles = ReturnType<typeof createProjectFiles>

/** Nodes keep their texts there, in files that users know as the nodes. */
const mayBeNodeText = (path: string) => nodeOf(path) !== undefined && isMarkdownFile(path)

/** The project's files as the documents show them. */
export function createProjectFiles({ files, host }: Pick<DocumentScope, 'files' | 'host'>) {
  let tested = new Map<string, { revision: string; isCanvas?: boolean }>()

  /** A file is tested once for each revision. */
  async function findCanvases(entries: readonly WorkspaceFileEntry[], signal: AbortSignal) {
    const possible = entries.filter(
      entry => entry.type === 'file' && mayBeCanvas(entry.path) && !isAppFile(entry),
    )
    const tests = await fewAtATime(possible, async ({ path, revision }) => {
      signal.throwIfAborted()
      const known = tested.get(path)
      const test =
        known?.revision === revision && known.isCanvas !== undefined
          ? known
          : await readFileHeader(files, path)
      return [path, { isCanvas: test?.isCanvas, revision }] as const
    })
    tested = new Map(tests)
    return new Set(tests.flatMap(([path, { isCanvas }]) => (isCanvas ? path : [])))
  }

  /** The nodes that keep their text in a file, by that file. A canvas that can't be read has none. */
  async function findNodeTexts(
    entries: readonly WorkspaceFileEntry[],
    signal: AbortSignal,
    canvases?: ReadonlySet<string>,
  ) {
    const nodes = new Map<string, DocumentSelection>()
    if (!entries.some(({ path }) => mayBeNodeText(path))) return nodes
    const paths = canvases ?? (await findCanvases(entries, signal))
    const files = entries.filter(({ path }) => paths.has(path))
    await fewAtATime(files, async ({ path: canvasPath, revision }) => {
      const found = await host.listTextNodes(canvasPath, signal, revision).catch(() => [])
      for (const { file, nodeId, label } of found) if (file) nodes.set(file, { canvasPath, nodeId, label })
    })
    signal.throwIfAborted()
    return nodes
  }

  /** What nobody has named is called after its node. */
  async function nameByNodes(
    entries: readonly WorkspaceFileEntry[],
    signal: AbortSignal,
    canvases: ReadonlySet<string>,
  ) {
    const isUnnamed = (entry: WorkspaceFileEntry) => entry.type === 'file' && isUnnamedAsset(entry)
    if (!entries.some(isUnnamed)) return entries
    const titles = new Map<string, string>()
    const files = entries.filter(({ path }) => canvases.has(path))
    await fewAtATime(files, async ({ path, revision }) => {
      const found = await host.listFilmTitles(path, signal, revision).catch(() => [])
      for (const [node, title] of found) titles.set(node, title)
    })
    return entries.map(entry => {
      const { path, mime } = entry
      const title = isUnnamed(entry) && titles.get(nodeOf(path) ?? '')
      return title ? { ...entry, name: safeAssetName(title, mime, path) } : entry
    })
  }

  return {
    findCanvases,
    findNodeTexts,
    nameByNodes,
    /** The text of a node has one editor, however it is asked for. */
    async ownerOf(selection: DocumentSelection, signal: AbortSignal) {
      if (!('filePath' in selection) || !mayBeNodeText(selection.filePath)) return selection
      const nodes = await findNodeTexts((await files.list('', signal)).entries, signal)
      return nodes.get(selection.filePath) ?? selection
    },
  }
}
