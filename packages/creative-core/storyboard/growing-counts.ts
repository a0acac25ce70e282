import { simplified } from './simplified.ts'

/**
 * What lines begin with as far as it grows from line to line, such as "0:00" and "0:05", or "4.1" and "4.2". The first
 * group of `form` is the count. One line alone counts nothing.
 */
export function findCounts(
  lines: readonly string[],
  form: RegExp,
  isNext: (count: number, last: number) => boolean,
): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  let last = -1
  for (const line of lines) {
    const [all = '', written = ''] = form.exec(simplified(line)) ?? []
    const count = written.split(/[.:]/).reduce((sum, part) => 1000 * sum + Number(part), 0)
    if (!all || !isNext(count, last)) continue
    found.set(line, all)
    last = count
  }
  return found.size > 1 ? found : new Map()
}
