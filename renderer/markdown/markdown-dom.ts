import DOMPurify from 'dompurify'
import { escapeHtml } from '#contracts/escape-html'
import { createMarkdownParser, protectPreNewlines } from './markdown-parser.ts'

const render = createMarkdownParser((source, place) =>
  place === 'block' ? `<div class="markdownSource">${escapeHtml(source)}</div>` : escapeHtml(source),
)

/** A document as it is shown. The element isn't in the page yet, so nothing in it has begun to load. */
export const markdownDom = (markdown: string) =>
  sanitizedDom(
    render(protectPreNewlines(markdown))
      .map(({ html }) => html)
      .join(''),
  )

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
