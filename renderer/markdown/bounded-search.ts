import { type Hooks, Lexer, type MarkedExtension, type MarkedOptions, Tokenizer } from 'marked'
import { beginsMarks, SENTENCE_SIGN, signsAsLetters } from './east-asian-marks.ts'

type Search = 'emStrong' | 'del' | 'link'
/** What may have no end, and is then looked for through all that follows it. A link's name may have brackets, too. */
const beginnings: Record<Search, RegExp> = {
  emStrong: /^[*_]/,
  del: /^~~/,
  link: /^!?\[(?:\\.|\[(?:\\.|[^[\]\\]){0,500}\]|[^[\]\\]){0,500}\]\(/s,
}
/** Characters that may be searched in vain for one document. Written by people, even a book stays far below. */
const MOST_SEARCHED = 10_000_000

const ADDRESS = /^(https?:|ftp:|www\.|[\w.+-]{1,64}@)/i

/**
 * Each mark that is never closed is looked for to the end of its paragraph. A stranger's file has as many of them as
 * it likes, and would hold up the page for hours: beyond the limit, marks are text.
 */
export function boundedSearch(): MarkedExtension {
  const searched = new WeakMap<object, number>()
  function bounded(name: Search) {
    const search: (...text: [string, string, string]) => object | undefined = Tokenizer.prototype[name]
    return function (this: Tokenizer, source: string, masked: string, before = '') {
      if (!beginnings[name].test(source)) return undefined // one tilde stands in ranges, as in "0~3 s"
      const sum = searched.get(this.lexer) ?? 0
      if (sum > MOST_SEARCHED) return undefined
      const found = search.call(this, source, masked, beginsMarks(source, before) ? '' : before)
      const isInWord = source[0] === '_' && /[\p{L}\p{N}]/u.test(before) // which begins nothing
      if (!found && !isInWord) searched.set(this.lexer, sum + source.length)
      return found
    }
  }
  function url(this: Tokenizer, source: string): object | undefined {
    if (!ADDRESS.test(source)) return undefined
    const found = Tokenizer.prototype.url.call(this, source)
    const end = found?.raw.search(SENTENCE_SIGN) ?? -1
    return end < 0 ? found : Tokenizer.prototype.url.call(this, source.slice(0, end))
  }
  return {
    tokenizer: { emStrong: bounded('emStrong'), del: bounded('del'), link: bounded('link'), url } as object,
  }
}

const { text, anyPunctuation, blockSkip, reflinkSearch } = Lexer.rules.inline.breaks

/** Before each letter, the parser would look for the end of an address, and behind each blank for that of the line. */
const BOUNDED = text.source.replaceAll(']+@', ']{1,64}@').replaceAll(' *\\n', '(?<! ) *\\n')
const TEXT = new RegExp(`^(?:!(?!\\[))+|${BOUNDED}`)
/** Finds nothing one by one: for each that it hides, the parser would copy the whole text. */
const notOneByOne = (pattern: RegExp) =>
  ({
    exec: () => null,
    [Symbol.replace]: (text: string, by: string) => text.replace(pattern, by),
  }) as unknown as RegExp

/** Hides in one go what holds no marks: escaped signs, code, tags and the addresses of links. */
export class BoundedLexer extends Lexer {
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
    this.options.hooks = { emStrongMask: (text: string) => signsAsLetters(this.withoutMarks(text)) } as Hooks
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
      .replace(anyPunctuation, '++')
      .replace(blockSkip, hidden)
  }
}
