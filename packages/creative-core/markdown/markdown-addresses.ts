import MarkdownIt, { type Token } from 'markdown-it'
import { htmlTargets } from './html-targets.ts'

/** An address in a markdown text, decoded: of something shown ("media") or only linked to. */
export type MarkdownAddress = { kind: 'media' | 'link'; url: string }

const markdown = new MarkdownIt({ html: true, linkify: true })
// Addresses are compared with paths, never opened, so they are taken as written.
markdown.normalizeLink = url => url
markdown.validateLink = () => true

/** All addresses that a text uses, in its order; code has none. */
export function markdownAddresses(text: string): MarkdownAddress[] {
  return markdown.parse(text, {}).flatMap(block => [block, ...(block.children ?? [])].flatMap(tokenAddresses))
}

function tokenAddresses(token: Token): MarkdownAddress[] {
  switch (token.type) {
    case 'image':
      return [{ kind: 'media', url: String(token.attrGet('src')) }]
    case 'link_open':
      return [{ kind: 'link', url: String(token.attrGet('href')) }]
    case 'html_block':
    case 'html_inline':
      return htmlTargets(token.content).map(({ tag, url }) => ({ kind: tag === 'a' ? 'link' : 'media', url }))
    default:
      return []
  }
}
