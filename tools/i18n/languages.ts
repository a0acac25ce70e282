import { SUPPORTED_LANGUAGES, type LanguageCode } from '#contracts/i18n/languages'

/** The languages that people translate; the others are the source, its English and the generated zh-TW. */
export type TranslatedLanguage = Exclude<LanguageCode, 'zh-CN' | 'zh-TW' | 'en'>

/** What a pattern can tell about a well-written text of a language. */
export type LanguageRules = {
  /** Letters of its own; languages without one are written in Latin. */
  script?: RegExp
  /** Writes “。” at the end of a text. Thai has no such mark. */
  stop: string
  /** Has marks of its own for “，”, “；” and “？”, so that the Latin ones only stand where the source has them. */
  ownMarks?: true
  /** What is never written, and what to write instead. */
  never?: [pattern: RegExp, reason: string][]
  /** Where an invisible joiner may stand. */
  joiners?: RegExp
  /** How many words in a hundred may be those of the English text. */
  englishWords?: number
  /** Of a hundred longer texts, how many may read as in another language; relatives share more. */
  sharedTexts?: number
  /** The preview of a shared stage is in this language, too; elsewhere it stays English. */
  translatesStagePreview?: true
}

const danda: [RegExp, string] = [/[।॥]/, 'ends its sentences with a full stop']
const stops = (text: RegExp): [RegExp, string] => [text, 'ends its sentences with “।”']
const latinStop = stops(/[\p{L}\p{M}]\.(?:\s|$)/u)
const joinedConsonants = /(?<=[\u094d\u09cd])\u200d|\u200d(?=\u09cd)/g

export const LANGUAGE_RULES: Record<TranslatedLanguage, LanguageRules> = {
  ar: {
    script: /\p{Script=Arabic}/u,
    stop: '.',
    ownMarks: true,
    never: [
      [/[\u06a9\u06cc\u06c1\u06d4]/, 'has ك, ي and ه, and a Latin full stop'],
      [/\u0640/, 'has no tatweel'],
    ],
    translatesStagePreview: true,
  },
  bn: {
    script: /\p{Script=Bengali}/u,
    stop: '।',
    never: [stops(/\u09f7/)],
    joiners: joinedConsonants,
    translatesStagePreview: true,
  },
  fa: {
    script: /\p{Script=Arabic}/u,
    stop: '.',
    ownMarks: true,
    never: [
      [/[\u0643\u064a\u0649\u0629]/, 'has ک, ی and ه'],
      [/[\u0640\u06d4]/, 'has no tatweel, and a Latin full stop'],
    ],
    joiners: /(?<=\p{Script=Arabic}|\u0654)\u200c(?=\p{Script=Arabic})/gu,
    translatesStagePreview: true,
  },
  fil: { stop: '.', englishWords: 50, translatesStagePreview: true },
  hi: { script: /\p{Script=Devanagari}/u, stop: '।', never: [latinStop], joiners: joinedConsonants },
  id: {
    stop: '.',
    sharedTexts: 10,
    never: [[/\b(?:fail|muat turun|muat naik|kata laluan|tetapan|baharu|sila)\b/i, 'isn’t Malay']],
  },
  ja: { script: /[\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Han}]/u, stop: '。' },
  ko: { script: /\p{Script=Hangul}/u, stop: '.' },
  mr: { script: /\p{Script=Devanagari}/u, stop: '.', never: [danda], joiners: joinedConsonants },
  ms: {
    stop: '.',
    sharedTexts: 10,
    never: [
      [/\b(?:berkas|unduh|unggah|kata sandi|pengaturan|silakan|perangkat|tautan)\b/i, 'isn’t Indonesian'],
    ],
  },
  pa: { script: /\p{Script=Gurmukhi}/u, stop: '।', never: [latinStop] },
  ru: { script: /\p{Script=Cyrillic}/u, stop: '.', never: [[/[“”„]/, 'has « » as quotation marks']] },
  ta: { script: /\p{Script=Tamil}/u, stop: '.' },
  te: { script: /\p{Script=Telugu}/u, stop: '.', joiners: /(?<=\u0c4d)\u200c/g },
  th: { script: /\p{Script=Thai}/u, stop: '', never: [[/(?<!\.)\.$/, 'ends no sentence with a full stop']] },
  tr: { stop: '.' },
  ur: {
    script: /\p{Script=Arabic}/u,
    stop: '۔',
    ownMarks: true,
    never: [
      [/[\u0643\u064a\u0649\u0647]/, 'has ک, ی and ہ'],
      [/\p{Script=Arabic}\.(?:\s|$)/u, 'ends its sentences with “۔”'],
    ],
  },
  vi: { stop: '.' },
}

export const TRANSLATED_LANGUAGES = SUPPORTED_LANGUAGES.map(({ code }) => code).filter(
  (code): code is TranslatedLanguage => Object.hasOwn(LANGUAGE_RULES, code),
)

/** Where Latin letters are those of the language, a quarter of a text's words may be English ones. */
export const ENGLISH_WORDS = 25
export const SHARED_TEXTS = 2
