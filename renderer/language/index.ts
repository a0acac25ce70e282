/** The language of the page, and how the user changes it. */

export { useLang } from './use-lang.ts'
