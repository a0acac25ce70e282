/** A filter as ffmpeg will see it. A setting without a key is given by its position. */
export type GraphFilter = { name: string; settings: { key?: string; value: string }[] }

const LABELS = /(?:[ \t\r\n]|\[[^[\]']*\])*/y
const NAME = /(?:[^'=,;[]|'[^']*')*/y
const SETTINGS = /(?:=(?:[^'[\],;]|'[^']*')*)?/y
const END = /[,;]?/y

/**
 * Reads a filter graph the way ffmpeg does; undefined for a text that it might read otherwise. Quotes only protect
 * from the graph's own separators: they are gone before a filter's settings are split at ":".
 */
export function readFilterGraph(graph: string): GraphFilter[] | undefined {
  if (graph.includes('\\')) return undefined
  let position = 0
  function take(piece: RegExp) {
    piece.lastIndex = position
    const [text] = piece.exec(graph)!
    position += text.length
    return text.replaceAll("'", '').trim()
  }

  const filters: GraphFilter[] = []
  while (position < graph.length) {
    take(LABELS)
    const name = take(NAME)
    const settings = take(SETTINGS).slice(1).split(':').filter(Boolean).map(readSetting)
    take(LABELS)
    if (!take(END) && position < graph.length) return undefined
    if (name || settings.length) filters.push({ name: name.split('@')[0]!, settings })
  }
  return filters
}

function readSetting(text: string) {
  const [, key, value] = /^[ \t\r\n]*([\w./-]+)[ \t\r\n]*=(.*)$/s.exec(text) ?? []
  return { key, value: (value ?? text).trim() }
}
