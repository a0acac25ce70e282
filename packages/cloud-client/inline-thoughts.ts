import { parseJson, recordOf, recordsOf } from '#contracts/json'

/**
 * A stream of chat completions in which thoughts have a field of their own. Servers that don't know how a model thinks
 * leave its `<think>…</think>` in the answer; `found` tells whether this one does.
 */
export function separateThoughts(response: Response, found: { areInAnswer: boolean }) {
  if (!response.ok || !response.body) return response
  const reader = createThoughtReader()
  const read: typeof reader = (piece, isLast) => {
    const said = reader(piece, isLast)
    found.areInAnswer ||= said.thought !== ''
    return said
  }
  let rest = ''
  const separated = new TransformStream<string, string>({
    transform(text, stream) {
      const lines = (rest + text).split('\n')
      rest = lines.pop()!
      for (const line of lines) stream.enqueue(`${separateLine(line, read)}\n`)
    },
    flush: stream => stream.enqueue(separateLine(rest, read)),
  })
  const body = response.body
    .pipeThrough(new TextDecoderStream())
    .pipeThrough(separated)
    .pipeThrough(new TextEncoderStream())
  return new Response(body, response)
}

function separateLine(line: string, read: ReturnType<typeof createThoughtReader>) {
  const chunk = line.startsWith('data:') ? recordOf(parseJson(line.slice('data:'.length))) : {}
  const [choice] = recordsOf(chunk.choices)
  const { content, ...others } = recordOf(choice?.delta)
  const isLast = Boolean(choice?.finish_reason)
  if (typeof content !== 'string' && !isLast) return line
  const { text, thought } = read(typeof content === 'string' ? content : '', isLast)
  if (text === content) return line
  const delta = { ...others, ...(text && { content: text }), ...(thought && { reasoning_content: thought }) }
  return `data: ${JSON.stringify({ ...chunk, choices: [{ ...choice, delta }] })}`
}

const OPEN = '<think>'
const CLOSE = '</think>'

type Said = { text: string; thought: string }

/** Tells thoughts from text that comes in pieces. A thought begins a line; code holds none. */
export function createThoughtReader() {
  let rest = ''
  let isThought = false
  let beginsLine = true
  let fence = ''
  /** The blank lines around a thought belong to nobody. */
  let isBetween = false

  function turn(to: boolean, after: string) {
    isThought = to
    isBetween = beginsLine = true
    rest = after
  }

  /** False once the next piece has to decide what the rest is. */
  function step(said: Said) {
    if (isBetween) rest = rest.trimStart()
    if (rest) isBetween = false
    return rest !== '' && (isThought ? think(said) : speak(said))
  }

  function think(said: Said) {
    const end = rest.indexOf(CLOSE)
    const certain = end < 0 ? rest.length - lengthOfBeginning(CLOSE, rest) : end
    said.thought += rest.slice(0, certain)
    if (end < 0) rest = rest.slice(certain)
    else turn(false, rest.slice(end + CLOSE.length))
    return end >= 0
  }

  function speak(said: Said) {
    const line = rest.replace(/^ {1,3}/, '')
    if (beginsLine && !fence && line.startsWith(OPEN)) {
      turn(true, line.slice(OPEN.length))
      return true
    }
    if (beginsLine && (OPEN.startsWith(line) || /^(`+|~+)$/.test(line))) return false
    const [mark] = (beginsLine && /^(`{3,}|~{3,})/.exec(line)) || []
    if (mark) fence = !fence ? mark : mark.startsWith(fence) ? '' : fence
    const length = rest.indexOf('\n') + 1 || rest.length
    said.text += rest.slice(0, length)
    beginsLine = rest[length - 1] === '\n'
    rest = rest.slice(length)
    return true
  }

  return function read(piece: string, isLast = false): Said {
    const said = { text: '', thought: '' }
    rest += piece
    while (step(said));
    if (isLast) {
      said[isThought ? 'thought' : 'text'] += rest
      rest = ''
    }
    return said
  }
}

/** How much of a sign's beginning stands at the text's end. */
function lengthOfBeginning(sign: string, text: string) {
  let length = Math.min(sign.length - 1, text.length)
  while (!text.endsWith(sign.slice(0, length))) length--
  return length
}
