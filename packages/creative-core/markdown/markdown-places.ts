import MarkdownIt, { type Token } from 'markdown-it'
import { htmlTargets } from './html-targets.ts'

/** An address, decoded, and where its source text stands. */
export type MarkdownPlace = { url: string; start: number; end: number; html: boolean; follows: boolean }

/** What is nested deeper than this counts as text, so that no stranger's text takes more time than its length needs. */
const markdown = new MarkdownIt('commonmark', { maxNesting: 100 })
markdown.normalizeLink = url => url // they are compared with paths, never opened
markdown.validateLink = () => true

/** The parser forgets where in a line its tokens stand: each gets where it began, and where its label ends. */
markdown.inline.State = class extends markdown.inline.State {
  override push(...token: Parameters<InstanceType<typeof markdown.inline.State>['push']>) {
    return Object.assign(super.push(...token), { map: [this.pos, this.posMax] })
  }
}

/**
 * The addresses that follow a moved file, in the order of the text: those of links, images and labels, and in HTML
 * those of `a` and `img`.
 */
export const markdownPlaces = (text: string) => allMarkdownPlaces(text).filter(({ follows }) => follows)

/** Also the addresses of films, sounds and posters in HTML. */
export function allMarkdownPlaces(text: string): MarkdownPlace[] {
  if (!/\](\(|:)|<[a-z]/i.test(text)) return []
  const lines = linesOf(text)
  const source = lines.map(({ words }) => words).join('\n')
  const env = {} // labels that the blocks define, for the links in their lines
  const blocks: Token[] = []
  markdown.block.parse(source, markdown, env, blocks)

  const places = blocks.flatMap(({ type, map, content }) => {
    if (!map) return []
    const { start } = lines[map[0]]!
    if (type === 'reference_definition') return labelPlaces(text, start)
    if (type !== 'inline' && type !== 'html_block') return []
    const aligned = content
      .split('\n')
      .map((words, index) => alignedLine(words, lines[map[0] + index]))
      .join('')
    if (type === 'html_block') return htmlPlaces(aligned, start)
    const tokens: Token[] = []
    markdown.inline.parse(aligned, markdown, env, tokens)
    return tokens.flatMap(token => inlinePlaces(token, aligned, start))
  })
  return places.sort((one, other) => one.start - other.start) // a link comes before the picture that it is around
}

type Line = { start: number; words: string; ending: number }

function linesOf(text: string): Line[] {
  const lines: Line[] = []
  for (const { 0: line, 1: ending = '', index } of text
    .replaceAll('\0', '\ufffd')
    .matchAll(/.*?(\r\n?|\n|$)/gs))
    lines.push({ start: index, words: line.slice(0, line.length - ending.length), ending: ending.length })
  return lines
}

/** In quotes and lists each line has a prefix; blanks in its place keep the offsets. */
function alignedLine(content: string, line?: Line) {
  if (!line) return ''
  const words = content.trimStart()
  const prefix = ' '.repeat(line.words.lastIndexOf(words))
  return (prefix + words).padEnd(line.words.length + line.ending - 1) + '\n'.repeat(Math.min(1, line.ending))
}

function inlinePlaces(
  { type, map, meta, markup, content, children }: Token,
  text: string,
  offset: number,
): MarkdownPlace[] {
  const [start, end] = map ?? [0, 0]
  if (type === 'html_inline') return htmlPlaces(content, offset + start)
  if (type === 'link_open' && !meta?.label && markup !== 'autolink')
    return destination(text, end + ']('.length, offset)
  if (type !== 'image') return []
  const label = start + '!['.length
  return [
    ...(children ?? []).flatMap(child => inlinePlaces(child, content, offset + label)),
    ...(meta?.label ? [] : destination(text, label + content.length + ']('.length, offset)),
  ]
}

function destination(text: string, from: number, offset = 0): MarkdownPlace[] {
  const blanks = /\s*/y
  blanks.lastIndex = from
  blanks.test(text)
  const start = blanks.lastIndex
  const { ok, pos, str } = markdown.helpers.parseLinkDestination(text, start, text.length)
  if (!ok || /[\r\n]/.test(text.slice(start, pos))) return []
  const bracket = Number(text[start] === '<')
  return [
    { url: str, start: offset + start + bracket, end: offset + pos - bracket, html: false, follows: true },
  ]
}

function labelPlaces(text: string, lineStart: number) {
  const label = /[^[]*\[(?:\\.|[^\]\\])*\]:(?:[^\S\r\n]*(?:\r\n?|\n)[\s>]*)?/sy
  label.lastIndex = lineStart
  return label.test(text) ? destination(text, label.lastIndex) : []
}

function htmlPlaces(text: string, start: number): MarkdownPlace[] {
  return htmlTargets(text).map(({ tag, attribute, url, ...target }) => ({
    ...{ url, start: start + target.start, end: start + target.end, html: true },
    follows: tag === 'a' || (tag === 'img' && attribute === 'src'),
  }))
}
