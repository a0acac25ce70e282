import { tabRowsAt } from '#creative-core/markdown/tab-rows'

const ITEM = /^([-*+]|\d+[.)])\s/
/** Deeper below an item, it would be code. */
const DEEPEST = 6

/**
 * Plain text from elsewhere as markdown. What a screenplay indents is speech, not code, and the bullets of word
 * processors are lists. Below an item of a list, what is indented belongs to it.
 */
export function fitPlainText(text: string) {
  const lines = text.replace(/\r\n?/g, '\n')
  if (tabRowsAt(lines)) return lines // a blank may be an empty cell
  let inFence = false
  /** Where the items of the present list begin. */
  let edge: number | undefined
  /** Of the present paragraph. */
  let linesAbove = 0
  return lines
    .split('\n')
    .map(line => {
      const words = line.trimStart().replace(/^[·•▪◦‣]\s+/, '- ')
      if (/^(```|~~~)/.test(words)) inFence = !inFence
      const above = linesAbove
      linesAbove = words ? above + 1 : 0
      if (inFence || !words) return line
      // right below a line it makes a heading of it, but below several it parts them from what follows
      if (above > 1 && /^(-{3,}|={3,})\s*$/.test(words)) return `\n${words}`
      const indent = /^\s*/.exec(line)![0].replaceAll('\t', '    ').length
      const depth = Math.max(0, indent - (edge ?? indent))
      if (ITEM.test(words)) edge ??= indent
      else if (!depth || depth >= DEEPEST) edge = undefined
      return edge === undefined ? words : ' '.repeat(depth) + words
    })
    .join('\n')
}
