import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { readAppTexts } from './app-texts.ts'
import { fillingFaults } from './filling-faults.ts'
import { readGlossary } from './glossary.ts'
import { catalogText, filesOf, readValues, staysEnglish } from './language-files.ts'
import { TRANSLATED_LANGUAGES, type TranslatedLanguage } from './languages.ts'
import { strangeLengths } from './length-faults.ts'
import { faultsOfValue } from './value-faults.ts'

/** Of a hundred texts, as many may wait for their translation; until then they show in English. */
const MOST_MISSING = 2

type State = {
  language: TranslatedLanguage
  missing: number
  gone: number
  /** Texts of a strange length, which a reader should look at. */
  strange: string[]
  problems: string[]
}

/** Looks through the files of every translated language. */
export function checkTranslations(root: string): State[] {
  const texts = readAppTexts(root)
  const catalogs = new Map(TRANSLATED_LANGUAGES.map(language => [language, readValues(root, language)]))
  return TRANSLATED_LANGUAGES.map(language => {
    const values = catalogs.get(language)!
    const { latin } = readGlossary(root, language)
    const wanted = [...texts.values()].filter(text => text.english && !staysEnglish(text, language))
    const translations = wanted.flatMap(text => {
      const value = values.get(text.key)
      return value === undefined ? [] : [{ text, value }]
    })
    const missing = wanted.length - translations.length
    const others = new Map([...catalogs].filter(([other]) => other !== language))
    const problems = [
      ...fileFaults(root, language),
      ...translations.flatMap(({ text, value }) =>
        faultsOfValue(text, value, language, latin).map(fault => `“${text.key}” ${fault}`),
      ),
      ...fillingFaults(language, translations, others),
      ...(missing > (wanted.length * MOST_MISSING) / 100 ? [`${missing} texts are missing`] : []),
    ]
    return {
      language,
      missing,
      gone: [...values.keys()].filter(key => !texts.has(key)).length,
      strange: strangeLengths(translations).map(({ text, value }) => `“${text.key}” reads “${value}”`),
      problems: problems.map(problem => `${language}: ${problem}`),
    }
  })
}

/** Only the tool writes these files: by hand, a key comes twice or a value is no text. */
function fileFaults(root: string, language: TranslatedLanguage) {
  return Object.values(filesOf(language)).flatMap(file => {
    if (!existsSync(join(root, file))) return []
    const written = readFileSync(join(root, file), 'utf8')
    const catalog = JSON.parse(written) as Record<string, unknown>
    const flat = Object.values(catalog).every(value => typeof value === 'string')
    return flat && catalogText(Object.entries(catalog) as [string, string][]) === written
      ? []
      : [`${file} was changed by hand: “merge” writes it`]
  })
}
