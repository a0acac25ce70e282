import type { Mark, Node as EditorNode } from '@tiptap/pm/model'
import { asHtmlLine } from './block-html.ts'
import { isAddress, needsHtmlBlock } from './block-meaning.ts'
import { numbersOf } from './list-numbers.ts'

type Way = {
  /** For signs that would mean something. */
  escape: (text: string) => string
  /** For those that would make a list, say, of their line. */
  escapeLine: (lines: string) => string
  /** Puts brackets around each address, and tags in place of signs. */
  isExplicit?: boolean
}

const asTyped = (text: string) => text

/** What begins a list, heading, quote, task or table, or underlines a heading. */
const LINE_SIGN =
  /^(?:\d{1,9}(?=[.)](?:\s|$))|(?=[-+*](?:\s|$)|#{1,6}(?:\s|$)|>|\[[ x]\](?:\s|$)|[-=:|][-=:| ]*$))/gim
const escapeLine = (lines: string) => lines.replace(LINE_SIGN, '$&\\')

/** Whether a sign means something between the characters beside it. */
const MEANS: Record<string, (before: string, after: string, rest: string) => boolean> = {
  '\\': (_, after) => /[!-/:-@[-`{-~]/.test(after),
  '`': () => true,
  '*': (before, after) => (before + after).trim() !== '',
  _: (before, after) => (before + after).trim() !== '' && !/^[\p{L}\p{N}]{2}$/u.test(before + after),
  '~': (before, after) => before === '~' || after === '~',
  '[': (_, after) => after === '^',
  ']': (_, after) => /[([:]/.test(after),
  '<': (_, after) => /[a-z/!?]/i.test(after),
  '&': (_before, _after, rest) => /^#?\w{1,31};/.test(rest),
}
const SIGNS = /[\\`*_~[\]<&]/g
const escapeMeant = (text: string) =>
  text.replace(SIGNS, (sign, at: number) => {
    const [before = '', after = ''] = [text[at - 1], text[at + 1]]
    return MEANS[sign]!(before, after, text.slice(at + 1, at + 34)) ? `\\${sign}` : sign
  })
const escapeAll = (text: string) => text.replace(SIGNS, '\\$&')

/** The text goes to models as a prompt, so it gets no more escapes than it needs. */
const WAYS: Way[] = [
  { escape: asTyped, escapeLine: asTyped },
  { escape: escapeMeant, escapeLine },
  { escape: escapeAll, escapeLine },
  { escape: escapeAll, escapeLine, isExplicit: true },
]

/** Ways to write a block as markdown, the simplest first. */
export function* spellings(block: EditorNode) {
  for (const way of WAYS) yield writeNode(block, way)
}

const writeNode = (node: EditorNode, way: Way) =>
  needsHtmlBlock(node) ? asHtmlLine(node) : nodes[node.type.name]!(node, way)

const nodes: Record<string, (node: EditorNode, way: Way) => string> = {
  paragraph: (node, way) => way.escapeLine(writeLine(node, way)),
  heading(node, way) {
    const line = inOneLine(writeLine(node, way)).replace(/(?<!\S)#+$/, '\\$&')
    return `${'#'.repeat(node.attrs.level)} ${line}`
  },
  blockquote: ({ children }, way) => writeBlocks(children, way).replace(/^/gm, '> ').replace(/^> $/gm, '>'),
  bulletList: writeList,
  orderedList: writeList,
  taskList: writeList,
  codeBlock({ attrs, textContent }) {
    const fence = '`'.repeat(Math.max(3, longestTicks(textContent) + 1))
    return `${fence}${attrs.language ?? ''}\n${textContent}\n${fence}`
  },
  horizontalRule: () => '---',
  table: writeTable,
  sourceBlock: ({ attrs }) => attrs.source,
}

function writeBlocks(blocks: readonly EditorNode[], way: Way, gap = gapBelow) {
  let text = ''
  let above: EditorNode | undefined
  for (const next of blocks) {
    const block = apartFrom(above, next)
    const written = writeNode(block, way)
    if (!written) continue
    text += (above ? gap(above, block) : '') + written
    above = block
  }
  return text
}

// --- lists

const isList = ({ type }: EditorNode) => type.name.endsWith('List')
const signOf = ({ attrs }: EditorNode): string => attrs.sign ?? (typeof attrs.start === 'number' ? '.' : '-')
const OTHER_SIGN: Record<string, string> = { '-': '*', '*': '-', '+': '-', '.': ')', ')': '.' }

/** Below one another, lists with the same sign would be read as one: there, the second gets another. */
export function apartFrom(above: EditorNode | undefined, block: EditorNode) {
  if (!above || !isList(above) || !isList(block) || signOf(above) !== signOf(block)) return block
  // tasks are told from other items anyway, but items that all have one number would be counted
  const [last, next] = [numbersOf(above).at(-1), numbersOf(block)[0]]
  if (above.type !== block.type && (last === undefined || last !== next)) return block
  return block.type.create({ ...block.attrs, sign: OTHER_SIGN[signOf(block)] }, block.content)
}

/** Tasks stand right below other items of their list. */
export const gapBelow = (above: EditorNode, next: EditorNode) =>
  isList(above) && isList(next) && signOf(above) === signOf(next) && !next.attrs.loose ? '\n' : '\n\n'

function writeList(list: EditorNode, way: Way) {
  const [sign, numbers] = [signOf(list), numbersOf(list)]
  const items = list.children.map((item, index) => writeItem(item, `${numbers[index] ?? ''}${sign}`, way))
  return items.join(list.attrs.loose ? '\n\n' : '\n')
}

function writeItem({ type, attrs, children }: EditorNode, sign: string, way: Way) {
  const box = type.name === 'taskItem' ? ` [${attrs.checked ? 'x' : ' '}]` : ''
  const [first, ...below] = children
  const isBare = first!.type.name === 'paragraph' && !first!.childCount && below.length > 0
  const text = writeBlocks(isBare ? below : children, way, gapInItem).replace(/^---$/gm, '___') // "- ---" is a rule
  return `${sign}${box}${isBare && box ? '\n' : ' '}${text}`
    .trimEnd()
    .replace(/\n(?!\n)/g, `\n${' '.repeat(sign.length + 1)}`)
}

/** A blank line would spread the items of the list. Where a number isn't the first, it takes one to begin a list. */
const gapInItem = (above: EditorNode, { type, attrs }: EditorNode) =>
  above.type.name === 'heading' ||
  /^(heading|codeBlock|blockquote)$/.test(type.name) ||
  (type.name.endsWith('List') && (attrs.start ?? 1) === 1)
    ? '\n'
    : '\n\n'

// --- tables

const inOneLine = (text: string) => text.replace(/ *\n/g, '<br>')

function writeTable({ children }: EditorNode, way: Way) {
  const rows = children.map(row =>
    row.children.map(cell => inOneLine(writeLine(cell.firstChild!, way)).replaceAll('|', '\\|')),
  )
  const widths = rows[0]!.map((_, column) =>
    rows.reduce((most, row) => Math.max(most, row[column]!.length), 3),
  )
  const rule = children[0]!.children.map(({ attrs }, column) => {
    const [left, right] = [/left|center/, /right|center/].map(side => (side.test(attrs.align) ? ':' : '-'))
    return left + '-'.repeat(widths[column]! - 2) + right
  })
  return [rows[0]!, rule, ...rows.slice(1)]
    .map(row => `| ${row.map((text, column) => text.padEnd(widths[column]!)).join(' | ')} |`)
    .join('\n')
}

// --- what stands in a line

const writeLine = ({ children }: EditorNode, way: Way) =>
  writeRun(children, way)
    .replace(/^[ \t]+/gm, '')
    .trimEnd()

/** The mark that goes on for longest is put around the others. */
function writeRun(run: readonly EditorNode[], way: Way, around: readonly Mark[] = [], behind = ''): string {
  let text = ''
  for (let at = 0, end = 1; at < run.length; at = end, end++) {
    let longest: Mark | undefined
    for (const mark of run[at]!.marks) {
      if (mark.type.name === 'code' || mark.isInSet(around)) continue
      let until = at + 1
      while (until < run.length && mark.isInSet(run[until]!.marks)) until++
      if (!longest || until > end) [longest, end] = [mark, until]
    }
    const next = run[end]?.text?.[0] ?? behind
    text += longest ? writeMarked(longest, run.slice(at, end), way, around, next) : writePiece(run[at]!, way)
  }
  return text
}

const MARKS: Record<string, string> = { bold: '**', italic: '*', strike: '~~' }
const TAGS: Record<string, string> = {
  ...{ bold: 'strong', italic: 'em', strike: 's' },
  ...{ underline: 'u', highlight: 'mark', superscript: 'sup', subscript: 'sub' },
}

/** Without brackets, only the last letters of "o'brien@example.com" would be the address. */
const BARE = /^(https?:|www\.|[\w.+-]+@)/i

function writeMarked(
  mark: Mark,
  run: readonly EditorNode[],
  way: Way,
  around: readonly Mark[],
  next: string,
) {
  const { type, attrs } = mark
  const words = run.map(({ text }) => text).join('')
  const isBare = isAddress(mark, words)
  const others = ({ marks }: EditorNode) => marks.filter(other => other !== mark && !other.isInSet(around))
  // an address has no marks in it, but may stand between them
  const outer = isBare && others(run[0]!).find(({ type }) => type.name !== 'code')
  if (outer && run.every(({ marks }) => outer.isInSet(marks)))
    return writeMarked(outer, run, way, around, next)
  if (isBare && run.every(node => !others(node).length)) {
    const isApart = next === '>' || (!next.trim() && BARE.test(words)) // as in "Ana <ana@example.com>"
    const isAngled = (way.isExplicit || !isApart) && !/^www/.test(words)
    return isAngled ? `<${words}>` : words
  }
  const text = writeRun(run, way, [...around, mark], next)
  const core = text.trim() // beside a blank, signs mean nothing
  if (!core) return text
  const sign = way.isExplicit ? undefined : MARKS[type.name]
  const tag = TAGS[type.name]
  const marked = sign
    ? sign + core + sign
    : tag
      ? `<${tag}>${core}</${tag}>`
      : `[${core}]${target(attrs.href, attrs.title)}`
  return text.slice(0, text.length - text.trimStart().length) + marked + text.slice(text.trimEnd().length)
}

function writePiece({ type, attrs, marks, text = '' }: EditorNode, way: Way): string {
  if (type.name === 'hardBreak') return attrs.soft ? '\n' : '  \n'
  if (type.name === 'image')
    return `![${escapeMeant(attrs.alt ?? '')}]${target(attrs.src ?? '', attrs.title)}`
  if (type.name === 'sourceInline') return attrs.source
  if (!marks.some(mark => mark.type.name === 'code')) return way.escape(text)
  const ticks = '`'.repeat(longestTicks(text) + 1)
  const gap = /^`|`$|^ .*\S.* $/.test(text) ? ' ' : ''
  return ticks + gap + text + gap + ticks
}

const longestTicks = (text: string) =>
  (text.match(/`+/g) ?? []).reduce((most, { length }) => Math.max(most, length), 0)

const PLAIN_TARGET = /^[^\s()<>]+(\([^\s()<>]*\)[^\s()<>]*)*$/
const target = (address: string, title?: string | null) =>
  `(${PLAIN_TARGET.test(address) ? address : `<${address}>`}${title ? ` "${title.replaceAll('"', '\\"')}"` : ''})`
