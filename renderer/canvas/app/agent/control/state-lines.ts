type Tell = () => Promise<unknown>

/** The page's lines to the main process. A file is free for tools once none of them still names it. */
const lines = new Set<Tell>()

export function enterStateLine(tell: Tell, ended: AbortSignal) {
  lines.add(tell)
  ended.addEventListener('abort', () => lines.delete(tell))
}

/** Before a call is answered on one line: whoever called may go on at once with what the call has set free. */
export const tellOtherLines = (own: Tell) =>
  Promise.allSettled([...lines].filter(tell => tell !== own).map(tell => tell()))
