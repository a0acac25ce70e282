import type { MediaModel } from '#contracts/models/media-models'
import type { CanvasToolAction } from '#renderer/canvas/node-kit/tool-actions/tool-action'
import {
  canvasToolActions,
  isToolActionAvailable,
  smallToolEntries,
} from '#renderer/canvas/tools/tool-action-table'
import { translateUi } from '#renderer/i18n'

export type PaletteWish = {
  search: string
  models: readonly MediaModel[]
  /** Ids, the last used first. */
  recent: readonly string[]
  /** Whether nodes of a type can be made. */
  canCreate: (type: string) => boolean
}

export const contains = (text: string, search: string) =>
  text.toLocaleLowerCase().includes(search.trim().toLocaleLowerCase())

/** The tools that are offered and fit the search, under their headings. They are found by their Chinese names too. */
export function paletteSections({ search, models, recent, canCreate }: PaletteWish) {
  const offered = [
    ...canvasToolActions.filter(({ id }) => isToolActionAvailable(id, models)),
    ...smallToolEntries.filter(({ id }) => canCreate(id)),
  ]
  const fits = ({ label, group }: CanvasToolAction) =>
    contains(`${translateUi(label)} ${translateUi(group)} ${label}`, search)
  const groups = Map.groupBy(offered.filter(fits), ({ group }) => group)
  const used = search.trim() ? [] : recent.flatMap(id => offered.filter(action => action.id === id))
  return [['最近使用', used] as const, ...groups]
    .map(([heading, actions]) => ({ heading, actions }))
    .filter(({ actions }) => actions.length)
}
