import { isRecord } from '#contracts/json'
import { nextTurn } from '#renderer/page'

/** Characters that are written at a stretch: a few milliseconds of work. */
const PORTION = 200_000

/** Plain data as JSON, written in portions so that a canvas of megabytes doesn't hold up the page. Leave it unchanged meanwhile. */
export async function jsonBlob(value: object) {
  const portions: Blob[] = []
  let text = ''
  for (const piece of jsonPieces(value)) {
    text += piece
    if (text.length < PORTION) continue
    portions.push(new Blob([text]))
    text = ''
    await nextTurn()
  }
  return new Blob([...portions, text], { type: 'application/json' })
}

/** What makes data large are lists: each of their items is one piece. */
function* jsonPieces(value: unknown): Generator<string> {
  if (Array.isArray(value)) {
    yield '['
    for (const [index, item] of value.entries()) yield `${index ? ',' : ''}${JSON.stringify(item ?? null)}`
    yield ']'
  } else if (isRecord(value)) {
    const fields = Object.entries(value).filter(([, field]) => field !== undefined)
    yield '{'
    for (const [index, [key, field]] of fields.entries()) {
      yield `${index ? ',' : ''}${JSON.stringify(key)}:`
      yield* jsonPieces(field)
    }
    yield '}'
  } else yield JSON.stringify(value)
}
