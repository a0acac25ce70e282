import type { AssetFile, AssetFolder, AssetItem } from './asset-tree.ts'
import { filesBelow } from './asset-tree.ts'

/** One line of the library's list. */
export type AssetRow = { key: string } & (
  | { kind: 'heading'; folder: AssetFolder }
  | { kind: 'tiles'; files: AssetFile[] }
  | { kind: 'entry'; item: AssetItem; depth: number }
  /** The folder whose name is being typed. */
  | { kind: 'draft'; depth: number }
)

export type AssetFilter = (item: AssetItem) => boolean

/** With tags, a file must have one of them; folders have none. */
export function assetFilter(search: string, tags: readonly string[]): AssetFilter {
  const wanted = search.trim().toLowerCase()
  const hasTag = (item: AssetItem) => item.type === 'file' && tags.some(tag => item.tags?.includes(tag))
  return item => item.searchText.includes(wanted) && (!tags.length || hasTag(item))
}

/**
 * The root's files, then all files below each of its folders. A folder of the user's stays in reach while it is empty.
 * `order` has the paths of files as they came.
 */
export function gridRows(
  root: AssetFolder,
  passes: AssetFilter,
  columns: number,
  order: ReadonlyMap<string, number>,
): AssetRow[] {
  function tiles(files: AssetFile[], group: string) {
    const placeOf = ({ path }: AssetFile) => order.get(path) ?? order.size
    const passing = files.filter(passes).sort((one, other) => placeOf(one) - placeOf(other))
    return Array.from({ length: Math.ceil(passing.length / columns) }, (_, line): AssetRow => {
      const start = line * columns
      return { kind: 'tiles', key: `${group}:${line}`, files: passing.slice(start, start + columns) }
    })
  }
  const folders = root.children.filter(child => child.type === 'directory')
  return [
    ...tiles(
      root.children.filter(child => child.type === 'file'),
      '',
    ),
    ...folders.flatMap((folder): AssetRow[] => {
      const files = filesBelow(folder)
      const lines = tiles(files, folder.path)
      const shown = lines.length || (!files.length && folder.path !== 'assets' && passes(folder))
      return shown ? [{ kind: 'heading', key: folder.path, folder }, ...lines] : []
    }),
  ]
}

/** The folder of all that nodes hold. */
const isOfNodes = ({ path }: AssetItem) => Number(path.toLowerCase() === 'assets')

/** All that passes, with the folders above it, the user's own first. `draftIn` is the folder in which another is being made. */
export function treeRows(folder: AssetFolder, passes: AssetFilter, draftIn?: string, depth = 0): AssetRow[] {
  const ownFirst = folder.children.toSorted((one, other) => isOfNodes(one) - isOfNodes(other))
  const rows = ownFirst.flatMap((item): AssetRow[] => {
    const inner = item.type === 'directory' ? treeRows(item, passes, draftIn, depth + 1) : []
    return inner.length || passes(item) ? [{ kind: 'entry', key: item.path, item, depth }, ...inner] : []
  })
  return folder.path === draftIn ? [...rows, { kind: 'draft', key: ':newFolder', depth }] : rows
}
