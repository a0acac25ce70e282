import MarkdownIt, { type Token } from 'markdown-it'
import { HTML_BLOCK, htmlAsMarkdown } from './html-as-markdown.ts'
import { PROMPT_TAG } from './prompt-tags.ts'

/** What is nested deeper than this counts as text, so that no stranger's text takes more time than its length needs. */
const parser = new MarkdownIt('commonmark', { maxNesting: 100 })
  .enable(['strikethrough', 'table'])
  // writers part shots by a line below them, and no words may vanish as the address of a label
  .disable(['lheading', 'reference'])
parser.normalizeLink = url => url // they are read, never opened
parser.validateLink = () => true

/** Lines that make a block of their own: `begins` knows the first two, `goesOn` each other. */
function setLines(
  name: 'table' | 'html_block',
  begins: (line: string, next: string) => boolean,
  goesOn: (line: string) => boolean,
) {
  parser.block.ruler.at(
    name,
    (state, start, end, silent) => {
      const lineAt = (line: number) =>
        line < end && state.sCount[line]! >= state.blkIndent
          ? state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line])
          : ''
      if (state.sCount[start]! - state.blkIndent >= 4 || !begins(lineAt(start), lineAt(start + 1)))
        return false
      if (silent) return true
      let last = start + 1
      while (lineAt(last) && goesOn(lineAt(last))) last++
      state.line = last
      const token = state.push(name, '', 0)
      token.map = [start, last]
      token.content = state.getLines(start, last, state.blkIndent, false)
      return true
    },
    { alt: ['paragraph', 'blockquote'] },
  )
}

const isRow = (line: string) => line.includes('|')
const isFramed = (line: string) => /^\|.*\|\s*$/.test(line)
/** The line below the heading of a table. */
export const isTableRule = (line: string) =>
  isRow(line) && /^[|:\s-]+$/.test(line) && cellsIn(line).every(cell => /^:?-+:?$/.test(cell))

/** As they are written. */
export const cellsIn = (line: string) =>
  line
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map(cell => cell.trim())

// a row may have more cells than the heading, and a table none
setLines('table', (line, next) => isFramed(line) || (isRow(line) && isTableRule(next)), isRow)
setLines('html_block', line => line.search(HTML_BLOCK) === 0, Boolean)

/** Where lines have no blanks between words, marks may stand beside any sign, as in `**场景：**雪夜`. */
const EAST_ASIAN =
  /[\p{Script=Han}\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}\u3001-\u303f\uff01-\uffef]/u
parser.inline.State = class extends parser.inline.State {
  override scanDelims(start: number, canSplitWord: boolean) {
    const found = super.scanDelims(start, canSplitWord)
    const [before = ' ', after = ' '] = [this.src[start - 1], this.src[start + found.length]]
    if (!canSplitWord || !EAST_ASIAN.test(before + after)) return found
    return { ...found, can_open: after.trim() !== '', can_close: before.trim() !== '' }
  }
}

parser.inline.ruler.before('autolink', 'promptTag', (state, silent) => {
  const [tag] = (state.src[state.pos] === '<' && PROMPT_TAG.exec(state.src.slice(state.pos))) || ['']
  if (!silent) state.pending += tag
  state.pos += tag.length
  return tag !== ''
})

/** The blocks of a document. What was HTML is markdown, too. */
export const parseBlocks = (markdown: string) => blocksOf(withoutHtml(markdown))

/** Whether a text has more than paragraphs, which need no parser. */
export const hasBlocks = (text: string) => /[|\t<]|^ {4}|^ {0,3}(?:[#>*+`~_-]|\d+[.)])/m.test(text)

function blocksOf(text: string) {
  const tokens: Token[] = []
  parser.block.parse(text, parser, {}, tokens)
  return tokens
}

/** What stands in a line, or in a paragraph of several. */
export function parseLine(line: string) {
  const tokens: Token[] = []
  parser.inline.parse(line, parser, {}, tokens)
  return tokens
}

/** Only for the sake of these a text has to be taken apart before its lines are written anew. */
const CODE_OR_TABLE = /[`|]|~~~|^ {0,3}(?: {4}|\t)/m

/** A document in which all its lines have been written anew, but for those of code. */
export function rewriteDocument(markdown: string, types: Rewrites<'inline' | 'table'>) {
  const text = withoutHtml(markdown)
  return CODE_OR_TABLE.test(text) ? rewrite(text, types) : types.inline(text, text)
}

/** From the lines of such a block, with all that stands before it there, and its content. */
type Rewrites<Type extends string> = Record<Type, (lines: string, content: string) => string>

function rewrite(text: string, types: Partial<Rewrites<string>>) {
  const lines: (string | undefined)[] = text.split('\n')
  for (const { type, map, content } of blocksOf(text)) {
    const write = types[type]
    if (!write || !map) continue
    const written = write(lines.slice(...map).join('\n'), content)
    lines.fill(undefined, ...map)
    lines[map[0]] = written
  }
  return lines.filter(line => line !== undefined).join('\n')
}

function withoutHtml(markdown: string) {
  const text = markdown.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n')
  if (!HTML_BLOCK.test(text)) return text
  return rewrite(text, {
    html_block(lines, html) {
      const [before] = /^[^<]*/.exec(lines)!
      return before + htmlAsMarkdown(html).replaceAll('\n', `\n${before.replace(/[^>\s]/g, ' ')}`)
    },
  })
}

/** What a sign stands for that is escaped, or written as an entity. */
export const unspelled = (text: string) => parser.utils.unescapeAll(text).replaceAll('\u00a0', ' ')
