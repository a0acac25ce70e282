import { sameJson } from '#contracts/json'

/** Where a line stands after others were changed; -1 if it was changed itself. */
export function placeOfLine(before: readonly unknown[], at: number, after: readonly unknown[]) {
  const toEnd = before.length - at
  if (sameJson(before.slice(0, at + 1), after.slice(0, at + 1))) return at
  if (sameJson(before.slice(-toEnd), after.slice(-toEnd))) return after.length - toEnd
  return after.findIndex(line => sameJson(line, before[at]))
}
