// i18n-ignore-file
import type { FeedItem } from '#renderer/library/feed/feed-records'

/** What a work is called: its own title, or else the first line of its prompt that says something. */
export function cardTitle(work: FeedItem, slot: number, fallback: string, longest = 56) {
  const own = (work.title?.[slot] || work.title?.[0] || '').replace(/\s+/g, ' ').trim()
  // A title of its own may be 1.6 times as long: with 56, one of up to 89 characters stays whole.
  if (own) return own.length > longest * 1.6 ? shortenTitle(own, Math.round(longest * 1.6)) : own
  return promptTitle(work.localized_prompt || work.prompt_text || '', longest) || fallback
}

const LABEL = /^(prompt|提示词|角色|role|system|task|任务)\s*[:：]$/i
const JSON_LINE = /^[{[\]}"]|"\s*:\s/
const STEP = /^\d+[.、)）].*(打开|上传|选择|粘贴|open|upload|paste|select)/i
const LIST_MARKS = /^[\s#>*\-–—•·\d.、)）\]】]+/
const HEADING = /^[^，,。.！？!?:：]{0,14}$|^[A-Z\d &/-]{0,47}$/

export function promptTitle(text: string, longest = 56) {
  const lines = text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
  // Steps are told by their number, so they are dropped before the marks are stripped; labels are
  // tested again after, as "- Prompt:" is one only then. A text of a single line may look like a
  // heading and still be the title.
  const line = lines
    .filter(candidate => ![JSON_LINE, LABEL, STEP].some(form => form.test(candidate)))
    .map(candidate => candidate.replace(LIST_MARKS, ''))
    .find(words => words.length >= 6 && !LABEL.test(words) && !(lines.length > 1 && HEADING.test(words)))
  return line ? shortenTitle(line, longest) : ''
}

/** Its first sentence; of a long one the first clauses. */
function shortenTitle(text: string, longest: number) {
  const plain = text.replace(/\*\*|__|`/g, '').trim()
  // A full stop counts only before a blank or the end, so "3.5" ends nothing.
  const end = plain.search(/[。！？!?]|\.(\s|$)/)
  const sentence = end >= 6 ? plain.slice(0, end) : plain
  const clauses = sentence.split(/(?<=[，,；;、])/)
  if (clauses.length > 1 && sentence.length > 34) {
    let taken = ''
    for (const clause of clauses) {
      // "A red fox, at dawn," has 19 characters; a next clause of 24 would pass 34, so it stops
      // there.
      if (taken.length >= 14 && taken.length + clause.length > 34) break
      taken += clause
    }
    return withoutLastMark(taken)
  }
  if (sentence.length <= longest) return sentence
  const cut = sentence.slice(0, longest)
  // The cut moves back to a blank only if over 60 percent is kept; text without blanks, such as
  // Chinese, is cut between characters.
  const space = cut.lastIndexOf(' ')
  return `${withoutLastMark(space > longest * 0.6 ? cut.slice(0, space) : cut)}…`
}

const withoutLastMark = (text: string) => text.replace(/[，,、;；:：\s]+$/, '')
