export type Commands = Record<string, string>

/**
 * A tester steers the service with lines that begin with "!", such as `!slow 8`. Anywhere else the same words are
 * ordinary language.
 */
export function commandLines(text: string) {
  return [...text.matchAll(/^!([a-z]+)(?:[ \t]+(.*))?$/gm)].map(([, word = '', rest = '']) => ({
    word,
    rest: rest.trim(),
  }))
}

export const commandsIn = (text: string): Commands =>
  Object.fromEntries(commandLines(text).map(({ word, rest }) => [word, rest]))
