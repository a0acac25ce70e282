import { type Hooks, Lexer, type MarkedExtension, type MarkedOptions, type Token, Tokenizer } from 'marked'
import { SENTENCE_SIGN } from './east-asian-marks.ts'
import { marksIn } from './marked-words.ts'

/** Its name may have brackets, too. */
const LINK = /^!?\[(?:\\.|\[(?:\\.|[^[\]\\]){0,500}\]|[^[\]\\]){0,500}\]\(/s
/** Characters that may be searched in vain for one document. Written by people, even a book stays far below. */
const MOST_SEARCHED = 10_000_000

/** How HTML ends that hides what is in it, or has no markdown. */
const ENDS: Record<string, RegExp> = { '!--': /-->/, '?': /(?<!<)\?>/, '!': />/, pre: /<\/pre>/i }

const ADDRESS = /^(https?:|ftp:|www\.|[\w.+-]{1,64}@)/i

/**
 * A link that is never closed is looked for to the end of its paragraph. A stranger's file has as many of them as it
 * likes, and would hold up the page for hours: beyond the limit, they are text.
 */
export function boundedSearch(): MarkedExtension {
  const searched = new WeakMap<object, number>()
  function search<Found>(lexer: object, source: string, find: () => Found) {
    const sum = searched.get(lexer) ?? 0
    if (sum > MOST_SEARCHED) return undefined
    const found = find()
    if (!found) searched.set(lexer, sum + source.length)
    return found
  }
  function link(this: Tokenizer, source: string): object | undefined {
    if (!LINK.test(source)) return undefined
    return search(this.lexer, source, () => Tokenizer.prototype.link.call(this, source))
  }
  /** A comment that is never closed would hide all that follows, and is text. */
  function html(this: Tokenizer, source: string): false | undefined {
    const [, start] = /^ {0,3}<(!--|\?|!(?=[a-z])|pre(?=[\s>]))/i.exec(source) ?? []
    const isText = start && !search(this.lexer, source, () => ENDS[start.toLowerCase()]!.test(source))
    return isText ? undefined : false
  }
  function url(this: Tokenizer, source: string): object | undefined {
    if (!ADDRESS.test(source)) return undefined
    const found = Tokenizer.prototype.url.call(this, source)
    const end = found?.raw.search(SENTENCE_SIGN) ?? -1
    return end < 0 ? found : Tokenizer.prototype.url.call(this, source.slice(0, end))
  }
  function emStrong(this: Tokenizer, source: string, masked: string) {
    return (this.lexer as BoundedLexer).markedWords(source, masked.length - source.length)
  }
  const del = () => undefined // is found with the others
  return { tokenizer: { emStrong, del, html, link, url } as object }
}

const { text, anyPunctuation, blockSkip, reflinkSearch } = Lexer.rules.inline.breaks

/**
 * Before each letter, the parser would look for the end of an address, and behind each blank for that of the line. Tildes
 * right before code would make text of it, as in "~`5 s`".
 */
const BOUNDED = text.source
  .replaceAll(']+@', ']{1,64}@')
  .replaceAll(' *\\n', '(?<! ) *\\n')
  .replace('[`~]+', '`+|~+')
const TEXT = new RegExp(`^(?:!(?!\\[))+|${BOUNDED}`)
/** What comes first counts: no sign is escaped in code. The parser's own pattern knows no code with such signs in it. */
const ESCAPED_OR_CODE = new RegExp(
  `${anyPunctuation.source}|(?<ticks>\`+)(?!\`)[^]*?(?<!\`)\\k<ticks>(?!\`)|\`+`,
  'gu',
)
/** Finds nothing one by one: for each that it hides, the parser would copy the whole text. */
const notOneByOne = (pattern: RegExp) =>
  ({
    exec: () => null,
    [Symbol.replace]: (text: string, by: string) => text.replace(pattern, by),
  }) as unknown as RegExp

/** Hides in one go what holds no marks: escaped signs, code, tags and the addresses of links. */
export class BoundedLexer extends Lexer {
  /** Of the text that is being read, which may be `part` of the one that they were found in. */
  private marks = { found: marksIn(''), from: 0 }
  private part?: typeof this.marks

  constructor(options: MarkedOptions) {
    super({ ...options })
    const tokenizer = this.options.tokenizer!
    const inline = {
      text: TEXT,
      anyPunctuation: notOneByOne(anyPunctuation),
      blockSkip: notOneByOne(blockSkip),
      reflinkSearch: notOneByOne(reflinkSearch),
    }
    tokenizer.rules = { ...tokenizer.rules, inline: { ...tokenizer.rules.inline, ...inline } }
    const emStrongMask = (text: string) => {
      const masked = this.withoutMarks(text)
      this.marks = this.part ?? { found: marksIn(masked), from: 0 }
      this.part = undefined
      return masked
    }
    this.options.hooks = { emStrongMask } as Hooks
  }

  override inlineTokens(text: string, tokens?: Token[]) {
    const { marks } = this
    const read = super.inlineTokens(text, tokens)
    this.marks = marks
    return read
  }

  /** What begins at a place of that text. */
  markedWords(source: string, at: number) {
    const { found, from } = this.marks
    const mark = found.get(from + at)
    if (!mark) return undefined
    const { type, end, size } = mark
    const raw = source.slice(0, end - from - at)
    const text = raw.slice(size, -size)
    this.part = { found, from: from + at + size }
    return { type, raw, text, tokens: this.inlineTokens(text) }
  }

  private withoutMarks(text: string) {
    const hidden = (found: string) => `[${'a'.repeat(found.length - 2)}]`
    const { links } = this.tokens
    const isNamed = (found: string) => found.slice(found.lastIndexOf('[') + 1, -1) in links
    return (
      Object.keys(links).length
        ? text.replace(reflinkSearch, found => (isNamed(found) ? hidden(found) : found))
        : text
    )
      .replace(ESCAPED_OR_CODE, found => '+'.repeat(found.length))
      .replace(blockSkip, hidden)
  }
}
