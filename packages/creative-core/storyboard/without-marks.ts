// i18n-ignore-file: these are signs that texts have
import { simplified } from './simplified.ts'

const MARKS = /^\s*[\])】]?\s*[:,、.|–—-]*\s*/

/** What stands behind a name or a time, as "A fox" behind "Shot 1" in "Shot 1 – A fox". */
export const withoutMarks = (text: string) => text.slice(MARKS.exec(simplified(text))![0].length)
