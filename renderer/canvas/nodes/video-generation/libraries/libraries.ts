import {
  cameraMoveCatalog,
  readCameraMoveFavorites,
  toggleCameraMoveFavorite,
} from '#renderer/canvas/node-kit/generation/settings/camera-moves'
import { keepList, keptList } from '#renderer/app-settings'
import { effectCatalog } from './effects.ts'

export type LibraryPreset = { id: string; motion: string; name: string; prompt: string; note?: string }
export type LibraryTab = 'all' | 'favorites' | 'recent'
export type LibraryName = 'cameraMoves' | 'effects'

/** Sentences for a prompt. Its texts are translation keys. */
type Library = {
  title: string
  search: string
  noMatch: string
  tabs: { value: LibraryTab; label: string; empty: string }[]
  /** Where the user was last. */
  tab: LibraryTab
  catalog: () => LibraryPreset[]
  favorites: () => string[]
  toggleFavorite: (id: string) => string[]
  recent?: () => string[]
  remember?: (id: string) => unknown
}

const FAVORITES = 'quorvex.effects.favorites'
const RECENT = 'quorvex.effects.recent'
const MOST_RECENT = 12
const readIds = (key: string) => keptList(key).filter(id => typeof id === 'string')
const othersThan = (id: string, key: string) => readIds(key).filter(other => other !== id)

export const libraries: Record<LibraryName, Library> = {
  cameraMoves: {
    title: '运镜',
    search: '搜索运镜名称',
    noMatch: '没有找到匹配的运镜',
    tabs: [
      { value: 'all', label: '运镜广场', empty: '' },
      { value: 'favorites', label: '我的收藏', empty: '还没有收藏的运镜' },
    ],
    tab: 'all',
    catalog: cameraMoveCatalog,
    favorites: readCameraMoveFavorites,
    toggleFavorite: toggleCameraMoveFavorite,
  },
  effects: {
    title: '特效',
    search: '搜索特效名称',
    noMatch: '没有找到匹配的特效',
    tabs: [
      { value: 'all', label: '特效广场', empty: '' },
      { value: 'favorites', label: '我的收藏', empty: '还没有收藏的特效' },
      { value: 'recent', label: '最近使用', empty: '还没有用过的特效' },
    ],
    tab: 'all',
    catalog: effectCatalog,
    favorites: () => readIds(FAVORITES),
    toggleFavorite: id =>
      keepList(FAVORITES, [...(readIds(FAVORITES).includes(id) ? [] : [id]), ...othersThan(id, FAVORITES)]),
    recent: () => readIds(RECENT),
    remember: id => keepList(RECENT, [id, ...othersThan(id, RECENT)].slice(0, MOST_RECENT)),
  },
}

export function shownPresets(
  { catalog, recent }: Library,
  tab: LibraryTab,
  favorites: readonly string[],
  search: string,
) {
  const all = catalog()
  const listed = {
    all,
    favorites: all.filter(({ id }) => favorites.includes(id)),
    recent: (recent?.() ?? []).flatMap(id => all.find(preset => preset.id === id) ?? []),
  }[tab]
  const wanted = search.trim().toLowerCase()
  return listed.filter(({ name, note, prompt }) =>
    [name, note, prompt].join('\n').toLowerCase().includes(wanted),
  )
}
