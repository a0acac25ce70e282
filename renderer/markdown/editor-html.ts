import type { Token, Tokens } from 'marked'
import { editorTags, isEditorBlock, keepForeignTags, SOURCE_ATTRIBUTE } from './editor-markup.ts'
import { sanitizedDom } from './markdown-dom.ts'
import { createMarkdownParser, protectPreNewlines, type ShowSource } from './markdown-parser.ts'
import { fitPastedHtml } from './pasted-html.ts'

/** Spelled as no writer would, so that it can be told from theirs and turned back. */
const PRE_NEWLINE = '&#00010;'

/** What the editor loads. What it can't hold becomes an atom, which keeps its source to the letter. */
const markdownToEditorHtml = (markdown: string) =>
  editorBlocks(markdown)
    .map(({ dom }) => dom.innerHTML)
    .join('')

/** A document block by block: as it was written, and as the editor loads it. */
export function editorBlocks(markdown: string) {
  const blocks = render(protectPreNewlines(markdown, PRE_NEWLINE))
  const clean = (html: string) => inEditorForm(sanitizedDom(html))
  // to clean a long text once takes a third of the time
  const { children } = clean(blocks.map(({ html }) => `<section>${html}</section>`).join(''))
  const isWhole = children.length === blocks.length
  return blocks.map(({ type, source, html }, index) => ({
    type,
    source: source.replaceAll(PRE_NEWLINE, '\n'),
    dom: isWhole ? (children[index] as HTMLElement) : clean(html),
  }))
}

/** Pasted HTML is no markdown: its indented lines aren't code. */
export const pastedToEditorHtml = (html: string) =>
  inEditorForm(sanitizedDom(fitPastedHtml(html, markdownToEditorHtml))).innerHTML

const atom: ShowSource = (source, place) => {
  const tag = place === 'block' ? 'div' : 'span'
  const written = source.replaceAll(PRE_NEWLINE, '\n').replace(/\n+$/, '').toWellFormed()
  return `<${tag} ${SOURCE_ATTRIBUTE}="${encodeURIComponent(written)}"></${tag}>`
}

const heldTags = new WeakSet<Token>()
const quoted = (text: string) => `"${text.replaceAll('"', '&quot;')}"`
/** The parser's own way would spell every Chinese file name in percent signs. */
const address = (href: string) => quoted(href.replaceAll(' ', '%20'))
const titled = (title?: string | null) => (title ? ` title=${quoted(title)}` : '')

const render = createMarkdownParser(atom, {
  walkTokens(token) {
    const { header = [], rows = [] } = token.type === 'table' ? (token as Tokens.Table) : {}
    for (const { tokens = [] } of [token as Tokens.Generic, ...header, ...rows.flat()])
      for (const tag of editorTags(tokens)) heldTags.add(tag)
    if (token.type === 'text') token.escaped = false // between tags that have become atoms, it is text again
  },
  renderer: {
    html(token) {
      if (token.block) {
        const held = keepForeignTags(token.raw, tag => atom(tag, 'inline'))
        return isEditorBlock(held) ? held : atom(token.raw, 'block')
      }
      if (!heldTags.has(token)) return atom(token.raw, 'inline')
      return /^<br/i.test(token.raw) ? '<br data-hard>' : token.raw
    },
    def: ({ raw }) => atom(raw, 'block'),
    code: ({ raw, lang = '' }) => /\s/.test(lang) && atom(raw, 'block'),
    br: ({ raw }) => (/^ ?\n/.test(raw) ? '<br>' : '<br data-hard>'),
    link({ href, title, tokens }) {
      return `<a href=${address(href)}${titled(title)}>${this.parser.parseInline(tokens)}</a>`
    },
    image: ({ href, title, text }) => `<img src=${address(href)} alt=${quoted(text)}${titled(title)}>`,
  },
})

const CONTENT = `img, input, [${SOURCE_ATTRIBUTE}]`
/** What an item of a list can only have below its first line, though it be empty. */
const BELOW_LINE = `:is(li, li > div) > :is(ul, ol, table, hr, div[${SOURCE_ATTRIBUTE}]):first-child`

function inEditorForm(body: HTMLElement) {
  body.querySelectorAll('pre').forEach(shapeCodeBlock)
  const lists = [...body.querySelectorAll('ul, ol')]
  lists.forEach(holdOnlyItems)
  // innermost first
  ;[...body.querySelectorAll('li')].reverse().forEach(shapeTask)
  lists.reverse().forEach(splitTasks)
  for (const { nextSibling: text } of body.querySelectorAll(
    'li :is(h1, h2, h3, h4, h5, h6, pre, blockquote)',
  ))
    if (text instanceof Text) text.data = text.data.trimStart() // the editor would show the blank
  for (const block of body.querySelectorAll(BELOW_LINE))
    if (!block.previousSibling?.textContent?.trim()) block.before(body.ownerDocument.createElement('p'))
  return body
}

function shapeCodeBlock(pre: HTMLElement) {
  const code = pre.querySelector('code')
  const { language, markdownTrim } = pre.dataset
  delete pre.dataset.markdownTrim
  if (!code) return
  if (language && !code.className) code.className = `language-${language}`
  if (markdownTrim === 'true') code.textContent = code.textContent.replace(/\n$/, '')
}

/** Web pages also put other lists, wrappers and loose words between the items of a list. */
function holdOnlyItems(list: Element) {
  const wrapper = () => list.querySelector(':scope > :not(li, ul, ol):has(> li)')
  for (let outer = wrapper(); outer; outer = wrapper()) outer.replaceWith(...outer.childNodes)
  let item: Element | undefined
  let isMade = false
  for (const node of [...list.childNodes]) {
    const element = node instanceof Element ? node : undefined
    if (element?.matches('li')) [item, isMade] = [element, false]
    else if (item && (isMade || element?.matches('ul, ol'))) item.append(node)
    else if (node.textContent!.trim() || element?.matches(`${CONTENT}, :has(${CONTENT})`)) {
      item = list.ownerDocument.createElement('li')
      isMade = true
      node.replaceWith(item)
      item.append(node)
    }
  }
}

function shapeTask(item: HTMLElement) {
  const box = item.querySelector<HTMLInputElement>(
    ':scope > [type=checkbox], :scope > :is(p, label) > [type=checkbox]',
  )
  const { type, itemType, checked } = item.dataset
  if (!box && type !== 'taskItem' && itemType !== 'task') return
  item.dataset.type = 'taskItem'
  item.dataset.checked = String(box ? box.checked : checked === 'true' || checked === '')
  const label = box?.parentElement
  box?.remove()
  if (label?.matches('label') && !label.textContent.trim()) label.remove()
  const [first, ...others] = [...item.childNodes].filter(
    node => node.nodeName !== '#text' || /\S/.test(node.textContent!),
  )
  // the editor reads the first `div` of a task, and nothing beside it
  if (!others.length && first instanceof Element && first.matches(`div:not([${SOURCE_ATTRIBUTE}])`)) return
  const content = item.ownerDocument.createElement('div')
  content.append(...item.childNodes)
  item.append(content)
}

/** In the editor a list has either tasks or none. */
function splitTasks(list: Element) {
  const items = [...list.querySelectorAll<HTMLLIElement>(':scope > li')]
  const isTask = (item?: HTMLElement) => item?.dataset.type === 'taskItem'
  if (!items.some(isTask)) return
  let run!: HTMLElement
  let number = (list as HTMLOListElement).start
  items.forEach((item, index) => {
    number = item.value || number
    if (index === 0 || isTask(item) !== isTask(items[index - 1])) {
      run = list.cloneNode() as HTMLElement
      if (run.matches('ol')) run.setAttribute('start', `${number}`)
      if (isTask(item)) run.dataset.type = 'taskList'
      else delete run.dataset.type
      list.before(run)
    }
    run.append(item)
    number++
  })
  list.remove()
}
