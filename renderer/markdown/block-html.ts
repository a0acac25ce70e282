import { DOMSerializer, type Node as EditorNode } from '@tiptap/pm/model'
import { SOURCE_ATTRIBUTE } from './editor-markup.ts'

/** What the editor's elements say for its own use, or needlessly. */
const OWN_ATTRIBUTE = /^(table style|br data-hard|a (target|rel)|t[dh] (colspan|rowspan)=1$)/
/** Where a kept tag stands while the others are written. */
const KEPT_TAG = '\ufddc'

/** Ends where its line does: what follows is markdown again. */
export function asHtmlLine(block: EditorNode) {
  const inert = document.implementation.createHTMLDocument() // its pictures don't load
  inert.body.append(DOMSerializer.fromSchema(block.type.schema).serializeNode(block, { document: inert }))
  for (const own of inert.body.querySelectorAll('colgroup, label > span')) own.remove()
  for (const element of inert.body.querySelectorAll('table, br, a, td, th'))
    for (const { name, value } of [...element.attributes])
      if (OWN_ATTRIBUTE.test(`${element.localName} ${name}=${value}`)) element.removeAttribute(name)
  const tags: string[] = []
  for (const atom of inert.body.querySelectorAll(`[${SOURCE_ATTRIBUTE}]`)) {
    const source = atom.textContent.replaceAll('\n', ' ')
    const isTag = source.startsWith('<')
    if (isTag) tags.push(source)
    atom.replaceWith(isTag ? KEPT_TAG : source)
  }
  return inert.body.innerHTML.replaceAll('\n', '&#10;').replaceAll(KEPT_TAG, () => tags.shift()!)
}
