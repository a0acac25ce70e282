import { Readability } from '@mozilla/readability'
import { parseHTML } from 'linkedom'
import { parse, serialize } from 'parse5'
import TurndownService from 'turndown'
import { failure } from '#contracts/errors'
import { webAddress } from '#contracts/web-address'

export type WebPage = { title: string; text: string; format: 'markdown' }

const MAX_ELEMENTS = 20_000
const UNREAD =
  'script,style,noscript,template,nav,aside,iframe,object,embed,img,svg,canvas,video,audio,[hidden],[aria-hidden="true"]'

const markdown = new TurndownService({ headingStyle: 'atx', codeBlockStyle: 'fenced' })
  .addRule('cell', { filter: ['th', 'td'], replacement: text => ` ${text.trim()} |` })
  .addRule('row', { filter: 'tr', replacement: cells => `\n|${cells}\n` })

/** What a reader came to a page for, as markdown. Slow for a large page: the main thread leaves it to a worker. */
export function extractWebPage(html: string, url: string): WebPage {
  const document = parseDocument(html)
  if (document.querySelectorAll('*').length > MAX_ELEMENTS)
    throw failure('网页结构过于复杂，请用浏览器读取', 413)

  const base = webAddress(document.querySelector('base[href]')?.getAttribute('href') ?? url, url)?.href ?? url
  for (const element of document.querySelectorAll(UNREAD)) element.remove()
  for (const link of document.querySelectorAll('a[href]')) {
    const target = webAddress(link.getAttribute('href')!, base)
    if (target) link.setAttribute('href', target.href)
    else link.removeAttribute('href')
  }

  const article = readArticle(document, base, url)
  const text = article?.content?.trim() || toMarkdown(mainPart(document)).trim()
  if (!text) throw failure('网页未提供可读取的正文，可能需要浏览器加载或登录')
  return { title: (article?.title || document.title || '').slice(0, 400), text, format: 'markdown' }
}

/**
 * Our DOM takes a page by the letter: it adds no `<body>` that was left out, and `HREF` is no `href` to it. So HTML is
 * first written out as a browser reads it. XHTML needs none of that, and its `<script/>` would swallow the page.
 */
function parseDocument(html: string): Document {
  const { document } = parseHTML(html)
  const root = document.documentElement
  if (root?.localName === 'html' && root.hasAttribute('xmlns') && root.querySelector('body')) return document
  return parseHTML(serialize(parse(html))).document
}

/** The extractor takes apart what it reads, so it gets a copy. */
function readArticle(document: Document, base: string, url: string) {
  const copy = document.cloneNode(true) as Document
  if (copy.nodeType !== document.DOCUMENT_NODE || !copy.documentElement) throw failure('网页正文解析失败')
  Object.defineProperties(copy, { baseURI: { value: base }, documentURI: { value: url } })
  return new Readability(copy, { maxElemsToParse: MAX_ELEMENTS, serializer: toMarkdown }).parse()
}

const mainPart = (document: Document) =>
  document.querySelector('main') ?? document.querySelector('article') ?? document.body

const toMarkdown = (element: Node) => markdown.turndown((element as Element).innerHTML)
