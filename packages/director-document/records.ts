import type { Message } from '#contracts/i18n/message'

/** Words a key. Names that the user didn't give are stored in the language in which they were made. */
export type Translate = (message: string | Message) => string

/** A deep copy as a file would hold it: fields that hold nothing are dropped. */
export const copyJson = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value

/** The fields that hold something. */
export const givenFields = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as {
    [Field in keyof Fields]?: Exclude<Fields[Field], undefined>
  }

/** The first of a series of names that isn't taken. */
export function firstFreeName(taken: Iterable<string | undefined>, nameOf: (n: number) => string, from = 1) {
  const names = new Set(taken)
  for (let n = from; ; n++) if (!names.has(nameOf(n))) return nameOf(n)
}

/** A name with an ending, cut so that both fit. */
export const withSuffix = (name: string, suffix: string, longest: number) =>
  name.slice(0, longest - suffix.length) + suffix

/** Names that occur more than once are numbered: "椅子 1", "椅子 2". */
export function numberRepeats(names: string[]) {
  const counts = Map.groupBy(names, name => name)
  const seen = new Map<string, number>()
  return names.map(name => {
    seen.set(name, (seen.get(name) ?? 0) + 1)
    return counts.get(name)!.length > 1 ? `${name} ${seen.get(name)}` : name
  })
}
