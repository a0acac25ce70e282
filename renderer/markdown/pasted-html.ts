import { fitPlainText } from './pasted-text.ts'

/**
 * Other programs' HTML, yet to be sanitised, in terms that markdown has. Word processors tell bold and italic by styles,
 * which don't stay, and wrap a whole text in a bold that is none.
 */
export function fitPastedHtml(html: string, readMarkdown: (markdown: string) => string) {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  function mark(element: HTMLElement, tag: string) {
    const marked = body.ownerDocument.createElement(tag)
    marked.append(...element.childNodes)
    element.append(marked)
  }
  dropComments(body)
  for (const lineEnd of body.querySelectorAll('.Apple-interchange-newline')) lineEnd.remove()
  if (!isOfEditor(body)) body.querySelectorAll('img').forEach(fitEmoji)
  for (const element of body.querySelectorAll<HTMLElement>('[style*=line-through]'))
    if (element.style.textDecorationLine.includes('line-through')) mark(element, 's')
  for (const element of body.querySelectorAll<HTMLElement>(':is(b, strong, span)[style]')) {
    const { fontWeight, fontStyle } = element.style
    if (element.localName !== 'span') {
      if (/^(normal|[1-5]00)$/.test(fontWeight)) element.replaceWith(...element.childNodes)
      continue
    }
    if (/^(bold|[6-9]00)$/.test(fontWeight)) mark(element, 'strong')
    if (fontStyle === 'italic') mark(element, 'em')
  }
  body.querySelectorAll('svg, math').forEach(keepWords)
  body.querySelectorAll<HTMLElement>(`${BLOCKS}, [style*=display]`).forEach(fitBlock)
  // at the end of these, the editor would take it for the one that browsers put into empty lines
  for (const lineBreak of [...body.querySelectorAll(`${INLINE} > br`)].reverse())
    if (!lineBreak.nextSibling) lineBreak.parentElement!.after(lineBreak)
  body.querySelectorAll('table').forEach(fitTable)
  body.querySelectorAll('li').forEach(fitBox)
  fitLists(body)
  if (!isOfEditor(body)) {
    body.querySelectorAll('li').forEach(fitWrittenBox)
    body.querySelectorAll<HTMLElement>('ol, ul').forEach(joinAbove)
  }
  for (const pre of body.querySelectorAll('pre')) {
    const text = linesIn(pre)
    // browsers show text files that way, and pages their screenplays: nothing says that it is code
    if (!pre.querySelector('code, [class]')) pre.outerHTML = readMarkdown(fitPlainText(text))
    else fitCode(pre, text)
  }
  return body.innerHTML
}

/** What readers of a word processor's text have written beside it, and the marks that lead there. */
function dropComments(body: HTMLElement) {
  for (const comments of body.querySelectorAll('[style*="mso-element:comment-list"]')) comments.remove()
  for (const mark of body.querySelectorAll('.MsoCommentReference')) {
    const behind = mark.nextSibling?.textContent ?? ''
    mark.replaceWith(/^[\p{Lu}\p{Ll}\d]/u.test(behind) ? ' ' : '')
  }
}

const EMOJI =
  /^(?:(?=.*[\p{Extended_Pictographic}\p{RI}\u20e3])[\p{Extended_Pictographic}\p{Emoji_Component}]+|:[\w+-]+:)$/u

/** Mail and chats draw them as pictures from the web. */
function fitEmoji(picture: HTMLImageElement) {
  if (EMOJI.test(picture.alt)) picture.replaceWith(picture.alt)
}

/** Of code or plain text: some pages break its lines by elements. */
function linesIn(pre: Element) {
  for (const line of pre.querySelectorAll('br, div, p, li, tr')) {
    const { previousSibling: above, nextSibling: below } = line
    const isBreak = line.localName === 'br'
    if (isBreak || (above && !above.textContent!.endsWith('\n'))) line.before('\n')
    if (!isBreak && below && !(below instanceof Element) && !below.textContent!.startsWith('\n'))
      line.after('\n')
  }
  return pre.textContent
}

/** Chats show the name of the language above it, and buttons. */
function fitCode(pre: Element, text: string) {
  const [code, ...others] = pre.querySelectorAll('code')
  if (!code || others.length) return void (pre.textContent = text)
  const before = pre.ownerDocument.createRange()
  before.setStart(pre, 0)
  before.setEndBefore(code)
  const start = before.toString().length
  const [above, below] = [text.slice(0, start), text.slice(start + code.textContent.length)]
  const besideIt = `${above.split('\n').at(-1)}${below.split('\n')[0]}`
  if (besideIt.trim() && !code.className) return void (pre.textContent = text) // as in "$ <code>ls</code>"

  const [, language] = /\blanguage-(\S+)/.exec(code.className) ?? []
  const linesOf = (around: string) =>
    around
      .split('\n')
      .filter(line => line.trim() && line.trim() !== language)
      .map(textContent => Object.assign(pre.ownerDocument.createElement('div'), { textContent }))
  pre.before(...linesOf(above))
  pre.after(...linesOf(below))
  code.textContent = code.textContent.replace(/\n$/, '')
  pre.replaceChildren(code)
}

const INLINE = ':is(bdi, bdo, big, dfn, font, ins, mark, rp, rt, ruby, small, strike, tt)'

/** The sanitiser drops drawings and formulas with all that is written in them. */
function keepWords(drawing: Element) {
  const labels = [...drawing.querySelectorAll('text, foreignObject')]
  // pages with formulas show them in another way as well
  const isShownBeside = drawing.parentElement!.nextElementSibling?.ariaHidden === 'true'
  if (drawing.localName === 'math' && !isShownBeside) {
    for (const note of drawing.querySelectorAll('annotation, annotation-xml')) note.remove()
    labels.push(drawing)
  }
  const block = drawing.localName === 'math' ? 'span' : 'div'
  drawing.replaceWith(
    ...labels.map(({ ownerDocument, textContent }) =>
      Object.assign(ownerDocument.createElement(block), { textContent }),
    ),
  )
}

/** What begins a line of its own, though the editor knows nothing of it. */
const BLOCKS =
  'caption, center, details, dialog, dir, dt, form, legend, main, menu, nav, optgroup, option, search, summary'
const KNOWN_BLOCKS = 'li, ul, ol, table, table *:is(caption, colgroup, col, thead, tbody, tfoot, tr, td, th)'

function fitBlock(element: HTMLElement) {
  if (!element.matches(BLOCKS) && !/^(block|flex|grid|list-item|table)$/.test(element.style.display)) return
  if (element.matches(KNOWN_BLOCKS)) return
  const block = element.ownerDocument.createElement('div')
  element.replaceWith(block)
  block.append(element)
}

/** Some draw the box of a task, and some put others' boxes deep into what they belong to. */
function fitBox(item: HTMLElement) {
  if (item.role === 'checkbox') {
    const box = Object.assign(item.ownerDocument.createElement('input'), { type: 'checkbox' })
    box.toggleAttribute('checked', item.ariaChecked === 'true')
    item.querySelector('img[aria-roledescription=checkbox]')?.remove()
    return item.prepend(box)
  }
  const box = item.querySelector('[type=checkbox]')
  if (box?.closest('li, td, th') !== item) return
  const before = item.ownerDocument.createRange()
  before.setStart(item, 0)
  before.setEndBefore(box)
  if (!before.toString().trim()) item.prepend(box)
}

/** Notes and recipes have boxes that are written, also beside a real one. */
function fitWrittenBox(item: HTMLElement) {
  const [sign] = /^\s*(?:\[[ x]?\]|[☐☑☒▢])\s/i.exec(item.textContent) ?? []
  if (!sign) return
  dropStart(item, sign)
  if (item.querySelector('[type=checkbox]')?.closest('li') === item) return
  const box = Object.assign(item.ownerDocument.createElement('input'), { type: 'checkbox' })
  box.toggleAttribute('checked', /[x☑☒]/i.test(sign))
  item.prepend(box)
}

/** Such as ours, which has lists and keeps them apart. */
const isOfEditor = (body: HTMLElement) => body.querySelector('[data-pm-slice]') !== null

/** The element before, which may have wrappers of its own, as may the list. */
function elementAbove(list: Element) {
  let outer = list
  while (!outer.previousElementSibling && outer.parentElement?.localName === 'div')
    outer = outer.parentElement
  let above = outer.previousElementSibling
  while (above?.localName === 'div') above = above.lastElementChild ?? above.previousElementSibling
  return above
}

const levelOf = (list: Element) => Number(list.querySelector('li')?.dataset.ariaLevel ?? 1)

/** Some give each item a list of its own, which goes on with the numbers of the one above, or tells its level. */
function joinAbove(list: HTMLElement) {
  let above = elementAbove(list)
  while (above?.matches(':is(ol, ul):has(> li)') && levelOf(above) < levelOf(list)) {
    const item: Element = above.lastElementChild!
    const inner: Element | null = item.lastElementChild
    if (!inner?.matches('ol, ul')) return item.append(list)
    above = inner
  }
  if (above?.localName !== list.localName) return
  const between = list.ownerDocument.createRange()
  between.setStartAfter(above)
  between.setEndBefore(list)
  const startOf = (numbered: Element) => (numbered as HTMLOListElement).start
  const goesOn = list.matches('ol')
    ? startOf(list) === startOf(above) + above.childElementCount
    : list.childElementCount === 1
  if (!goesOn || between.toString().trim()) return
  above.append(...list.childNodes)
  list.remove()
}

const BULLET = /^\s*[·•▪◦‣§]\s+/
const startsItem = (line: ChildNode | null) => BULLET.test(line?.textContent ?? '')

/** Some write the items of lists as paragraphs, which begin with a sign and tell their level by a style. */
function fitLists(body: HTMLElement) {
  /** From the outermost to that of the last item. */
  let lists: HTMLElement[] = []
  /** The last number in each list. */
  const counted = new Map<HTMLElement, number>()
  // whoever wrote in an editor with lists, or several bullets into one paragraph, meant signs
  const hasLists = isOfEditor(body)
  const bulletOf = (paragraph: HTMLElement) => {
    const isItem = ![...paragraph.querySelectorAll('br')].some(({ nextSibling }) => startsItem(nextSibling))
    return (!hasLists && isItem && BULLET.exec(paragraph.textContent)?.[0]) || ''
  }
  for (const paragraph of body.querySelectorAll<HTMLElement>('p')) {
    const [, level = '1'] = /mso-list:[^;]*\blevel(\d)/.exec(paragraph.getAttribute('style') ?? '') ?? []
    const told = paragraph.querySelector('[style*="mso-list:Ignore" i]')?.textContent ?? bulletOf(paragraph)
    const sign = paragraph.textContent.startsWith(told) ? told : ''
    const [, number] = /^\s*\(?(\w{1,4})[.)、]\s*$/.exec(sign) ?? []
    // markdown has no numbers such as 1.2, which stay in the text
    if (!number && !/^\s*[^\s\p{N}]\s*$/u.test(sign)) continue
    if (paragraph.previousElementSibling !== lists[0]) lists = []
    const tag = number ? 'ol' : 'ul'
    const depth = Math.min(Number(level), lists.length + 1)
    lists.length = Math.min(lists.length, lists[depth - 1]?.localName === tag ? depth : depth - 1)
    if (lists.length < depth) {
      const list = body.ownerDocument.createElement(tag)
      if (Number(number) > 1) list.setAttribute('start', number!)
      const outer = lists.at(-1)?.lastElementChild
      if (outer) outer.append(list)
      else paragraph.before(list)
      lists.push(list)
    }
    dropStart(paragraph, sign)
    const item = body.ownerDocument.createElement('li')
    item.append(...paragraph.childNodes)
    const list = lists.at(-1)!
    const isNext = !counted.has(list) || Number(number) === counted.get(list)! + 1
    if (!isNext && Number(number)) item.value = Number(number)
    counted.set(list, Number(number))
    list.append(item)
    paragraph.remove()
  }
}

function dropStart(element: HTMLElement, start: string) {
  const texts = element.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  let left = element.textContent.indexOf(start) + start.length
  while (left && texts.nextNode()) {
    const text = texts.currentNode as Text
    const own = Math.min(left, text.length)
    text.deleteData(0, own)
    left -= own
  }
}

const BLOCKS_IN_CELLS = 'td :is(ul, ol, table, pre, h1, h2, h3, h4, h5, h6, div ~ div)'

/**
 * Markdown's tables have headings, no widths, and one paragraph to a cell. Spreadsheets copy none of that: there, the
 * first row names the columns. A single cell is its words.
 */
function fitTable(table: HTMLTableElement) {
  const cells = [...table.rows].flatMap(row => [...row.cells])
  for (const column of table.querySelectorAll('colgroup, col')) column.remove()
  for (const cell of cells) {
    const [first, ...others] = cell.children
    if (!others.length || [...cell.children].some(({ localName }) => localName !== 'p')) continue
    for (const paragraph of others)
      first!.append(cell.ownerDocument.createElement('br'), ...paragraph.childNodes)
    for (const paragraph of others) paragraph.remove()
  }
  if (cells.length === 1 && !table.caption) {
    const words = table.ownerDocument.createElement('div')
    words.append(...cells[0]!.childNodes)
    return table.replaceWith(words)
  }
  // mail puts whole pages into a row
  const isLayout = table.rows.length < 2 && table.querySelector(BLOCKS_IN_CELLS)
  if (!cells.length || isLayout || cells.some(({ localName }) => localName === 'th')) return
  for (const cell of cells) {
    cell.removeAttribute('align')
    cell.style.textAlign = ''
  }
  for (const cell of [...table.rows[0]!.cells]) {
    const heading = cell.ownerDocument.createElement('th')
    Object.assign(heading, { colSpan: cell.colSpan, rowSpan: cell.rowSpan })
    heading.append(...cell.childNodes)
    cell.replaceWith(heading)
  }
}
