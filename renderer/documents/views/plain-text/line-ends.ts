import type { Span } from '#renderer/documents/literal-matches'

/** A stretch of what a field shows, and what stands there now. */
export type FieldChange = Span & { text: string }

/** As a field shows it. */
export const withLineFeeds = (text: string) => text.replace(/\r\n?/g, '\n')

/** Enters what was changed in a field into the text of its file: new lines end as its first one does, and all others stay. */
export function enterChanges(text: string, changes: readonly FieldChange[]) {
  const [lineEnd = '\n'] = /\r\n?|\n/.exec(text) ?? []
  const pieces: string[] = []
  function add(piece: string) {
    if (!piece) return
    if (piece.startsWith('\n') && pieces.at(-1)?.endsWith('\r')) pieces.push('\n') // two lines don't become one
    pieces.push(piece)
  }

  // where the file has two letters at the end of a line, the field has one
  let [pairs, nextPair] = [0, text.indexOf('\r\n')]
  function placeInText(place: number) {
    for (; nextPair >= 0 && nextPair - pairs < place; pairs++) nextPair = text.indexOf('\r\n', nextPair + 2)
    return place + pairs
  }
  let rest = 0
  for (const { start, end, text: written } of changes) {
    add(text.slice(rest, placeInText(start)))
    add(written.replaceAll('\n', lineEnd))
    rest = placeInText(end)
  }
  add(text.slice(rest))
  return pieces.join('')
}
