import { tagsOf, VOID } from './editor-markup.ts'
import type { MarkdownBlock } from './markdown-parser.ts'

/** Blocks of a document, as one piece of HTML. `isOpen` where tags would reach into the next. */
type Piece = { html: string; isOpen?: boolean; isJoined?: boolean }

/**
 * The HTML of blocks, in which no open tag reaches beyond its own block: `close` gives HTML its missing ends. Only where
 * HTML has blank lines in it, as <details> often does, one block opens what a later one closes.
 */
export function closedBlocks(blocks: readonly MarkdownBlock[], close: (html: string) => string) {
  const pieces: Piece[] = []
  const opened: { name: string; place: number }[] = []
  const waiting = new Map<string, number>()
  const count = (name: string, by: number) => waiting.set(name, (waiting.get(name) ?? 0) + by)
  const closePiece = ({ html, isOpen }: Piece) => (isOpen ? close(html) : html)

  function joinFrom(name: string) {
    const gone = opened.splice(opened.findLastIndex(tag => tag.name === name))
    for (const tag of gone) count(tag.name, -1)
    const [first, ...inner] = pieces.splice(gone[0]!.place)
    const last = inner.pop()
    const html = inner.reduce(
      (text, piece) => text + (piece.isJoined ? piece.html : closePiece(piece)),
      first!.html,
    )
    pieces.push({ html: html + (last?.html ?? ''), isOpen: true, isJoined: true })
  }

  for (const { type, source, html } of blocks) {
    const { opens, closes } = unpairedTags(source)
    pieces.push({ html, isOpen: opens.length + closes.length > 0 })
    if (type !== 'html') continue
    for (const name of closes) if (waiting.get(name)) joinFrom(name)
    for (const name of opens) {
      opened.push({ name, place: pieces.length - 1 })
      count(name, 1)
    }
  }
  return pieces.map(closePiece).join('')
}

function unpairedTags(source: string) {
  const open = new Map<string, number>()
  const closes: string[] = []
  if (source.includes('<'))
    for (const { name, closes: isEnd } of tagsOf(source)) {
      const count = open.get(name) ?? 0
      if (!isEnd) open.set(name, count + Number(!VOID.has(name)))
      else if (count) open.set(name, count - 1)
      else closes.push(name)
    }
  return { opens: [...open].flatMap(([name, count]) => Array<string>(count).fill(name)), closes }
}
