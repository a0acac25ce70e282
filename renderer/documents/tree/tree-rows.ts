/*
 * Turns the sorted entries and the state of the view into one flat list of rows. Entries are
 * grouped by section and by parent folder; the sections then follow in a fixed order, and an
 * expanded folder or canvas puts its contents right below itself, one level deeper. A filter
 * replaces the folders with flat sections of matches. Nothing is kept between calls.
 */
import { folderOf, isInternalAssetPath } from '#contracts/workspace/workspace-path'
import { fileKinds, type FileKind } from '#renderer/documents/file-kind'
import { searchTerms } from '#renderer/documents/search-terms'
import { isOpenable, kindOf, shownName, type FileTreeEntry } from './tree-entries.ts'

/**
 * `assets` holds no entries itself; it is the heading above the `assets:` sections.
 */
export type SectionId = 'docs' | 'canvases' | 'assets' | `assets:${FileKind}` | 'folders'
/**
 * A string stands for a list that isn't there yet or failed to load.
 */
export type NodeList = 'loading' | 'error' | FileTreeEntry[]

export type ItemRow = {
  kind: 'item'
  entry: FileTreeEntry
  /** Absent for what can't be expanded. */
  expanded?: boolean
  thumbnail?: boolean
  subtitle?: string
  count?: number
}

export type FileTreeRow = { key: string; depth: number } & (
  | ItemRow
  | { kind: 'section'; id: SectionId; count: number; expanded: boolean }
  | { kind: 'grid'; entries: FileTreeEntry[] }
  | { kind: 'more'; id: SectionId; hidden: number }
  | { kind: 'note'; note: 'emptyFolder' | 'loading' | 'error' | 'noNodes'; path: string }
)

export type TreeView = {
  filter: string
  /** Keys of folders and canvases. */
  expanded: ReadonlySet<string>
  /**
   * Sections are open unless named here, whereas folders and canvases are closed unless named in
   * `expanded`.
   */
  collapsed: ReadonlySet<SectionId>
  showAll: ReadonlySet<SectionId>
  nodeLists: ReadonlyMap<string, NodeList>
  grid: boolean
}

export const TILES_IN_A_ROW = 3
const PAGE = 60

/** Where an entry is listed; nowhere for what shows only inside its folder. A filter lists all its matches flat. */
export function sectionOf(entry: FileTreeEntry, flat = false): SectionId | undefined {
  const { type, path } = entry
  // Must come before the test for a slash, which would hide these nested files: `assets/x/p.png`
  // is listed among the images.
  if (isInternalAssetPath(path)) return type === 'file' ? `assets:${kindOf(entry)}` : undefined
  // `pics/cat.png` shows only inside `pics`, but gets a section of its own kind once there is a
  // filter.
  if (!flat && path.includes('/')) return undefined
  if (type === 'directory') return flat ? undefined : 'folders'
  if (type === 'canvas') return 'canvases'
  return kindOf(entry) === 'other' ? 'docs' : `assets:${kindOf(entry)}`
}

/** All that the tree shows, from top to bottom. The entries are sorted. */
export function treeRows(entries: readonly FileTreeEntry[], view: TreeView) {
  const terms = searchTerms(view.filter)
  const flat = terms.length > 0
  const matches = (entry: FileTreeEntry) => {
    // Terms hold no white space, so none can match across the blank between name and path.
    const text = `${shownName(entry)} ${entry.path}`.toLowerCase()
    return terms.every(term => text.includes(term))
  }
  // Entries without a section gather under `undefined`, which no list asks for. Those inside
  // ordinary folders are reached through `children` instead.
  const sections = Map.groupBy(flat ? entries.filter(matches) : entries, entry => sectionOf(entry, flat))
  const children = Map.groupBy(flat ? [] : entries, ({ path }) => folderOf(path))
  const listOf = (id: SectionId) => sections.get(id) ?? []
  const rows: FileTreeRow[] = []

  /** Whether its contents follow. */
  function heading(id: SectionId, count: number, depth = 0) {
    // A filter opens collapsed sections, or its matches would stay hidden.
    const expanded = flat || !view.collapsed.has(id)
    if (count) rows.push({ kind: 'section', key: `section:${id}`, id, count, expanded, depth })
    return count > 0 && expanded
  }

  function list(id: SectionId, depth: number) {
    const all = listOf(id)
    if (!heading(id, all.length, depth)) return
    // Folders are never cut short. Of 61 documents, 60 are shown, and a `more` row stands for the
    // last.
    const shown = flat || id === 'folders' || view.showAll.has(id) ? all : all.slice(0, PAGE)
    const thumbnail = id === 'assets:image' || id === 'assets:video'
    // Seven pictures make rows of 3, 3 and 1.
    if (thumbnail && view.grid)
      for (let at = 0; at < shown.length; at += TILES_IN_A_ROW)
        rows.push({
          kind: 'grid',
          key: `grid:${id}:${at}`,
          entries: shown.slice(at, at + TILES_IN_A_ROW),
          depth,
        })
    else
      for (const entry of shown) {
        // Counts direct children only, and only for folders at the top; nested ones are added
        // without extras.
        const count = id === 'folders' ? (children.get(entry.path)?.length ?? 0) : undefined
        item(entry, depth, { thumbnail, count, subtitle: flat ? folderOf(entry.path) : '' })
      }
    // Only a list cut at `PAGE` gets here, so the difference is the number left out.
    if (shown.length < all.length)
      rows.push({ kind: 'more', key: `more:${id}`, id, hidden: all.length - PAGE, depth })
  }

  function item(entry: FileTreeEntry, depth: number, extras?: Partial<ItemRow>) {
    const { key, path, type } = entry
    // `undefined` marks what can't expand, `false` what is closed. Both end after their own row.
    const expanded = isOpenable(entry) ? undefined : view.expanded.has(key)
    rows.push({ ...extras, kind: 'item', key, entry, depth, expanded })
    if (!expanded) return
    // A canvas whose nodes nobody has asked for yet counts as loading. Its nodes come from the
    // view, so a filter doesn't thin them out.
    const inner =
      type === 'canvas' ? (view.nodeLists.get(path) ?? 'loading') : foldersFirst(children.get(path))
    // Children go through the same function, so folders nest to any depth that is expanded.
    if (typeof inner !== 'string' && inner.length) return inner.forEach(child => item(child, depth + 1))
    const empty = type === 'canvas' ? 'noNodes' : 'emptyFolder'
    rows.push({
      kind: 'note',
      key: `note:${key}`,
      note: typeof inner === 'string' ? inner : empty,
      path,
      depth: depth + 1,
    })
  }

  list('docs', 0)
  list('canvases', 0)
  const assets = fileKinds.map(kind => `assets:${kind}` as const)
  // One heading sums up all kinds. If it is collapsed, or there are no assets, the lists below it
  // are skipped altogether.
  if (
    heading(
      'assets',
      assets.reduce((sum, id) => sum + listOf(id).length, 0),
    )
  )
    assets.forEach(id => list(id, 1))
  list('folders', 0)
  return rows
}

/**
 * The sort is stable, so names stay in order among the folders and among the rest: `z` comes
 * before `cat.png`. It returns a new array and leaves the grouped one as it was.
 */
const foldersFirst = (entries: FileTreeEntry[] = []) =>
  entries.toSorted((one, other) => Number(other.type === 'directory') - Number(one.type === 'directory'))

/** The keys in a row that can take the focus. */
export function stopsOf(row: FileTreeRow) {
  // Tiles are named by the keys of their entries, just as items are, so a key stays valid when the
  // view changes between grid and list.
  if (row.kind === 'note') return []
  return row.kind === 'grid' ? row.entries.map(({ key }) => key) : [row.key]
}
