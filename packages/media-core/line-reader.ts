import { StringDecoder } from 'node:string_decoder'

export type LineReader = {
  read(chunk: Buffer): void
  /** The text after the last line end. */
  rest(): string
}

/** Cuts a tool's output into trimmed lines. An endless line fails with `endless`. */
export function lineReader(
  onLine: (line: string) => void,
  { limit = Infinity, endless = '' } = {},
): LineReader {
  const decoder = new StringDecoder('utf8')
  let rest = ''
  return {
    read(chunk) {
      const lines = (rest + decoder.write(chunk)).split('\n')
      rest = lines.pop()!
      for (const line of lines) onLine(line.trim())
      if (rest.length > limit) throw new Error(endless)
    },
    rest: () => rest,
  }
}
