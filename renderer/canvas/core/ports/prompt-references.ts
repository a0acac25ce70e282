import { failure } from '#contracts/errors'
import { readMarkup, writeTag, type PromptTag, type ReferenceTag } from '#creative-core/prompt-markup'
import {
  arrangeLine,
  promptModelFromText,
  promptModelToText,
  type PromptItem,
  type PromptModel,
} from '#creative-core/prompt-model'
import { translateUi } from '#renderer/i18n'
import type { TargetInputValue } from './data-flow.ts'
import { encodeReferenceKey, remapReferenceKey } from './reference-keys.ts'
import type { MediaValue } from './typed-values.ts'

const kindLabels = { IMAGE: '图片', VIDEO: '视频', AUDIO: '音频', STRING: '文本' }

/** Kinds of values that a prompt can speak of. */
export type ReferenceKind = keyof typeof kindLabels
export const referenceKinds = Object.keys(kindLabels) as ReferenceKind[]
export const referenceKindLabel = (kind: ReferenceKind) => translateUi(kindLabels[kind])
/** What a prompt calls a reference: by its place among all that arrives, as its card and its marker are numbered. */
export const referenceName = (kind: ReferenceKind, place: number) => `${referenceKindLabel(kind)} ${place}`

/** A reference that a prompt can hold as a tag. */
export type PromptReferenceItem = {
  /** Its reference key. */
  id: string
  /** Its kind and its place: Image 2. */
  name: string
  /** Its marker in the plain text, by its place as well: {{ref 2}}. */
  value: string
  avatar?: string
  kind: ReferenceKind
  media?: MediaValue
}

export function promptReferenceItems(
  values: readonly TargetInputValue[],
  avatarOf: (key: string) => string | undefined = () => undefined,
): PromptReferenceItem[] {
  return values.flatMap((arriving, index) => {
    const kind = referenceKinds.find(known => known === arriving.dataType)
    if (!kind) return []
    const id = encodeReferenceKey(arriving)
    const avatar = avatarOf(id)
    return [
      {
        id,
        name: referenceName(kind, index + 1),
        value: `{{ref ${index + 1}}}`,
        kind,
        ...(avatar && { avatar }),
        ...(isPicture(arriving) && { media: arriving.value as MediaValue }),
      },
    ]
  })
}

const isPicture = ({ dataType, value }: TargetInputValue) =>
  (dataType === 'IMAGE' || dataType === 'VIDEO') && value !== undefined

const MARKERS = /(\{\{ref \d+\}\})/

type Taggable = Pick<PromptReferenceItem, 'id' | 'name' | 'value' | 'avatar'>

/**
 * A text that is written into a node, as the node keeps it. Each number in it is tied to the reference that it stands
 * for: numbers count what arrives, and would mean another one once the first has gone.
 */
export function tiedPrompt(text: string, references: readonly Taggable[]) {
  const promptModel = promptModelWithReferences(promptModelFromText(text), references)
  return { prompt: promptModelToText(promptModel), promptModel }
}

/** Turns markers and mentions into tags, and brings tags up to date with what is connected now. */
export function promptModelWithReferences(model: PromptModel, references: readonly Taggable[]): PromptModel {
  const byId = firstBy(references, 'id')
  const byValue = firstBy(references, 'value')
  const refreshed = (tag: ReferenceTag) => {
    const reference = byId.get(tag.id)
    return reference ? tagOf(reference) : disconnect(tag)
  }
  const rebuild = (item: PromptItem): PromptItem[] => {
    if (item.type === 'Write')
      return item.text.split(MARKERS).map(piece => {
        const reference = byValue.get(piece)
        return reference ? custom(tagOf(reference)) : { type: 'Write', text: piece }
      })
    if (item.type === 'Mention') return [byId.has(item.id) ? custom(tagOf(byId.get(item.id)!)) : item]
    return item.type === 'Custom' ? rebuildMarkup(item.html, refreshed) : [item]
  }
  return (model.length ? model : [[]]).map(line => arrangeLine(line.flatMap(rebuild)))
}

/** Everything in the markup as items of its own, with its references changed. */
const rebuildMarkup = (html: string, change: (tag: ReferenceTag) => ReferenceTag) =>
  readMarkup(html).map((part): PromptItem => {
    if (typeof part === 'string') return { type: 'Write', text: part }
    if (part.kind === 'range') return custom(part)
    if (part.kind === 'reference') return custom(change(part))
    const parts = part.parts.map(inner => (typeof inner === 'string' ? inner : change(inner)))
    return custom({ ...part, parts })
  })

const custom = (tag: PromptTag): PromptItem => ({ type: 'Custom', html: writeTag(tag) })

const tagOf = ({ id, name, value, avatar }: Taggable): ReferenceTag => ({
  kind: 'reference',
  id,
  value,
  name,
  ...(avatar && { avatar }),
})

const disconnect = (tag: ReferenceTag): ReferenceTag =>
  tag.disconnected === undefined
    ? {
        ...tag,
        name: tag.name + translateUi('（未连接）'),
        disconnected: translateUi('请重新连接原参考节点，或移除失联标签'),
      }
    : tag

/** The first of several with the same key wins. */
const firstBy = (references: readonly Taggable[], key: 'id' | 'value') =>
  new Map(references.toReversed().map(reference => [reference[key], reference]))

/** Comes before a generation: fails when the prompt speaks of something that doesn't arrive any more. */
export function assertPromptReferencesConnected(model: PromptModel, references: readonly Taggable[]) {
  const ids = new Set(references.map(({ id }) => id))
  const values = new Set(references.map(({ value }) => value))
  const isConnected = (item: PromptItem) => {
    if (item.type === 'Write')
      return item.text.split(MARKERS).every(piece => !MARKERS.test(piece) || values.has(piece))
    if (item.type === 'Mention') return ids.has(item.id) || !isReferenceKey(item.id)
    return item.type !== 'Custom' || referencesIn(item.html).every(({ id }) => ids.has(id))
  }
  if (!model.flat().every(isConnected))
    throw failure('提示词中的参考已断开连接，请重新连接原节点或移除失联标签后再生成')
}

const referencesIn = (html: string) =>
  readMarkup(html)
    .flatMap(part => (typeof part === 'object' && part.kind === 'source' ? part.parts : part))
    .filter(part => typeof part === 'object' && part.kind === 'reference')

/** Whether a line of a prompt says nothing but this reference, connected or not. */
export function saysOnly(line: PromptModel[number], id: string) {
  const [item, ...others] = line.filter(item => item.type !== 'Write' || item.text.trim())
  if (!item || others.length) return false
  if (item.type !== 'Custom') return item.type === 'Mention' && item.id === id
  const [tag, ...more] = readMarkup(item.html)
  return typeof tag === 'object' && tag.kind === 'reference' && tag.id === id && !more.length
}

function isReferenceKey(id: string) {
  try {
    const parts: unknown = JSON.parse(decodeURIComponent(id))
    return Array.isArray(parts) && parts.length === 2 && parts.every(part => typeof part === 'string')
  } catch {
    return false
  }
}

/** The prompt of a copy whose references were copied with it, under new node ids. */
export function remapPromptModelReferences(
  model: PromptModel,
  newIds: ReadonlyMap<string, string>,
): PromptModel {
  const remap = (tag: ReferenceTag) => ({ ...tag, id: remapReferenceKey(tag.id, newIds) })
  const rewrite = (item: PromptItem): PromptItem[] => {
    if (item.type === 'Mention') return [{ ...item, id: remapReferenceKey(item.id, newIds) }]
    return item.type === 'Custom' ? rebuildMarkup(item.html, remap) : [item]
  }
  return model.map(line => arrangeLine(line.flatMap(rewrite)))
}
