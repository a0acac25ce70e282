// @ts-expect-error The package exports the parser's class, and its declarations only the type.
import { MarkdownAstParser, parseMarkdownIntoBlocks } from 'vue-stream-markdown'

/** Pieces of a text that can be drawn each by itself. With definitions of links, every piece begins with them all. */
export type MarkdownChunks = { chunks: string[]; hasDefinitions: boolean }

type Block = { text: string; defines: boolean }

const LONGEST_CHUNK = 8192
/** What is written next may still join the last blocks: a list goes on after an empty line. */
const OPEN_BLOCKS = 3
const DEFINITION = /^ {0,3}\[(?!\^)[^\]\n]+\]:/

/** Quotes and lists in one another, in one line: more than there is room for, and the parser takes ever longer. */
const DEEP_NESTING = /^(?![-* \t]+$)(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])[ \t])){10}/gm
const MOST_OPEN_IMAGES = 50
/** Invisible, and before it nothing begins a quote or a list. */
const WORD_JOINER = '\u2060'

/** Cuts one growing text again and again. Only its end is read anew, so a step costs the same at any length. */
export function createChunker() {
  // @ts-expect-error As above.
  const parser: MarkdownAstParser = new MarkdownAstParser({ mode: 'static' })
  let settled: Block[] = []
  let settledText = ''

  const isDefinition = (text: string) =>
    DEFINITION.test(text) && parser.markdownToAst(text).children.every(({ type }) => type === 'definition')

  return (text: string): MarkdownChunks => {
    if (!text.startsWith(settledText)) [settled, settledText] = [[], '']
    const rest = text.slice(settledText.length)
    const fresh = parseMarkdownIntoBlocks(limitNesting(rest)).map(text => ({
      text,
      defines: isDefinition(text),
    }))
    const blocks = [...settled, ...fresh]
    const closed = fresh.slice(0, -OPEN_BLOCKS)
    const closedText = closed.map(block => block.text).join('')
    // the splitter rewrites line ends, after which its blocks no longer tell where they stood
    if (closedText && rest.startsWith(closedText)) {
      settled.push(...closed)
      settledText = text.slice(0, settledText.length + closedText.length)
    }
    return joinBlocks(blocks)
  }
}

/** Fails for what can only be shown as plain text. */
function limitNesting(text: string) {
  if (text.split(']').some(part => part.split('![').length > MOST_OPEN_IMAGES))
    throw new Error('Images in the names of images')
  return text.replace(DEEP_NESTING, `$&${WORD_JOINER}`)
}

function joinBlocks(blocks: Block[]): MarkdownChunks {
  if (blocks.length < 2) return { chunks: blocks.map(({ text }) => text), hasDefinitions: false }
  const definitions = blocks.flatMap(({ text, defines }) => (defines ? [text] : [])).join('\n\n')
  const chunks = ['']
  for (const { text, defines } of blocks) {
    if (defines) continue
    const last = chunks.at(-1)!
    if (last && last.length + text.length > LONGEST_CHUNK) chunks.push(text)
    else chunks[chunks.length - 1] += text
  }
  return definitions
    ? { chunks: chunks.map(chunk => `${definitions}\n\n${chunk}`), hasDefinitions: true }
    : { chunks, hasDefinitions: false }
}
