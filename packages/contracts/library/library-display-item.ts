// i18n-ignore-file: the Chinese here is what credit lines begin with.
import { isRecord, type JsonRecord } from '#contracts/json'
import { authorProfileLink, isSocialLink, originalWorkLink, postAuthor } from '#contracts/media/source-links'

/**
 * Dropped from the item's top level even when the value is unusable; a link comes back only if
 * derived from the source.
 */
const ATTRIBUTION =
  'author creator sourceId sourceUrl caseUrl tweet_url originalWorkUrl authorProfileUrl'.split(' ')
const TEXTS = ['prompt', 'prompt_text', 'title', 'summary', 'translations']
/**
 * Takes the line break along, so that no empty line is left behind.
 */
const CREDIT_LINE =
  /^[^\S\n]*(?:author|credits?|created by|作者|創作者|创作者|署名)[^\S\n]*[:：].*(?:\r?\n|$)/gim

/** An item without the names of people, in its fields and in its texts. One clean link to its origin stays. */
export function libraryDisplayItem(item: JsonRecord): JsonRecord {
  const source = URL.parse(String(item.sourceUrl || item.tweet_url))
  const caseSite = URL.parse(String(item.caseUrl))?.hostname
  // Lower case without the @, to compare with mentions in any spelling. A missing name becomes an
  // empty string, which matches nothing because a mention has at least one character.
  const handles = [item.author, item.creator, postAuthor(source)].map(name =>
    typeof name === 'string' ? name.trim().replace(/^@/, '').toLowerCase() : '',
  )
  // Without a case address caseSite is undefined and equals no hostname; a link that doesn't parse
  // gives null and stays in the text.
  const isAttribution = (link: URL | null) => link && (isSocialLink(link) || link.hostname === caseSite)

  function clean(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(clean)
    if (isRecord(value))
      return Object.fromEntries(Object.entries(value).map(([key, text]) => [key, clean(text)]))
    if (typeof value !== 'string') return value
    const text = value
      .replace(CREDIT_LINE, '')
      .replace(/https?:\/\/[\w.~:/?#@!$&*+,;=%-]+/gi, link => (isAttribution(URL.parse(link)) ? '' : link))
      .replace(/(?<![\w@])@(\w{1,15})\b/g, (mention, handle) =>
        handles.includes(handle.toLowerCase()) ? '' : mention,
      )
    // Trims only what a removal has changed, so ' untouched ' keeps its spaces.
    return text === value ? value : text.trim()
  }

  const originalWorkUrl = originalWorkLink(source)
  const authorProfileUrl = authorProfileLink(source)
  const fields = Object.entries(item).filter(([field]) => !ATTRIBUTION.includes(field))
  // The profile link is added only when the source yields no link to the work itself; with
  // neither, the spread adds no field.
  return {
    ...Object.fromEntries(
      fields.map(([field, value]) => [field, TEXTS.includes(field) ? clean(value) : value]),
    ),
    ...(originalWorkUrl ? { originalWorkUrl } : authorProfileUrl && { authorProfileUrl }),
  }
}
