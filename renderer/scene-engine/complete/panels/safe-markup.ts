import DOMPurify from 'dompurify'

/** A document's HTML in an element of its own: nothing in it runs, and its styles end at the element. */
export function createMarkupElement(html: unknown) {
  const element = document.createElement('div')
  const fragment: DocumentFragment = DOMPurify.sanitize(String(html ?? ''), {
    RETURN_DOM_FRAGMENT: true,
    FORCE_BODY: true, // or styles at the beginning are lost
    FORBID_TAGS: ['form'], // it would take the whole page along
  })!
  for (const link of fragment.querySelectorAll('a[href], area[href]')) {
    link.setAttribute('target', '_blank')
    link.setAttribute('rel', 'noopener noreferrer')
  }
  element.attachShadow({ mode: 'open' }).append(fragment)
  return element
}
