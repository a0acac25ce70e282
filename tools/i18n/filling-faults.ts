/*
 * Weighs a batch as a whole, because a value that equals the English or another text is often
 * right by itself and tells something only in numbers. Three checks add their messages to one
 * list, which is empty if none finds a fault. Two of them see only the texts with at least four
 * English words; the third sees all.
 */
import type { Translated } from './app-texts.ts'
import type { Values } from './language-files.ts'
import { ENGLISH_WORDS, LANGUAGE_RULES, SHARED_TEXTS, type TranslatedLanguage } from './languages.ts'
import { words } from './value-faults.ts'

/** Short texts are the same in many languages, and chance says little about a few. */
const TELLING_WORDS = 4
const TELLING_TEXTS = 20
const MOST_MEANINGS = 3

/** What no single text shows: that a gap was filled with English, another language, or one text for many. */
export function fillingFaults(
  language: TranslatedLanguage,
  translations: readonly Translated[],
  others: ReadonlyMap<string, Values>,
): string[] {
  const longer = translations.filter(({ text }) => words(text.english).length >= TELLING_WORDS)
  return [
    ...meaningFaults(longer),
    ...copyFaults(language, longer, others),
    ...wordFaults(language, translations),
  ]
}

function meaningFaults(translations: readonly Translated[]) {
  return [...Map.groupBy(translations, ({ value }) => value)].flatMap(([value, same]) => {
    // Counted by the English, so several keys that say the same are one meaning.
    const meanings = new Set(same.map(({ text }) => text.english))
    return meanings.size > MOST_MEANINGS ? [`“${value}” stands for ${meanings.size} different texts`] : []
  })
}

function copyFaults(
  language: TranslatedLanguage,
  translations: readonly Translated[],
  others: ReadonlyMap<string, Values>,
) {
  const copied = translations.flatMap(({ text, value }) => {
    const source =
      value === text.english ? 'en' : [...others].find(([, values]) => values.get(text.key) === value)?.[0]
    return source ? [`“${text.key}” reads as in ${source}`] : []
  })
  const most = LANGUAGE_RULES[language].sharedTexts ?? SHARED_TEXTS
  // A short batch counts as 20 texts: 2 copies among 5 make 10 in a hundred, not 40, and pass
  // where 10 are allowed.
  const share = (copied.length / Math.max(translations.length, TELLING_TEXTS)) * 100
  return share > most ? [`${copied.length} of ${translations.length} texts are copies:`, ...copied] : []
}

function wordFaults(language: TranslatedLanguage, translations: readonly Translated[]) {
  const { script, englishWords = ENGLISH_WORDS } = LANGUAGE_RULES[language]
  if (script || translations.length < TELLING_TEXTS) return []
  const all = translations.flatMap(({ text, value }) => {
    // Words that stand in the Chinese text too, such as Latin names, say nothing about English and
    // are left out.
    const [kept, english] = [text.chinese, text.english].map(source => new Set(words(source)))
    return words(value)
      .filter(word => !kept!.has(word))
      .map(word => english!.has(word))
  })
  // With no words left, 0 / 0 is NaN, which is over no limit, so there is no fault.
  const share = Math.round((all.filter(Boolean).length / all.length) * 100)
  return share > englishWords ? [`${share} of 100 words are English, more than ${englishWords}`] : []
}
