import { effectScope, shallowReactive, watch } from 'vue'
import { recordOf } from '#contracts/json'
import { recallList, remember } from '#renderer/page'
import { getWorkspaceScope } from '#renderer/scope'

type Kept = { fields: object; of?: unknown; text: string }

/** In characters, of all that is stored: the page's memory is small. What has no room stays while the page does. */
const MOST_STORED = 500_000
const STORE = 'quorvex.kept'

/** The newest last. */
let kept: Map<string, Kept> | undefined

const entries = () =>
  (kept ??= new Map(
    recallList(STORE)
      .filter(stored => Array.isArray(stored))
      .map(([name, fields, of]: unknown[]) => {
        const text = JSON.stringify([name, fields, of])
        return [String(name), { fields: recordOf(fields), of, text }]
      }),
  ))

function store() {
  let room = MOST_STORED
  const texts = [...entries().values()].toReversed().flatMap(({ text }) => {
    if (text.length > room) return []
    room -= text.length
    return text
  })
  remember(STORE, `[${texts.toReversed().join()}]`)
}

/**
 * What is written, drawn or cut in something that closes at a small movement, such as a dialog or a panel: the next one
 * of that name begins with it, after a restart as well. It is forgotten once it has been used or the user wants it gone.
 * Its fields are replaced, never changed.
 */
export function useKept<Fields extends object>(
  name: string,
  usual: Fields,
  /** What it is about, such as a file's address: for another one, it means nothing. */
  of?: string,
) {
  const key = `${getWorkspaceScope().owner} ${name}`
  const before = entries().get(key)
  const written = shallowReactive<Fields>({
    ...usual,
    ...((before?.of ?? undefined) === of && before?.fields),
  })

  function keep() {
    const textOf = (fields: object) => JSON.stringify([key, fields, of])
    const text = textOf(written)
    entries().delete(key)
    if (text !== textOf(usual)) entries().set(key, { fields: { ...written }, of, text })
    store()
  }
  // what begins in a component may go on for a moment after it
  effectScope(true).run(() => watch(written, keep, { flush: 'sync' }))

  return { written, forget: () => void Object.assign(written, usual) }
}
