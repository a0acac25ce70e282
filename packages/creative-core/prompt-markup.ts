import { parseFragment, type DefaultTreeAdapterTypes as Tree } from 'parse5'

/** Stands for something that arrives at the node's input. */
export type ReferenceTag = {
  kind: 'reference'
  /** Names the output that it comes from. */
  id: string
  /** Its marker in the plain text: {{ref 1}}. */
  value: string
  name: string
  /** The address of a small picture. */
  avatar?: string
  /** Why it can't be used now. */
  disconnected?: string
}

export type PromptTag =
  | ReferenceTag
  /** A stretch of a video; the text after it is meant for that stretch. */
  | { kind: 'range'; id: string; value: string; name: string }
  /** Says which video the ranges belong to. It isn't part of the text. */
  | { kind: 'source'; parts: (string | ReferenceTag)[] }

/** Prompts are read at every key; parsing 120 tags anew took 12 ms of it. */
const known = new Map<string, readonly (string | PromptTag)[]>()
const MOST_KNOWN = 1000

/** Reads stored or pasted markup: known tags by their known attributes, everything else as its text. */
export function readMarkup(html: string) {
  const parts = known.get(html) ?? joinTexts(parseFragment(html).childNodes.flatMap(readNode))
  if (known.size >= MOST_KNOWN) known.clear()
  known.set(html, parts)
  return parts
}

function readNode(node: Tree.ChildNode): (string | PromptTag)[] {
  if (node.nodeName === '#text') return [(node as Tree.TextNode).value]
  if (!('attrs' in node)) return []
  const attributes = Object.fromEntries(node.attrs.map(({ name, value }) => [name, value]))
  const { class: classes = '', 'data-reference-id': reference, 'data-range-id': range } = attributes
  const value = attributes['data-value'] ?? ''
  const inside = joinTexts(node.childNodes.flatMap(readNode))
  const name = inside.filter(part => typeof part === 'string').join('')
  const is = (className: string) => classes.split(/\s+/).includes(className)

  if (is('imageReference') && reference !== undefined) {
    const avatar = pictureIn(node)
    const gone = attributes['data-reference-disconnected'] === 'true'
    const state = { ...(avatar && { avatar }), ...(gone && { disconnected: attributes.title ?? '' }) }
    return [{ kind: 'reference', id: reference, value, name, ...state }]
  }
  if (is('segmentRangeReference') && (value || range))
    return [{ kind: 'range', id: range ?? '', value, name }]
  if (is('segmentSourceIntro')) {
    const parts = inside.flatMap(part =>
      typeof part === 'string' || part.kind === 'reference' ? [part] : [],
    )
    return [{ kind: 'source', parts }]
  }
  return inside
}

function pictureIn({ childNodes }: Tree.Element) {
  const image = childNodes.find((child): child is Tree.Element => child.nodeName === 'img')
  return image?.attrs.find(({ name }) => name === 'src')?.value
}

function joinTexts(parts: (string | PromptTag)[]) {
  const joined: (string | PromptTag)[] = []
  for (const part of parts) {
    const last = joined.at(-1)
    if (typeof part === 'string' && typeof last === 'string') joined[joined.length - 1] = last + part
    else if (part) joined.push(part)
  }
  return joined
}

/** What a tag is in the text that models get. */
export const tagText = (tag: PromptTag) => (tag.kind === 'source' ? '' : tag.value || tag.name)

/** A text, or an element with its attributes and what is inside; ProseMirror draws from the same form. */
export type Markup = string | [name: string, attributes: Record<string, string>, ...inside: Markup[]]

export function tagMarkup(tag: PromptTag): Markup {
  if (tag.kind === 'source') {
    const inside = tag.parts.map(part => (typeof part === 'string' ? part : tagMarkup(part)))
    return ['span', { class: 'segmentSourceIntro', contenteditable: 'false' }, ...inside]
  }
  const { id, value, name } = tag
  if (tag.kind === 'range') {
    const attributes = { 'data-range-id': id, 'data-value': value, contenteditable: 'false' }
    return ['span', { class: 'segmentRangeReference', ...attributes }, name]
  }
  const { avatar, disconnected } = tag
  const picture: Markup[] = avatar ? [['img', { src: avatar, alt: '', draggable: 'false' }]] : []
  const attributes = {
    class: 'imageReference',
    'data-reference-id': id,
    'data-value': value,
    ...(disconnected !== undefined && { 'data-reference-disconnected': 'true', title: disconnected }),
  }
  return ['span', attributes, ...picture, name]
}

/** A tag as prompts store it. */
export const writeTag = (tag: PromptTag) =>
  tag.kind === 'reference'
    ? `<span style="display: inline-block;">${referenceTagHtml(tag)}</span>`
    : toHtml(tagMarkup(tag))

const referenceTagHtml = (tag: ReferenceTag) => toHtml(tagMarkup(tag))

function toHtml(markup: Markup): string {
  if (typeof markup === 'string') return escape(markup)
  const [name, attributes, ...inside] = markup
  const written = Object.entries(attributes).map(([key, value]) => ` ${key}="${escape(value)}"`)
  const opening = `<${name}${written.join('')}>`
  return name === 'img' ? opening : `${opening}${inside.map(toHtml).join('')}</${name}>`
}

const escapes: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
const escape = (text: string) => text.replace(/[&<>"]/g, character => escapes[character]!)
