import { isDeepStrictEqual } from 'node:util'
import YAML from 'yaml'

type Path = readonly (string | number)[]

/**
 * The text with `value` where `path` leads, and the rest of it to the letter: where it can't be edited so, such as in
 * `{ short: forms }`, at least its values are. An entry called `instead` gives it its place. `text` holds an object or
 * a list, or nothing.
 */
export function withYamlValue(text: string, path: Path, value: unknown, instead?: string) {
  const rewritten = rewrite(text, path, value, instead)
  const edited = edit(text, path, value, instead)
  return edited && isSame(edited, rewritten) ? edited : rewritten
}

function edit(text: string, path: Path, value: unknown, instead?: string) {
  let outer: unknown = YAML.parseDocument(text).contents
  if (!outer) return `${endLine(text)}${write(nest(path, value))}\n`
  for (const [depth, step] of path.entries()) {
    if (!YAML.isCollection(outer) || outer.flow) return undefined
    const isLast = depth === path.length - 1
    const found = outer.items.find((item, index) =>
      YAML.isPair(item) ? [step, isLast && instead].includes(String(item.key)) : index === step,
    )
    const held = YAML.isPair(found) ? found.value : found
    if (!isLast && YAML.isCollection(held) && held.items.length) {
      outer = held
      continue
    }
    if (!isLast && (YAML.isAlias(held) || holdsComment(text, held))) return undefined
    const key = YAML.isPair(found) ? found.key : (found ?? outer)
    const [start] = (key as YAML.Node).range!
    const margin = ' '.repeat(start - (text.lastIndexOf('\n', start - 1) + 1))
    const inner = nest(path.slice(depth + 1), value)
    if (!found) {
      const end = outer.range![1]
      return `${endLine(text.slice(0, end))}${write(nest([step], inner), margin)}\n${text.slice(end)}`
    }
    const [from, to] = (held as YAML.Node).range!
    if (!isLast) {
      // it is empty, and a comment behind it stays with it
      const [comment] = /^.*/.exec(text.slice(to))!
      return `${text.slice(0, from)}${comment}\n${write(inner, `${margin}  `)}${text.slice(to + comment.length)}`
    }
    const old = text.slice(start, to).trimEnd()
    const whole = write(YAML.isSeq(outer) ? inner : nest([step], inner), margin)
    return text.slice(0, start) + whole.trimStart() + text.slice(start + old.length)
  }
  return undefined
}

/** By the library, which writes all anew. Its values stay texts: as a number, 0600 would come back as 600. */
function rewrite(text: string, path: Path, value: unknown, instead?: string) {
  const asWritten = { schema: 'failsafe' } as const
  const whole: YAML.Document = YAML.parseDocument(text, asWritten)
  if (YAML.isScalar(whole.contents)) {
    const { commentBefore, comment } = whole.contents // nothing else stands below a mere `---`
    whole.contents = whole.createNode(typeof path[0] === 'number' ? [] : {})
    whole.contents.commentBefore = [commentBefore, comment].filter(Boolean).join('\n')
  }
  for (let depth = 1; depth < path.length; depth++) {
    const place = path.slice(0, depth)
    const held = whole.getIn(place)
    if (YAML.isAlias(held)) whole.setIn(place, copyOf(held, whole))
    else if (!YAML.isCollection(held)) whole.setIn(place, whole.createNode({}))
  }
  if (instead) whole.deleteIn([...path.slice(0, -1), instead])
  whole.setIn(path, YAML.parseDocument(write(value), asWritten).contents)
  return whole.toString({ lineWidth: 0 })
}

/** What is only named here: it is changed in this place, and not where it stands. */
function copyOf(alias: YAML.Alias, whole: YAML.Document) {
  const copy = alias.resolve(whole)?.clone() as YAML.Node | undefined
  if (copy) delete (copy as { anchor?: string }).anchor
  return copy
}

function isSame(edited: string, rewritten: string) {
  try {
    return isDeepStrictEqual(read(edited), read(rewritten))
  } catch {
    return false
  }
}

const holdsComment = (text: string, node: unknown) =>
  YAML.isCollection(node) && text.slice(node.range![0], node.range![1]).includes('#')
const nest = (path: Path, value: unknown) =>
  path.reduceRight((held, step) => (typeof step === 'number' ? [held] : { [step]: held }), value)
const write = (value: unknown, margin = '') =>
  YAML.stringify(value, { lineWidth: 0 }).trimEnd().replaceAll(/^/gm, margin)
const read = (text: string): unknown => YAML.parse(text, { logLevel: 'error' })
const endLine = (text: string) => (!text || text.endsWith('\n') ? text : `${text}\n`)
