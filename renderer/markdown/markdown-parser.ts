import {
  Lexer,
  Marked,
  type MarkedExtension,
  type Token,
  Tokenizer,
  type TokenizerAndRendererExtension,
  type Tokens,
} from 'marked'
import { escapeHtml } from '#contracts/escape-html'
import { PROMPT_TAG } from '#creative-core/markdown/prompt-tags'
import { BoundedLexer, boundedSearch } from './bounded-search.ts'
import { countItems } from './list-numbers.ts'
import { isBracketedWord } from './shown-elements.ts'
import { tabRows } from './tab-rows.ts'

/** How something is shown that is kept as it was written. */
export type ShowSource = (source: string, place: 'block' | 'inline') => string

/** What stands by itself in a document, as it was written and as HTML that is yet to be sanitised. */
export type MarkdownBlock = { type: string; source: string; html: string }

/**
 * Names with their values; a scene between two rules is none. Each line fits one alternative only: with two, a text that
 * has no second rule would take twice as long with each line.
 */
const FRONT_MATTER =
  /^---[ \t]*\n(?=[^\s#-])(?:(?:[\p{L}\p{N}_][\p{L}\p{N}_-]*:(?:[ \t].*)?|[ \t]+\S.*|[-#].*|[ \t]*)\n)+?(?:---|\.\.\.)[ \t]*(?:\n|$)/u
const FOOTNOTE = /^\[\^[^\]\s]+\]:.*(?:\n(?!\[\^|#|\s*\n|\s*$).+|\n\n+(?: {4}|\t).+)*/
const FOOTNOTE_MARK = /^\[\^[^\]\s]+\]/

const unlessWord = (source: string) => (isBracketedWord(source) ? undefined : (false as const))
const unlessPromptTag = (source: string) => (PROMPT_TAG.test(source) ? undefined : (false as const))

/** The parser drops one whose name it knows, and with it each comment but the first, as in `[//]: # (cut)`. */
function everyDefinition(this: Tokenizer, source: string) {
  const found = Tokenizer.prototype.def.call(this, source)
  return found && found.tag in this.lexer.tokens.links
    ? { ...found, tag: `${found.tag}\0${source.length}` }
    : found
}

/** The parser's own way makes a longer list for each token. */
function visitAll(token: Token, visit: (token: Token) => void) {
  visit(token)
  const { tokens = [], items = [], header = [], rows = [] } = token as Tokens.Generic
  const cells = [...header, ...rows.flat()] as Tokens.TableCell[]
  for (const inner of [...tokens, ...items, ...cells.flatMap(cell => cell.tokens)]) visitAll(inner, visit)
}

/**
 * Renders markdown, block by block. A single line break stays one: screenplays and lists are written that way. It has a
 * parser of its own, as each rule that is added to the global one stays there for good.
 */
export function createMarkdownParser(showSource: ShowSource, ...extensions: MarkedExtension[]) {
  const kept = (name: string, level: 'block' | 'inline', pattern: RegExp): TokenizerAndRendererExtension => ({
    name,
    level,
    tokenizer(text) {
      const raw = pattern.exec(text)?.[0]
      return raw ? { type: name, raw } : undefined
    },
    renderer: ({ raw }) => showSource(raw, level),
  })
  const parser = new Marked(
    {
      gfm: true,
      breaks: true,
      extensions: [
        tabRows,
        kept('footnote', 'block', FOOTNOTE),
        kept('footnoteMark', 'inline', FOOTNOTE_MARK),
      ],
      tokenizer: {
        html: unlessWord,
        tag: unlessWord,
        autolink: unlessPromptTag,
        def: everyDefinition,
      } as object,
      renderer: {
        list({ ordered, items, loose }) {
          const signs = items.map(({ raw }) => /^\s*(\d*)(.)/.exec(raw)!)
          const numbers = ordered ? countItems(signs.map(([, number]) => Number(number))) : []
          const [first] = numbers
          const [tag, usual] = ordered ? ['ol', '.'] : ['ul', '-']
          const sign = signs[0]![2]
          const spelling = `${sign === usual ? '' : ` data-sign="${sign}"`}${loose ? ' data-loose=""' : ''}`
          const rows = items.map((item, index) => {
            const isNext = !index || !ordered || numbers[index] === numbers[index - 1]! + 1
            return this.listitem(item).replace('<li>', isNext ? '$&' : `<li value="${numbers[index]}">`)
          })
          return `<${tag}${ordered && first !== 1 ? ` start="${first}"` : ''}${spelling}>\n${rows.join('')}</${tag}>\n`
        },
        listitem({ tokens, task }) {
          const [first, ...below] = tokens
          const box = !task && /^\[([ x])\]$/i.exec((first as Tokens.Text | undefined)?.text?.trim() ?? '')
          if (!box) return false
          // nothing stands behind it yet
          return `<li>${this.checkbox({ type: 'checkbox', raw: '', checked: box[1] !== ' ' })}${this.parser.parse(below)}</li>\n`
        },
        code({ text, lang }) {
          const language = lang ? ` class="language-${escapeHtml(lang.split(/\s/)[0]!)}"` : ''
          const ended = text.endsWith('\n')
          return `<pre data-markdown-trim="${!ended}"><code${language}>${escapeHtml(text)}${ended ? '' : '\n'}</code></pre>\n`
        },
      },
    },
    boundedSearch(),
    ...extensions,
  )
  function read(text: string): MarkdownBlock[] {
    return new BoundedLexer(parser.defaults).lex(text).map(token => {
      visitAll(token, token => void parser.defaults.walkTokens?.(token))
      return { type: token.type, source: token.raw, html: parser.parser([token]) }
    })
  }
  const asSource = (type: string, source: string) => ({
    type,
    source,
    html: showSource(source.trimEnd(), 'block'),
  })
  return (markdown: string) => {
    const text = markdown.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n')
    const head = FRONT_MATTER.exec(text)?.[0] ?? ''
    const body = text.slice(head.length)
    const start = head ? [asSource('frontMatter', head)] : []
    try {
      return [...start, ...read(body)]
    } catch (error) {
      console.error('Markdown that the parser fails on', error)
      return [...start, asSource('unread', body)] // a reader sees all words, and an editor keeps them
    }
  }
}

/** The parser ends HTML at a blank line, also in the middle of a `pre`: there, line breaks become an entity. */
export function protectPreNewlines(markdown: string, entity = '&#10;') {
  if (!/<pre\b/i.test(markdown)) return markdown
  const text = markdown.replace(/\r\n?/g, '\n')
  const closing = /<\/pre\s*>/gi
  let result = ''
  let written = 0
  let read = 0
  for (const { type, raw } of new Lexer({ gfm: true }).blockTokens(text)) {
    const start = text.indexOf(raw, read)
    if (start < 0) continue
    read = start + raw.length
    if (type !== 'html') continue
    for (const { index } of raw.matchAll(/<pre\b[^>]*>/gi)) {
      const from = (closing.lastIndex = start + index)
      if (from < written) continue
      if (!closing.test(text)) return result + text.slice(written) // neither do the others end
      result += text.slice(written, from) + text.slice(from, closing.lastIndex).replaceAll('\n', entity)
      written = closing.lastIndex
    }
  }
  return written ? result + text.slice(written) : markdown
}
