import { fillPlain, msg } from '#contracts/i18n/message'
import { recordOf } from '#contracts/json'
import { isPlaceholderLabel } from '#contracts/workspace/placeholder-label'

/** What reference number `index` of a prompt was called when the prompt was sent. */
export type ReferenceHistoryEntry = { index: number; name: string; kind: ReferenceKind | '' }
export type ReferenceKind = (typeof kinds)[number]

const kinds = ['IMAGE', 'VIDEO', 'AUDIO', 'STRING'] as const

export function normalizeReferenceHistory(value: unknown): ReferenceHistoryEntry[] {
  const entries = new Map<number, ReferenceHistoryEntry>()
  for (const item of Array.isArray(value) ? value.slice(0, 100) : []) {
    const { index, name, kind } = recordOf(item)
    if (!isReferenceNumber(index) || entries.has(index)) continue
    entries.set(index, { index, name: readableName(name), kind: kinds.find(known => known === kind) ?? '' })
  }
  return [...entries.values()]
}

/** The prompt as people read it: `{{ref 2}}` becomes the name of the second reference. */
export function historyPrompt(
  prompt: string,
  history: unknown,
  fallback = (index: number) => fillPlain(msg`参考素材 ${index}`),
) {
  const names = new Map(normalizeReferenceHistory(history).map(({ index, name }) => [index, name]))
  return prompt.replace(
    /\{\{\s*ref\s+([1-9]\d*)\s*\}\}/gi,
    (_mark, index) => names.get(Number(index)) || fallback(Number(index)),
  )
}

function isReferenceNumber(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 100
}

/** Names that programs gave say nothing to a reader. */
function readableName(value: unknown) {
  if (typeof value !== 'string') return ''

  const characters = [...value.replace(/[\0-\x1f\x7f]/g, ' ').trim()]
  const name = characters.slice(0, 200).join('')
  return isPlaceholderLabel(name) ? '' : name
}
