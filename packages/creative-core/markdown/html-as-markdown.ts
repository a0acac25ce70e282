import { parseFragment, type DefaultTreeAdapterTypes as Tree } from 'parse5'

const MARKS = 'b code del em font i ins mark s small span strong sub sup u'
const BLOCKS = 'blockquote div h1 h2 h3 h4 h5 h6 ol p pre table ul'
const PARTS = 'a br caption col colgroup img input label li tbody td tfoot th thead tr'
const known = new Set(`${MARKS} ${BLOCKS} ${PARTS}`.split(' '))

/** In "if a<b then c>d" is no tag: what follows its name are attributes with their values. */
const ATTRIBUTES = `(?:\\s+(?:[a-z][\\w:-]*\\s*=\\s*(?:"[^"]*"|'[^']*'|[^\\s"'<>=]+)|checked|disabled)){0,50}`
const TAG_OR_SIGN = new RegExp(`<(/?)([a-z][a-z\\d]*)${ATTRIBUTES}\\s*/?>|<`, 'gi')
/** A tag that says nothing but how words look, or where a line ends. Words such as <beat> or <SFX: rain> are none. */
export const MARK_TAG = new RegExp(`</?(?:br|${MARKS.replaceAll(' ', '|')})${ATTRIBUTES}\\s*/?>`, 'i')
/** They end where the next one begins, or at once. */
const ENDS_ITSELF = /^(br|caption|col|colgroup|img|input|li|p|t[dhr]|tbody|tfoot|thead)$/
/** A stranger's file may go as deep as it likes. */
const DEEPEST = 20
const WIDEST = 100

/** What begins with such a tag is HTML up to the next blank line. */
export const HTML_BLOCK = new RegExp(`<(?:${BLOCKS.replaceAll(' ', '|')})(?:[\\s>]|$)`, 'i')

/**
 * Markdown can't say all that a writer does, so centred paragraphs and some tables are kept as HTML. This makes markdown
 * of them again, in which each sign that isn't its own is escaped.
 */
export const htmlAsMarkdown = (html: string) =>
  wordsOf(parseFragment(tame(/<pre\b/i.test(html) ? html : html.replaceAll('\n', ' '))))

/** Leaves only tags that are known, as signs what looks like others, and none below a reasonable depth. */
function tame(html: string) {
  let depth = 0
  return html.replace(TAG_OR_SIGN, (tag, closes?: string, written = '') => {
    const name = written.toLowerCase()
    if (!known.has(name)) return tag.replace('<', '&lt;')
    if (ENDS_ITSELF.test(name)) return tag
    if (closes) return depth-- > DEEPEST ? '' : tag
    return ++depth > DEEPEST ? '' : tag
  })
}

const escaped = (text: string) => text.replace(/[!-/:-@[-`{-~]/g, '\\$&')
const attributeOf = ({ attrs }: Tree.Element, key: string) => attrs.find(({ name }) => name === key)?.value
const writeAll = ({ childNodes }: Tree.ParentNode) => childNodes.map(write).join('')
/** Blocks have one empty line between them; code has as many as it likes. */
const wordsOf = (node: Tree.ParentNode) =>
  writeAll(node)
    .replace(/(```\n[^]*?\n *```)| *\n\s*\n/g, (_, code?: string) => code ?? '\n\n')
    .trim()
const block = (words: string) => `\n\n${words}\n\n`

function write(node: Tree.ChildNode): string {
  if (node.nodeName === '#text')
    return escaped((node as Tree.TextNode).value.replace(/[^\S\n]+/g, ' ').replace(/ ?\n ?/g, '\n'))
  return 'attrs' in node ? (elements[node.tagName] ?? writeAll)(node) : ''
}

const writeHeading = (node: Tree.Element) =>
  block(`${'#'.repeat(Number(node.tagName[1]))} ${wordsOf(node).replace(/\s+/g, ' ')}`)

const elements: Record<string, (node: Tree.Element) => string> = {
  a(node) {
    const address = attributeOf(node, 'href')
    return address ? `[${writeAll(node)}](<${address}>)` : writeAll(node)
  },
  blockquote: node => block(indented(wordsOf(node), '> ', '> ')),
  br: () => '\n',
  div: node => `\n${wordsOf(node)}\n`,
  ...Object.fromEntries(['h1', 'h2', 'h3', 'h4', 'h5', 'h6'].map(name => [name, writeHeading])),
  img: node => `![${escaped(attributeOf(node, 'alt') ?? '')}](<${attributeOf(node, 'src') ?? ''}>)`,
  input(node) {
    if (attributeOf(node, 'type') !== 'checkbox') return ''
    return attributeOf(node, 'checked') === undefined ? '[ ] ' : '[x] '
  },
  ol: node => writeList(node, Number(attributeOf(node, 'start') ?? 1)),
  p: node => block(wordsOf(node)),
  pre: node => block(`\`\`\`\n${textOf(node).replace(/\n$/, '')}\n\`\`\``),
  table: writeTable,
  ul: node => writeList(node),
}

const childrenOf = (node?: Tree.ParentNode) =>
  (node?.childNodes ?? []).filter((child): child is Tree.Element => 'tagName' in child)

const textOf = (node: Tree.ParentNode): string =>
  node.childNodes
    .map(child => ('value' in child ? child.value : 'childNodes' in child ? textOf(child) : ''))
    .join('')

const indented = (text: string, first: string, rest: string) => first + text.replaceAll('\n', `\n${rest}`)

function writeList({ childNodes }: Tree.Element, first?: number) {
  let number = first
  const items = childNodes.map(node => {
    if (node.nodeName !== 'li' || !('attrs' in node)) {
      const words = write(node).trim() // a list right in a list belongs to the item above
      return words && indented(words, '  ', '  ')
    }
    if (number !== undefined) number = Number(attributeOf(node, 'value') ?? number)
    const sign = number === undefined ? '- ' : `${number++}. `
    const words = wordsOf(node)
      .replace(/^(\[[ x]\])\s+/, '$1 ')
      .replace(/\n+(?=(-|1\.) )/g, '\n')
    return indented(words, sign, ' '.repeat(sign.length))
  })
  return block(items.filter(Boolean).join('\n'))
}

/** A cell that takes the place of several leaves the others empty, so that each stands in its column. */
function writeTable(table: Tree.Element) {
  const rows: string[][] = []
  const coveredRows: number[] = []
  const inside = childrenOf(table)
  const groups = inside.filter(({ tagName }) => /^t(head|body|foot)$/.test(tagName))
  const spanOf = (cell: Tree.Element, key: string) =>
    Math.min(Math.max(1, Number.parseInt(attributeOf(cell, key) ?? '') || 1), WIDEST)
  for (const row of groups.flatMap(childrenOf)) {
    const cells: string[] = []
    const skipCovered = () => {
      while (coveredRows[cells.length]) coveredRows[cells.push('') - 1]!--
    }
    for (const cell of childrenOf(row)) {
      skipCovered()
      const words = wordsOf(cell)
        .replace(/(?<!\\)\|/g, '\\|')
        .replace(/\s*\n\s*/g, '<br>')
      for (let column = 0; column < spanOf(cell, 'colspan'); column++)
        coveredRows[cells.push(column ? '' : words) - 1] = spanOf(cell, 'rowspan') - 1
    }
    skipCovered()
    rows.push(cells)
  }
  const [first = []] = rows
  if (!childrenOf(groups.flatMap(childrenOf)[0]).some(({ tagName }) => tagName === 'th'))
    rows.unshift(first.map(() => ''))
  rows.splice(
    1,
    0,
    first.map(() => '---'),
  )
  const title = inside.filter(({ tagName }) => tagName === 'caption').map(wordsOf)
  return block([...title, '', ...rows.map(cells => `| ${cells.join(' | ')} |`)].join('\n'))
}
