import { rewriteDocument, unspelled } from './markdown/document-parser.ts'
import { MARK_TAG } from './markdown/html-as-markdown.ts'

/**
 * A document for those who only read it: models, prompts, small previews. They need its structure, but not what markdown
 * has to spell otherwise: escaped signs, entities and HTML are text again. Code stays as it was written.
 */
export const documentText = (markdown: string) =>
  /[\\&<]/.test(markdown)
    ? rewriteDocument(markdown, {
        inline: lines => plainLines(lines),
        table: rows => plainLines(rows, /^(\\\||<br)/i), // else a cell or a row would end there
      })
    : markdown

/** Code; a tag; a sign that is spelled otherwise. */
const SPELLED = new RegExp(
  `(?<!\`)(\`+)(?!\`)[^]*?(?<!\`)\\1(?!\`)|${MARK_TAG.source}|\\\\[!-/:-@[-\`{-~\\n]|&#?\\w{1,31};`,
  'gi',
)

const plainLines = (lines: string, kept?: RegExp) =>
  lines.replace(SPELLED, piece => {
    if (piece[0] === '`' || kept?.test(piece)) return piece
    if (piece[0] === '<') return /^<br/i.test(piece) ? '\n' : ''
    return piece === '\\\n' ? '\n' : unspelled(piece)
  })
