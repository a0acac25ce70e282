/*
 * Turns the flat list of workspace files into the entries of the tree, and entries into document
 * selections. `treeEntries` marks canvases, adds the folders that are only implied and sorts
 * everything; the result is still flat, and its hierarchy lies in the paths alone. Keys can be
 * made from entries and from selections alike, so that an open document can be matched with its
 * entry.
 */
import { folderOf, lastSegment } from '#contracts/workspace/workspace-path'
import { fileKindOf, type FileKind } from '#renderer/documents/file-kind'
import type { DocumentSelection } from '#renderer/documents/resources'
import type { WorkspaceFileEntry } from '#renderer/files'

export type FileTreeEntry = Partial<Pick<WorkspaceFileEntry, 'mime' | 'revision' | 'nameRevision'>> & {
  key: string
  type: 'file' | 'directory' | 'canvas' | 'node'
  /** Of a node, that of its canvas. */
  path: string
  name: string
  nodeId?: string
}

/**
 * The type is part of the key, so a canvas and a file with the same path stay apart. A NUL, which
 * document paths can't hold, separates the canvas path from the node id.
 */
export const entryKey = (type: FileTreeEntry['type'], path: string, nodeId?: string) =>
  JSON.stringify([type, nodeId === undefined ? path : `${path}\0${nodeId}`])

export const keyOfSelection = (selection: DocumentSelection) =>
  'filePath' in selection
    ? entryKey('file', selection.filePath)
    : entryKey('node', selection.canvasPath, selection.nodeId)

export const selectionOfEntry = ({ path, nodeId, name: label }: FileTreeEntry): DocumentSelection =>
  nodeId === undefined ? { filePath: path, label } : { canvasPath: path, nodeId, label }

/**
 * Also the name by which entries are sorted and filtered: `board.json` counts as `board`.
 */
export const shownName = ({ type, name }: FileTreeEntry) =>
  type === 'canvas' ? name.replace(/\.json$/i, '') : name
export const kindOf = (entry: FileTreeEntry): FileKind =>
  entry.type === 'file' ? fileKindOf(entry) : 'other'
/**
 * The other two types, folders and canvases, expand instead.
 */
export const isOpenable = ({ type }: FileTreeEntry) => type === 'file' || type === 'node'

/**
 * Outermost first and without the path itself: `a/b/c.md` gives `a`, then `a/b`.
 */
export function foldersAbove(path: string): string[] {
  const parent = folderOf(path)
  return parent ? [...foldersAbove(parent), parent] : []
}

/** By name, with the folders that exist only through their contents. */
export function treeEntries(
  listed: readonly WorkspaceFileEntry[],
  canvases: ReadonlySet<string>,
  locale: string,
) {
  // Keyed by path, so a folder that is first implied by a file and listed later still has one
  // entry.
  const entries = new Map<string, FileTreeEntry>()
  const folder = (path: string) =>
    entries.set(path, { key: entryKey('directory', path), type: 'directory', path, name: lastSegment(path) })
  for (const { path, name, mime, revision, nameRevision, type: listedType } of listed) {
    // The set of canvases overrides the listed type.
    const type = canvases.has(path) ? 'canvas' : listedType
    if (type === 'directory') folder(path)
    else entries.set(path, { key: entryKey(type, path), type, path, name, mime, revision, nameRevision })
    // Can stop at the first folder that is known, since whatever put it there added those above it
    // as well. `pics/z/a.md` adds `pics/z`, then `pics`.
    for (let above = folderOf(path); above && !entries.has(above); above = folderOf(above)) folder(above)
  }
  // `numeric` puts `n2` before `n10`, and `base` ignores case and accents. Names that compare
  // equal keep the order of the list.
  const { compare } = new Intl.Collator(locale, { numeric: true, sensitivity: 'base' })
  return [...entries.values()].sort((one, other) => compare(shownName(one), shownName(other)))
}
