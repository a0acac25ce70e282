import type { Html, Nodes } from 'mdast'
import { fromMarkdown, type CompileContext, type Extension, type Token } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { gfm } from 'micromark-extension-gfm'
import { htmlTargets } from './html-targets.ts'
import { unquotedHtml } from './unquoted-html.ts'

/** An address in a markdown text, decoded. */
export type MarkdownTarget = {
  /** "definition" is the address of a label, which counts only where a link or an image uses the label. */
  kind: 'media' | 'link' | 'definition'
  url: string
  /** Where its source text stands; absent for addresses that stay as written when a document moves. */
  place?: { start: number; end: number; html: boolean }
}

/** All addresses in a text, in its order; code and plain text have none. */
export function markdownTargets(text: string): MarkdownTarget[] {
  const nodes = flatten(
    fromMarkdown(text, { extensions: [gfm(), unquotedHtml], mdastExtensions: [gfmFromMarkdown(), places] }),
  )
  const labels = new Map<string, string>()
  for (const node of nodes)
    if (node.type === 'definition' && !labels.has(node.identifier)) labels.set(node.identifier, node.url)

  return nodes.flatMap((node): MarkdownTarget[] => {
    switch (node.type) {
      case 'image':
        return [{ kind: 'media', url: node.url, place: node.data?.place }]
      case 'link':
        return [{ kind: 'link', url: node.url, place: node.data?.place }]
      case 'definition':
        return [{ kind: 'definition', url: node.url, place: node.data?.place }]
      case 'imageReference':
        return [{ kind: 'media', url: labels.get(node.identifier) ?? '' }]
      case 'linkReference':
        return [{ kind: 'link', url: labels.get(node.identifier) ?? '' }]
      case 'html':
        return embeddedTargets(text, node)
      default:
        return []
    }
  })
}

declare module 'mdast' {
  interface ImageData {
    place?: MarkdownTarget['place']
  }
  interface LinkData {
    place?: MarkdownTarget['place']
  }
  interface DefinitionData {
    place?: MarkdownTarget['place']
  }
}

/** The parser's tree has no positions for addresses, so they are noted when the parser leaves them. */
const places: Extension = {
  exit: { resourceDestinationString: notePlace, definitionDestinationString: notePlace },
}

function notePlace(this: CompileContext, { start, end }: Token) {
  const url = this.resume()
  const place = { start: start.offset, end: end.offset, html: false }
  Object.assign(this.stack.at(-1)!, { url, data: { place } })
}

function flatten(node: Nodes): Nodes[] {
  return [node, ...('children' in node ? node.children.flatMap(flatten) : [])]
}

function embeddedTargets(text: string, node: Html): MarkdownTarget[] {
  const { start, end } = node.position!
  return htmlTargets(alignedHtml(text.slice(start.offset, end.offset), node.value)).map(target => {
    const moves = `${target.tag} ${target.attribute}` === 'img src' || target.tag === 'a'
    const place = { start: start.offset! + target.start, end: start.offset! + target.end, html: true }
    return { kind: target.tag === 'a' ? 'link' : 'media', url: target.url, place: moves ? place : undefined }
  })
}

/** In quotes and lists each line of HTML has a prefix; blanks in its place keep the offsets of the source. */
function alignedHtml(source: string, html: string) {
  const lines = html.split('\n')
  return source
    .split('\n')
    .map((line, index) => lines[index]!.trimStart().padStart(line.length))
    .join('\n')
}
