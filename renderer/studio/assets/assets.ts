/*
 * Turns a project's raw file entries into media assets, picks and sorts those to show, builds
 * their addresses and arranges them in rows. `readAssets` sets the order from newest to oldest,
 * and `chooseAssets` relies on it when the order is 'recent'. The layout knows nothing of assets:
 * it gets each item's ratio from a callback.
 */
import { mediaKindOf } from '#contracts/media/file-extensions'
import type { MediaKind } from '#contracts/models/media-models'
import { assetDisplayName } from '#contracts/workspace/asset-name'
import { isRecord } from '#contracts/json'
import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { previewUrl } from '#renderer/media'

export type AssetOrder = 'recent' | 'name' | 'size'

/** A picture, clip or sound of a project. */
export type Asset = {
  path: string
  mime: string
  kind: MediaKind
  name: string
  size: number
  updatedAt?: string
  revision?: string
  nameRevision?: string
  displayName?: string
  originalName?: string
}

/** The media among a project's files, the newest first. */
export function readAssets(entries: unknown[]): Asset[] {
  const assets = entries.filter(isRecord).flatMap(entry => {
    const file = entry as Omit<Asset, 'kind' | 'name'>
    // Entries without a media kind are left out below.
    const kind = mediaKindOf(file.mime)
    return kind ? [{ ...file, kind, name: assetDisplayName(file), size: Number(file.size) || 0 }] : []
  })
  // A missing or unreadable date counts as 0, which puts the asset after the dated ones.
  const time = ({ updatedAt }: Asset) => Date.parse(updatedAt ?? '') || 0
  return assets.sort((a, b) => time(b) - time(a))
}

export type AssetFilter = { kind: MediaKind | 'all'; search: string; order: AssetOrder }

export function chooseAssets(assets: Asset[], { kind, search, order }: AssetFilter, locale?: string) {
  const text = search.trim().toLocaleLowerCase(locale)
  // filter makes a new array, so the sorting below leaves the caller's list as it was. An empty
  // search matches every name.
  const found = assets.filter(
    asset => (kind === 'all' || asset.kind === kind) && asset.name.toLocaleLowerCase(locale).includes(text),
  )
  if (order === 'name') return found.sort((a, b) => a.name.localeCompare(b.name, locale))
  return order === 'size' ? found.sort((a, b) => b.size - a.size) : found
}

export function assetUrl({ path, revision }: Asset, project: string) {
  // A new revision changes the address, so a cached copy of the old file is not used for it.
  const query = new URLSearchParams({ project, path, ...(revision && { v: revision }) })
  return `${WORKSPACE_FILE_ROUTE}?${query}`
}

export const assetPreviewUrl = (asset: Asset, project: string) => previewUrl(assetUrl(asset, project))

/** Lays pictures of any shape in rows of one height, each row as wide as the place. */
export function layOutRows<Item>(
  items: Item[],
  ratioOf: (item: Item) => number,
  place: { width: number; height: number; gap: number },
) {
  const rows: { items: Item[]; /** Widths in parts of the row. */ ratios: number[]; full: boolean }[] = []
  let row: (typeof rows)[number] | undefined
  let width = 0
  for (const item of items) {
    const ratio = ratioOf(item)
    // Each picture brings one gap though a row has one fewer, which is why the limit below is the
    // width plus a gap.
    const wanted = ratio * place.height + place.gap
    // a row may grow or shrink by a part of its last picture
    if (!row || width + wanted / 2 > place.width + place.gap) {
      // A row is known to be full only once the next picture no longer fits.
      if (row) row.full = true
      rows.push((row = { items: [], ratios: [], full: false }))
      width = 0
    }
    row.items.push(item)
    row.ratios.push(ratio)
    width += wanted
  }
  // The last row counts as full from nine tenths on: at a width of 320 it must pass 288.
  if (row) row.full = width > place.width * 0.9
  return rows
}
