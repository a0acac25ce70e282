import DOMPurify from 'dompurify'
import { escapeHtml } from '#contracts/escape-html'
import { closedBlocks } from './closed-blocks.ts'
import { TAG } from './editor-markup.ts'
import { createMarkdownParser, protectPreNewlines } from './markdown-parser.ts'
import { isBracketedWord } from './shown-elements.ts'

const render = createMarkdownParser(
  (source, place) =>
    place === 'block' ? `<div class="markdownSource">${escapeHtml(source)}</div>` : escapeHtml(source),
  { renderer: { html: ({ raw }) => withWords(raw) } },
)

/** HTML in which nothing hides what follows: neither words in angle brackets nor a comment that never ends. */
function withWords(html: string) {
  const end = html.lastIndexOf('-->') + 1
  const closed = html.slice(0, end) + html.slice(end).replaceAll('<!--', '&lt;!--')
  return closed.replace(TAG, tag => (isBracketedWord(tag) ? escapeHtml(tag) : tag))
}

/** A document as it is shown. The element isn't in the page yet, so nothing in it has begun to load. */
export const markdownDom = (markdown: string) =>
  sanitizedDom(closedBlocks(render(protectPreNewlines(markdown)), html => sanitizedDom(html).innerHTML))

/** One of its own, set up once: that takes longer than to clean a paragraph. */
const purifier = DOMPurify(window)
purifier.setConfig({
  USE_PROFILES: { html: true },
  FORBID_TAGS: ['style', 'form'],
  ADD_ATTR: ['colwidth'],
  RETURN_DOM: true,
})

/** What is left of HTML once nothing in it can run, submit or restyle the page. */
export function sanitizedDom(html: string) {
  const body = purifier.sanitize(html) as string | HTMLElement as HTMLElement
  for (const element of body.querySelectorAll<HTMLElement>('[style]')) {
    const { textAlign } = element.style
    element.removeAttribute('style')
    if (/^(left|center|right|justify)$/.test(textAlign)) element.style.textAlign = textAlign
  }
  for (const link of body.querySelectorAll('a[href]')) {
    link.setAttribute('rel', 'noopener noreferrer')
    if (/^https?:/i.test(link.getAttribute('href')!)) link.setAttribute('target', '_blank')
  }
  return body
}
