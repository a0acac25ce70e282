import { Tokenizer, TokenizerMode, type Token } from 'parse5'

/** An address in a tag's attribute, decoded; `start` and `end` enclose its source text without the quotes. */
export type HtmlTarget = { tag: string; attribute: string; url: string; start: number; end: number }

/** What an attribute's value holds: which tags carry addresses in it. */
const addressAttributes: Record<string, string[]> = {
  src: ['img', 'video', 'audio', 'source', 'track'],
  srcset: ['img', 'source'],
  poster: ['video'],
  href: ['a'],
}

/** In these elements "<" is no tag. */
const textElements = new Set(['script', 'style', 'textarea', 'title'])

/** The files that a piece of HTML links to or shows. */
export function htmlTargets(html: string): HtmlTarget[] {
  const targets: HtmlTarget[] = []
  const ignore = () => {}
  const tokenizer = new Tokenizer(
    { sourceCodeLocationInfo: true },
    {
      onStartTag(token) {
        if (textElements.has(token.tagName)) tokenizer.state = TokenizerMode.RAWTEXT
        for (const target of tagTargets(html, token)) targets.push(target)
      },
      onEndTag: ignore,
      onComment: ignore,
      onDoctype: ignore,
      onEof: ignore,
      onCharacter: ignore,
      onNullCharacter: ignore,
      onWhitespaceCharacter: ignore,
    },
  )
  tokenizer.write(html, true)
  return targets
}

function tagTargets(html: string, { tagName: tag, attrs, location }: Token.TagToken): HtmlTarget[] {
  return attrs.flatMap(({ name: attribute, value }) => {
    const place = location?.attrs?.[attribute]
    if (!place || !addressAttributes[attribute]?.includes(tag)) return []
    const [, opening, quote] =
      /^([^=]*=\s*(["']?))/.exec(html.slice(place.startOffset, place.endOffset)) ?? []
    if (opening === undefined) return []
    const range = { start: place.startOffset + opening.length, end: place.endOffset - quote!.length }
    const urls = attribute === 'srcset' ? srcsetUrls(value) : [value]
    return urls.map(url => ({ tag, attribute, url, ...range }))
  })
}

/** Candidates are separated by commas, which addresses and the brackets of a descriptor may hold too. */
function srcsetUrls(value: string) {
  const candidate = /([^\s,](?:\S*[^\s,])?)(?:\s(?:\([^)]*\)?|[^,(])*)?/g
  return Array.from(value.matchAll(candidate), match => match[1]!)
}
