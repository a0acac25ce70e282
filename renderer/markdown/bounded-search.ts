import { type MarkedExtension, Tokenizer } from 'marked'
import { beginsMarks } from './east-asian-marks.ts'

type Search = 'emStrong' | 'del' | 'link'

/** What may have no end, and is then looked for through all that follows it. */
const beginnings: Record<Search, RegExp> = { emStrong: /^[*_]/, del: /^~/, link: /^!?\[[^\]]{0,100}\]\(/ }
/** Characters that may be searched in vain for one document. Written by people, even a book stays far below. */
const MOST_SEARCHED = 10_000_000

/**
 * Each mark that is never closed is looked for to the end of its paragraph. A stranger's file has as many of them as
 * it likes, and would hold up the page for hours: beyond the limit, marks are text.
 */
export function boundedSearch(): MarkedExtension {
  const searched = new WeakMap<object, number>()

  function bounded(name: Search) {
    const search: (...text: [string, string, string]) => object | undefined = Tokenizer.prototype[name]
    return function (this: Tokenizer, source: string, masked: string, before = '') {
      const sum = searched.get(this.lexer) ?? 0
      if (sum > MOST_SEARCHED) return undefined
      const found = search.call(this, source, masked, beginsMarks(source, before) ? '' : before)
      const isInWord = source[0] === '_' && /[\p{L}\p{N}]/u.test(before) // which begins nothing
      if (!found && !isInWord && beginnings[name].test(source)) searched.set(this.lexer, sum + source.length)
      return found
    }
  }

  return {
    tokenizer: { emStrong: bounded('emStrong'), del: bounded('del'), link: bounded('link') } as object,
  }
}
