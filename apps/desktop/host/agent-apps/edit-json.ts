type Token = { text: string; start: number; end: number }
type Member = { key: string; name: Token; value: Token }

/** Texts, punctuation and words of JSON5. A comment is none of them. */
const TOKENS = /\/\/.*|\/\*[^]*?\*\/|"(?:\\[^]|[^\\"])*"|'(?:\\[^]|[^\\'])*'|[{}[\],:]|[^\s{}[\],:"'/]+/g

/**
 * The text with `value` as a member of the object that `path` leads to, and the rest of it as it stands, comments too. A
 * member called `instead` gives it its place. Read the result back: of texts that are no JSON5 nothing good comes.
 */
export function withJsonMember(text: string, path: string[], key: string, value: unknown, instead?: string) {
  const tokens = [...text.matchAll(TOKENS)]
    .map(({ 0: text, index }): Token => ({ text, start: index, end: index + text.length }))
    .filter(({ text }) => !/^\/[/*]/.test(text))
  const put = (start: number, end: number, wanted: string) => text.slice(0, start) + wanted + text.slice(end)

  let object = readObject(tokens, 0)
  for (const [depth, step] of [...path, key].entries()) {
    const isLast = depth === path.length
    const found = object.members.find(({ key }) => key === step || (isLast && key === instead))
    if (!isLast && found && text[found.value.start] === '{') {
      object = readObject(
        tokens,
        tokens.findIndex(({ start }) => start === found.value.start),
      )
      continue
    }
    const inner = path.slice(depth + 1).concat(isLast ? [] : key)
    const whole = inner.reduceRight<unknown>((held, name) => ({ [name]: held }), value)
    const last = object.members.at(-1)
    const own = (last && indentAt(text, last.name.start)) ?? `${indentAt(text, object.end) ?? ''}  `
    const member = `${JSON.stringify(step)}: ${JSON.stringify(whole, null, 2).replaceAll('\n', `\n${own}`)}`
    if (found) return put(found.name.start, found.value.end, member)
    const { end } = object
    const before = text.slice(0, end).trimEnd()
    // a comment behind the last member stays with it
    const comma = last && !object.hasLastComma ? last.value.end : undefined
    const joined = comma === undefined ? before : `${before.slice(0, comma)},${before.slice(comma)}`
    return `${joined}\n${own}${member}\n${indentAt(text, end) ?? ''}${text.slice(end)}`
  }
  return text
}

function readObject(tokens: readonly Token[], at: number) {
  const members: Member[] = []
  let index = at + 1
  let hasLastComma = false
  while (tokens[index] && tokens[index]!.text !== '}') {
    const [name, first] = [tokens[index]!, tokens[index + 2]!]
    let depth = 0
    for (index += 2; tokens[index]; index++) {
      if ('{['.includes(tokens[index]!.text)) depth++
      if ('}]'.includes(tokens[index]!.text)) depth--
      if (depth === 0) break
    }
    members.push({
      key: name.text.replace(/^(["'])(.*)\1$/, '$2'),
      name,
      value: { ...first, end: tokens[index]?.end ?? first?.end },
    })
    hasLastComma = tokens[++index]?.text === ','
    if (hasLastComma) index++
  }
  return { members, hasLastComma, end: tokens[index]?.start ?? 0 }
}

/** What stands before a place on its line, if that is nothing but blanks. */
const indentAt = (text: string, place: number) => /(?:^|\n)([ \t]*)$/.exec(text.slice(0, place))?.[1]
