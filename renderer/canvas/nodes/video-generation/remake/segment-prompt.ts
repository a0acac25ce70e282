import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { clockTime } from '#contracts/media/clock-time'
import { readMarkup, writeTag, type PromptTag, type ReferenceTag } from '#creative-core/prompt-markup'
import { arrangeLine, type PromptItem, type PromptModel } from '#creative-core/prompt-model'
import type { RemakeRange } from '#renderer/canvas/tools/video/rules/remake-draft'
import { translateUi } from '#renderer/i18n'
import { unchangedPrompt } from './default-prompt.ts'

/** A prompt in one row. What follows a range, up to the next, is meant for that range alone. */
type Entry = PromptItem | { type: 'Range'; id: string } | { type: 'Break' }

const RANGE_TAG = /\{\{segment:([^}]+)\}\}/
const BREAK: Entry = { type: 'Break' }
const write = (text: string): PromptItem => ({ type: 'Write', text })
const custom = (tag: PromptTag): PromptItem => ({ type: 'Custom', html: writeTag(tag) })
const holds = (item: Entry, kind: PromptTag['kind']) =>
  item.type === 'Custom' && readMarkup(item.html).some(part => typeof part === 'object' && part.kind === kind)

const segmentRangeTag = (id: string) => `{{segment:${id}}}`

const segmentRangeChip = ({ id, start, end }: RemakeRange) =>
  custom({
    kind: 'range',
    id,
    value: segmentRangeTag(id),
    name: `${clockTime(start, 2)}–${clockTime(Math.ceil(end), 2)}`,
  })

/**
 * The prompt with a chip for each range and that range's words after it. Of a range that is gone only its references
 * stay. The line of the first chip begins by naming the `source`.
 */
export function layoutSegmentPrompt(
  prompt: PromptModel,
  ranges: readonly RemakeRange[],
  source?: ReferenceTag,
): PromptModel {
  const common: Entry[] = []
  const own = new Map<string, Entry[]>()
  let list = common
  for (const entry of flattenSegmentPrompt(prompt)) {
    if (entry.type !== 'Range') list.push(entry)
    else own.set(entry.id, (list = own.get(entry.id)?.length ? [...own.get(entry.id)!, BREAK] : []))
  }
  for (const [id, entries] of own)
    if (!ranges.some(range => range.id === id)) common.push(...entries.flatMap(referencesOf))

  const stretches = ranges.flatMap((range, index) => {
    const words = trimmed(own.get(range.id) ?? [])
    return [...(index ? [BREAK] : []), segmentRangeChip(range), ...(words.length ? words : [write(' ')])]
  })
  const lines: PromptItem[][] = [[]]
  for (const entry of [...trimmed(common), ...stretches]) {
    if (entry.type === 'Break') lines.push([])
    else lines.at(-1)!.push(entry as PromptItem)
  }
  if (source) lines.find(line => line.some(item => holds(item, 'range')))?.unshift(sourceIntro(source))
  const isBlank = (line: PromptItem[]) => line.every(item => item.type === 'Write' && !item.text.trim())
  while (lines.length > 1 && isBlank(lines[0]!)) lines.shift()
  return lines.map(arrangeLine)
}

/** Without the introduction of the source, which is written anew. */
const flattenSegmentPrompt = (prompt: PromptModel) =>
  prompt.flatMap((line, index): Entry[] => [...(index ? [BREAK] : []), ...line.flatMap(entriesOf)])

function entriesOf(item: PromptItem): Entry[] {
  if (item.type === 'Write')
    return item.text
      .split(RANGE_TAG)
      .flatMap((piece, index): Entry[] =>
        index % 2 ? [{ type: 'Range', id: piece }] : piece ? [write(piece)] : [],
      )
  if (item.type !== 'Custom') return [item]
  return readMarkup(item.html).flatMap((part): Entry[] => {
    if (typeof part === 'string') return [write(part)]
    if (part.kind === 'range')
      return [{ type: 'Range', id: part.id || (RANGE_TAG.exec(part.value)?.[1] ?? '') }]
    return part.kind === 'source' ? [] : [custom(part)]
  })
}

function referencesOf(entry: Entry): Entry[] {
  if (entry.type === 'Write') return entry.text.match(/\{\{ref \d+\}\}/g)?.map(write) ?? []
  return entry.type === 'Mention' || holds(entry, 'reference') ? [entry] : []
}

const trimmed = (entries: Entry[]) =>
  entries.slice(0, entries.findLastIndex(({ type }) => type !== 'Break') + 1)

function sourceIntro(source: ReferenceTag) {
  const PLACE = '\ufffc'
  const [before = '', after = ''] = translateUi(msg`把 ${PLACE} 中`).split(PLACE)
  return custom({ kind: 'source', parts: [before, source, after] })
}

/** One prompt for each range: what stands before the first tag, then the range's own words. */
export function splitSegmentPrompts(text: string, ranges: readonly RemakeRange[]) {
  const [common = '', ...rest] = text.split(RANGE_TAG)
  const own = new Map<string, string>()
  for (let at = 0; at < rest.length; at += 2) {
    const id = rest[at]!
    if (own.has(id) || !ranges.some(range => range.id === id))
      throw failure('提示词中的重拍片段已失效，请重新选择片段')
    own.set(id, rest[at + 1]!)
  }
  return ranges.map(
    ({ id }) => [common.trim(), own.get(id)?.trim()].filter(Boolean).join('\n') || unchangedPrompt(),
  )
}
