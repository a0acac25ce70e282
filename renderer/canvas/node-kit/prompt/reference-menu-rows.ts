import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import {
  referenceKindLabel,
  referenceKinds,
  type PromptReferenceItem,
  type ReferenceKind,
} from '#renderer/canvas/core/ports/prompt-references'

/** Something that a prompt can refer to: connected already, or an output elsewhere on the canvas. */
export type MentionItem = {
  /** Its reference key. */
  id: string
  name: string
  /** What its node is called. */
  label?: string
  kind: ReferenceKind
  media?: MediaValue
  avatar?: string
}

/** A connected reference. */
export type ReferenceMention = PromptReferenceItem & { label: string }

export type MenuRow =
  | { type: 'item'; item: MentionItem; connected: boolean }
  | { type: 'kind'; kind: ReferenceKind }
  | { type: 'assets' }

type MenuContent = {
  connected: readonly MentionItem[]
  candidates: readonly MentionItem[]
  /** All that occur, when it isn't given. */
  availableKinds?: readonly ReferenceKind[]
  assetsAvailable: boolean
  query: string
  /** The one kind that is looked through. */
  scope?: ReferenceKind
}

/** More rows would only be scrolled past; a search finds the rest. */
const MOST_ROWS = 80

/** At first the connected references and the kinds to look through; then what was found. */
export function menuSections(content: MenuContent): {
  sections: { heading: string; rows: MenuRow[] }[]
  more: number
} {
  const { connected, candidates, assetsAvailable, scope } = content
  const query = content.query.trim().toLocaleLowerCase()
  const all = [...new Map([...connected, ...candidates].map(item => [item.id, item])).values()]
  const itemRow = (item: MentionItem): MenuRow => ({
    type: 'item',
    item,
    connected: connected.some(({ id }) => id === item.id),
  })

  if (scope || query) {
    const found = all.filter(item => (!scope || item.kind === scope) && searchText(item).includes(query))
    const rows = found.slice(0, MOST_ROWS).map(itemRow)
    return {
      sections: [{ heading: query ? '搜索结果' : '画布素材', rows }],
      more: found.length - rows.length,
    }
  }
  const kinds = content.availableKinds ?? referenceKinds.filter(kind => all.some(item => item.kind === kind))
  const ways: MenuRow[] = kinds.map(kind => ({ type: 'kind', kind }))
  if (assetsAvailable) ways.push({ type: 'assets' })
  const sections = [{ heading: '素材引用', rows: ways }]
  if (connected.length) sections.unshift({ heading: '已引用', rows: connected.map(itemRow) })
  return { sections, more: 0 }
}

const searchText = ({ label = '', name, kind }: MentionItem) =>
  `${label} ${name} ${referenceKindLabel(kind)}`.toLocaleLowerCase()
