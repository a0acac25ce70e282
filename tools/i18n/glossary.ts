import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TranslatedLanguage } from './languages.ts'

/** What a language's translators have agreed on. */
export type Glossary = {
  /** Words that stay in Latin letters. */
  latin: string[]
  /** One word for each Chinese term. */
  terms: Record<string, string>
  /** Whole texts that are settled, by key. */
  texts: Record<string, string>
}

export function readGlossary(root: string, language: TranslatedLanguage): Glossary {
  const file = join(root, `tools/i18n/glossary/${language}.json`)
  const found = existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as Partial<Glossary>) : {}
  return { latin: [], terms: {}, texts: {}, ...found }
}
