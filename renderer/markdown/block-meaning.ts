import type { JSONContent } from '@tiptap/core'

type Mark = NonNullable<JSONContent['marks']>[number]

const WITHOUT_MARKDOWN = new Set(['underline', 'highlight', 'superscript', 'subscript'])
/** Attributes that say how something is spelled or opened, not what it is. */
const INCIDENTAL = new Set(['soft', 'target', 'rel', 'class'])

/** Whoever types the brackets means a link, as markdown does. */
const ANGLED_ADDRESS = /<((?:https?:\/\/|mailto:)[^\s<>\0]+|[^\s<>\0@]+@[^\s<>\0@]+)>/g

/** Whether markdown has no way to say all of a node. */
export function needsHtmlBlock(node: JSONContent): boolean {
  const { type, attrs, marks = [], content = [] } = node
  if (type === 'table' && !isPlainGrid(content)) return true
  if (attrs?.textAlign && attrs.textAlign !== 'left') return true
  return marks.some(mark => WITHOUT_MARKDOWN.has(mark.type)) || content.some(needsHtmlBlock)
}

function isPlainGrid(rows: JSONContent[]) {
  const heads = rows[0]?.content ?? []
  const isPlain = (row: number) => (cell: JSONContent, column: number) => {
    const { colspan = 1, rowspan = 1, colwidth, align } = cell.attrs ?? {}
    return (
      cell.type === (row ? 'tableCell' : 'tableHeader') &&
      colspan === 1 &&
      rowspan === 1 &&
      !colwidth &&
      cell.content?.length === 1 &&
      cell.content[0]!.type === 'paragraph' &&
      align === heads[column]!.attrs?.align
    )
  }
  return rows.every(({ content = [] }, row) => content.length === heads.length && content.every(isPlain(row)))
}

/** Equal for blocks that a reader can't tell apart: spaces at the end of a line, say, make no difference. */
export function meaningOf(node: JSONContent): string {
  const { type, content = [] } = node
  if (type === 'codeBlock') return `${nameOf(node)}(${content[0]?.text?.trimEnd() ?? ''})`
  if (type !== 'paragraph' && type !== 'heading') return `${nameOf(node)}(${content.map(meaningOf).join('')})`
  const line = lineMeaning(content)
  return line && `${nameOf(node)}(${line})`
}

function lineMeaning(content: JSONContent[]) {
  let line = ''
  let marked = ''
  for (const node of content) {
    const marks = spelledMarks(node).map(nameOf).sort().join()
    const pieces =
      node.type === 'hardBreak' ? ['\n'] : (node.text?.match(/\s+|\S+/g) ?? [`\0${nameOf(node)}`])
    for (const piece of pieces) {
      if (piece.trim() && marks !== marked) line += `\0${(marked = marks)}\0`
      line += piece
    }
  }
  return line
    .replace(ANGLED_ADDRESS, '$1')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trim()
}

/** An address that stands in the text is a link by itself. */
export function spelledMarks({ text, marks = [] }: JSONContent) {
  const isItself = ({ type, attrs }: Mark) =>
    type === 'link' &&
    !attrs?.title &&
    ['', 'http://', 'mailto:'].some(scheme => scheme + text === attrs?.href) &&
    /^(https?:\/\/|mailto:)/.test(attrs?.href)
  return marks.filter(mark => !isItself(mark))
}

function nameOf({ type, attrs = {} }: JSONContent) {
  const told = Object.entries(attrs).filter(
    ([key, value]) => value && !INCIDENTAL.has(key) && !(key === 'textAlign' && value === 'left'),
  )
  return type + JSON.stringify(told)
}
