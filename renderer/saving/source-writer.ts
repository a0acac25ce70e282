import { statusOf } from '#contracts/errors'

/** A text as it is stored. A source that counts no revisions is told apart by the text alone. */
export type Source = { text: string; revision?: string }

/** A source may hold any of them, if the answers were lost. */
const MOST_UNANSWERED = 10

/**
 * Writes over what is known of a source. One that has changed, but holds only what was known or sent from here, is no
 * conflict: an answer was lost, or somebody else stored the same.
 */
export function createSourceWriter<Known extends Source>(
  write: (text: string, known: Known) => Promise<Known>,
  read: () => Promise<Known>,
) {
  let unanswered: string[] = []

  async function send(text: string, known: Known) {
    try {
      const stored = await write(text, known)
      unanswered = []
      return stored
    } catch (error) {
      if (statusOf(error) !== 409) unanswered = [...unanswered, text].slice(-MOST_UNANSWERED)
      throw error
    }
  }

  return async (text: string, known: Known) => {
    try {
      return await send(text, known)
    } catch (error) {
      if (statusOf(error) !== 409) throw error
      // what can't be read for the moment may hold what was sent from here, so the next try decides
      const found = await read().catch(cause => {
        throw (statusOf(cause) ?? 500) < 500 ? error : cause
      })
      const hasChanged = found.text !== known.text || found.revision !== known.revision
      if (!hasChanged || ![known.text, text, ...unanswered].includes(found.text)) throw error
      return send(text, found)
    }
  }
}
