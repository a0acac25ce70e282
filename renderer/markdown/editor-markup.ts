import type { Token } from 'marked'

/** Holds, encoded, the source of what the editor can only keep. */
export const SOURCE_ATTRIBUTE = 'data-markdown-source'

const CELL = 'colspan rowspan colwidth style'
/** The elements that the editor writes itself, with their attributes. */
const INLINE: Record<string, string> = {
  ...{ strong: '', em: '', s: '', u: '', mark: '', sup: '', sub: '' },
  ...{ b: '', i: '', del: '' },
  a: 'href title target rel',
  br: 'data-hard',
  code: '',
  img: 'src alt title width height',
}
const BLOCK: Record<string, string> = {
  ...INLINE,
  ...Object.fromEntries(['p', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'table', 'col'].map(tag => [tag, 'style'])),
  ...{ blockquote: '', pre: '', hr: '', colgroup: '', tbody: '', tr: '', th: CELL, td: CELL },
  code: 'class',
  ul: 'data-type',
  ol: 'start type',
  li: 'data-type data-checked value',
}
/** What the editor writes for tasks and kept sources, and nowhere else. */
const WRAPPERS = { label: '', input: 'type checked', span: SOURCE_ATTRIBUTE, div: SOURCE_ATTRIBUTE }
export const VOID = new Set(['br', 'img', 'hr', 'col', 'input'])
/** The limit is for tags that never end: without it, each would be looked for to the end of the text. */
export const TAG = /<(\/?)([a-z][\w-]*)((?:"[^"]*"|'[^']*'|[^>"']){0,1000})>/gi
const ATTRIBUTE = /([^\s=/]+)(?:\s*=\s*("[^"]*"|'[^']*'|\S+))?/g
/** One at a time: a pattern of them all could split a stranger's text in so many ways that the page stands still. */
const OWN_DECLARATION = /^((text-align|(min-)?width):[\w .]+)?$/

/** Whether a block of HTML is whole, and has only what the editor would write again. */
export function isEditorBlock(html: string) {
  if (/<[!?]/.test(html) || /<\/?[a-z]/i.test(html.replace(TAG, ''))) return false
  const known = knownIn(html)
  const open: string[] = []
  for (const { name, closes, attributes } of tagsOf(html)) {
    if (!isKnown(known, name, attributes) || (closes && open.pop() !== name)) return false
    if (!closes && !VOID.has(name)) open.push(name)
  }
  return open.length === 0
}

/** In a block that begins with an element of the editor, tags that it doesn't know can be kept one by one. */
export function keepForeignTags(html: string, keep: (tag: string) => string) {
  const known = knownIn(html)
  const [first] = tagsOf(html)
  if (!first || !isKnown(known, first.name, first.attributes)) return html
  return html.replace(TAG, (tag, _slash, name: string, attributes: string) =>
    isKnown(known, name.toLowerCase(), attributes) ? tag : keep(tag),
  )
}

const knownIn = (html: string) =>
  html.includes('data-type="taskItem"') || html.includes(SOURCE_ATTRIBUTE) ? { ...BLOCK, ...WRAPPERS } : BLOCK

/** Of the tokens of one line of text, the tags that the editor can hold: those it knows, and that come in pairs. */
export function editorTags(tokens: readonly Token[]) {
  const held: Token[] = []
  const open: { name: string; token?: Token }[] = []
  for (const token of tokens) {
    const [tag] = token.type === 'html' && !/^<[!?]/.test(token.raw) ? tagsOf(token.raw) : []
    if (!tag) continue
    const known = isKnown(INLINE, tag.name, tag.attributes)
    if (VOID.has(tag.name)) held.push(...(known ? [token] : []))
    else if (!tag.closes) open.push({ name: tag.name, token: known ? token : undefined })
    else {
      const index = open.findLastIndex(({ name }) => name === tag.name)
      const opening = index < 0 ? undefined : open.splice(index)[0]!.token
      if (opening) held.push(opening, token)
    }
  }
  return held
}

export const tagsOf = (html: string) =>
  Array.from(html.matchAll(TAG), ([, slash, name, attributes]) => ({
    name: name!.toLowerCase(),
    closes: slash !== '',
    attributes: attributes!,
  }))

function isKnown(known: Record<string, string>, name: string, attributes: string) {
  if (!Object.hasOwn(known, name)) return false
  const allowed = known[name]!.split(' ')
  return [...attributes.matchAll(ATTRIBUTE)].every(
    ([, key, value = '']) => allowed.includes(key!) && (key !== 'style' || isOwnStyle(value)),
  )
}

const isOwnStyle = (value: string) =>
  value
    .replace(/^["']|["']$/g, '')
    .split(';')
    .every(declaration => OWN_DECLARATION.test(declaration.trim()))
