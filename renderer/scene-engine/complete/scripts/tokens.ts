/**
 * Cuts script text into tokens with one regular expression whose named groups tell the kind of
 * each match. Blanks and comments yield no token but still move the line count, and an unknown
 * character throws. The list ends with an `eof` token, on which the parser relies to stop.
 */
export type TokenType = 'number' | 'string' | 'ident' | 'keyword' | 'op' | 'punct' | 'eof'
export type Token = {
  type: TokenType
  value: number | string | null
  /** Both counted from 1. */
  line: number
  column: number
  /**
   * Offsets into the text, `end` exclusive; for a string they include its quotes.
   */
  start: number
  end: number
}

const KEYWORDS = new Set(
  'var if else while repeat for break continue await wait run true false ref'.split(' '),
)

/**
 * The order matters: comments come before operators, or `//` would be two divisions, and `===`
 * before `==` before `=`. `other` takes whatever is left.
 */
const TOKEN = new RegExp(
  [
    String.raw`(?<blank>[ \t\r\n]+|(?:\/\/|#)[^\n]*)`,
    String.raw`(?<quote>["'])(?<text>(?:\\[^]|(?!\k<quote>)[^\\])*)(?:\k<quote>|\\?$)`,
    String.raw`(?<number>(?:\d|\.(?=\d))[\d.]*)`,
    String.raw`(?<name>[\p{L}_$][\p{L}\d_$]*)`,
    String.raw`(?<op>===|!==|\*\*|==|!=|<=|>=|&&|\|\||[=!<>+\-*/%^])`,
    String.raw`(?<punct>[(){},;.])`,
    '(?<other>[^])',
  ].join('|'),
  'gu',
)

/** A string that is never closed runs to the end of the text. */
export function tokenizeEventScript(text: string): Token[] {
  const tokens: Token[] = []
  let line = 1
  let lineStart = 0
  const add = (type: TokenType, value: Token['value'], start: number, end: number) =>
    tokens.push({ type, value, line, column: start - lineStart + 1, start, end })

  for (const { 0: match, index, groups = {} } of text.matchAll(TOKEN)) {
    const end = index + match.length
    if (groups.quote) add('string', unescape(groups.text), index, end)
    else if (groups.number) add('number', Number(match), index, end)
    else if (groups.name) add(KEYWORDS.has(match) ? 'keyword' : 'ident', match, index, end)
    else if (groups.op) add('op', match, index, end)
    else if (groups.punct) add('punct', match, index, end)
    else if (groups.other)
      throw new Error(`Unexpected character "${match}" at ${line}:${index - lineStart + 1}`)
    // Counted after the token is added, so a string over several lines is placed where it begins.
    for (let next = match.indexOf('\n'); next >= 0; next = match.indexOf('\n', next + 1)) {
      line++
      lineStart = index + next + 1
    }
  }
  add('eof', null, text.length, text.length)
  return tokens
}

/** A backslash takes the next character as it is: "\\n" is the letter n. */
const unescape = (text = '') => text.replace(/\\([^])/g, '$1')
