// i18n-ignore-file: these are signs that texts have
import type { Beginning } from './line-beginnings.ts'
import { tellsWhen } from './line-times.ts'
import { findPlainShots } from './plain-shots.ts'
import type { TextLine } from './text-lines.ts'

/** What lines may have in common: how they begin, the time that they tell, or that nothing marks them. */
export type Mark = Beginning | 'time' | 'range' | 'time alone' | 'plain'

/** The marks of a text, and which lines have them. Each may be how shots begin. */
export type Marks = ReadonlyMap<Mark, ReadonlySet<TextLine>>

export function findMarks(lines: readonly TextLine[]): Marks {
  const marks = new Map<Mark, Set<TextLine>>()
  const add = (mark: Mark, line: TextLine) => marks.set(mark, (marks.get(mark) ?? new Set()).add(line))
  for (const line of lines) {
    const { beginning, time, words } = line
    if (beginning) add(beginning, line)
    if (time) add(!words ? 'time alone' : tellsWhen(time) ? 'range' : 'time', line)
  }
  for (const line of findPlainShots(lines)) add('plain', line)
  // a long text may have thousands, each of which would be tried
  const isShared = (marked: ReadonlySet<TextLine>) => marks.size < 30 || 40 * marked.size > lines.length
  return new Map([...marks].filter(([, marked]) => isShared(marked)))
}
