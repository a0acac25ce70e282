import type { Mark, Node as EditorNode } from '@tiptap/pm/model'
import { numbersOf } from './list-numbers.ts'

/** Attributes that say how something is spelled or opened, not what it is. Numbers are told with their items. */
const INCIDENTAL = new Set(['soft', 'target', 'rel', 'class', 'passage', 'sign', 'loose', 'start', 'value'])

/** Whoever types the brackets means a link, as markdown does. */
const ANGLED_ADDRESS = /<((?:https?:\/\/|mailto:)[^\s<>\0]+|[^\s<>\0@]+@[^\s<>\0@]+)>/g
/** Where an address ends that is a link by itself. */
const ADDRESS_END = '\u0001'

/** Whether markdown has no way to say what a block is. */
export const needsHtmlBlock = (node: EditorNode) =>
  node.type.name === 'table' ? !isPlainGrid(node.children) : isAligned(node)

const isAligned = ({ attrs }: EditorNode) => Boolean(attrs.textAlign && attrs.textAlign !== 'left')

function isPlainGrid(rows: readonly EditorNode[]) {
  const heads = rows[0]!.children
  const isPlain = (row: number) => (cell: EditorNode, column: number) => {
    const { colspan, rowspan, colwidth, align } = cell.attrs
    return (
      cell.type.name === (row ? 'tableCell' : 'tableHeader') &&
      colspan === 1 &&
      rowspan === 1 &&
      !colwidth &&
      cell.childCount === 1 &&
      cell.firstChild!.type.name === 'paragraph' &&
      !isAligned(cell.firstChild!) &&
      align === heads[column]!.attrs.align
    )
  }
  return rows.every(({ children }, row) => children.length === heads.length && children.every(isPlain(row)))
}

/** Whether a reader can't tell what is read from what was meant: spaces at the end of a line, say, make no difference. */
export function meansTheSame(block: EditorNode, read: readonly EditorNode[]) {
  const [meant, found] = [meaningOf(block), read.map(meaningOf).join('')].map(meaning => {
    const parts = meaning.split(ADDRESS_END)
    let length = 0
    return { text: parts.join(''), ends: new Set(parts.map(part => (length += part.length)).slice(0, -1)) }
  })
  // whoever types an address leaves it to the reader to make a link of it
  return meant!.text === found!.text && meant!.ends.isSubsetOf(found!.ends)
}

/** Empty for a line without words. */
export function meaningOf(node: EditorNode): string {
  const { type, children } = node
  if (type.name === 'codeBlock') return `${nameOf(node)}(${node.textContent.trimEnd()})`
  if (!node.isTextblock) {
    const numbers = numbersOf(node)
    const inner = children.map((child, index) => `${numbers[index] ?? ''}${meaningOf(child)}`)
    return `${nameOf(node)}(${inner.join('')})`
  }
  const line = lineMeaning(children)
  return line && `${nameOf(node)}(${line})`
}

function lineMeaning(content: readonly EditorNode[]) {
  let line = ''
  let marked = ''
  content.forEach((node, index) => {
    const address = node.marks.find(mark => isAddress(mark, node.text))
    const names = node.marks.filter(mark => mark !== address).map(nameOf)
    const marks = names.sort().join()
    const pieces =
      node.type.name === 'hardBreak' ? ['\n'] : (node.text?.match(/\s+|\S+/g) ?? [`\0${nameOf(node)}`])
    for (const piece of pieces) {
      if (piece.trim() && marks !== marked) line += `\0${(marked = marks)}\0`
      line += piece
    }
    if (address && !address.isInSet(content[index + 1]?.marks ?? [])) line += ADDRESS_END
  })
  return line
    .replace(ANGLED_ADDRESS, '$1')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trim()
}

/** An address that stands in the text is a link by itself. */
export const isAddress = ({ type, attrs }: Mark, text?: string) =>
  type.name === 'link' &&
  !attrs.title &&
  ['', 'http://', 'mailto:'].some(scheme => scheme + text === attrs.href) &&
  /^(https?:\/\/|mailto:)/.test(attrs.href)

function nameOf({ type, attrs }: EditorNode | Mark) {
  const told = Object.entries(attrs).filter(
    ([key, value]) => value && !INCIDENTAL.has(key) && !(key === 'textAlign' && value === 'left'),
  )
  return type.name + JSON.stringify(told)
}
