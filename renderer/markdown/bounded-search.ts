import { type MarkedExtension, Tokenizer } from 'marked'

type Search = 'emStrong' | 'del' | 'link'

/** What begins a search for the end of a mark; an underscore within a word doesn't. */
const beginnings: Record<Search, RegExp> = { emStrong: /^[*_]/, del: /^~/, link: /^!?\[[^\]]{0,100}\]\(/ }
/** Characters that may be searched in vain for one document. Written by people, even a book stays far below. */
const MOST_SEARCHED = 10_000_000

/**
 * Each mark that is never closed is looked for to the end of its paragraph. A stranger's file has as many of them as
 * it likes, and would hold up the page for hours: beyond the limit, marks are text.
 */
export function boundedSearch(): MarkedExtension {
  const searched = new WeakMap<object, number>()

  const bounded = (name: Search) =>
    function (this: Tokenizer, source: string, masked: string, before = '') {
      if (!beginnings[name].test(source)) return undefined
      if (name === 'emStrong' && source[0] === '_' && /[\p{L}\p{N}]/u.test(before)) return undefined
      const sum = searched.get(this.lexer) ?? 0
      if (sum > MOST_SEARCHED) return undefined
      const found = Tokenizer.prototype[name].call(this, source, masked, before)
      if (!found) searched.set(this.lexer, sum + source.length)
      return found
    }

  return {
    tokenizer: { emStrong: bounded('emStrong'), del: bounded('del'), link: bounded('link') } as object,
  }
}
