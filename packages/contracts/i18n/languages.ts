// i18n-ignore-file: each language is named in itself

/** The interface languages in the order of the language menu, each named in itself. */
export const SUPPORTED_LANGUAGES = [
  { code: 'zh-CN', name: '简体中文' },
  { code: 'zh-TW', name: '繁體中文' },
  { code: 'en', name: 'English' },
  { code: 'ja', name: '日本語' },
  { code: 'ru', name: 'Русский' },
  { code: 'vi', name: 'Tiếng Việt' },
  { code: 'th', name: 'ไทย' },
  { code: 'ko', name: '한국어' },
  { code: 'hi', name: 'हिन्दी' },
  { code: 'id', name: 'Bahasa Indonesia' },
  { code: 'ms', name: 'Bahasa Melayu' },
  { code: 'fil', name: 'Filipino' },
  { code: 'bn', name: 'বাংলা' },
  { code: 'ur', name: 'اردو' },
  { code: 'ta', name: 'தமிழ்' },
  { code: 'te', name: 'తెలుగు' },
  { code: 'mr', name: 'मराठी' },
  { code: 'pa', name: 'ਪੰਜਾਬੀ' },
  { code: 'ar', name: 'العربية' },
  { code: 'fa', name: 'فارسی' },
  { code: 'tr', name: 'Türkçe' },
] as const

export type LanguageCode = (typeof SUPPORTED_LANGUAGES)[number]['code']

/** Whether a text has the form of a language's tag, such as "zh-Hant-TW". */
export const isLanguageTag = (text: string) => /^[a-z]{2,3}(-[a-z\d]{2,8})*$/i.test(text)

/** The interface language that a tag from the system, a URL or a stored setting stands for. */
export function normalizeLanguage(value: unknown): LanguageCode | undefined {
  if (typeof value !== 'string') return undefined
  const tag = value.trim().replaceAll('_', '-')
  const primary = tag.split('-')[0]!.toLowerCase()
  if (primary === 'zh') return chineseLanguage(likelyScript(tag) ?? writtenScript(tag))
  const code = currentCode(primary)
  const language = SUPPORTED_LANGUAGES.find(known => known.code === code)
  return language && sameScript(tag, code) ? language.code : undefined
}

/** The catalog a request's language tag asks for: any language, with a region only for Chinese. */
export function normalizeLocale(value: string): string | undefined {
  const tag = value.trim().replaceAll('_', '-')
  if (!isLanguageTag(tag)) return undefined
  const script = likelyScript(tag)
  if (script === undefined) return undefined
  const primary = tag.split('-')[0]!.toLowerCase()
  if (primary === 'zh') return chineseLanguage(script)
  const code = currentCode(primary)
  return sameScript(tag, code) ? code : undefined
}

/** The first language of a preference list that the interface speaks. */
export function pickLanguage(tags: readonly string[] = []): LanguageCode {
  for (const tag of tags) {
    const language = normalizeLanguage(tag)
    if (language) return language
  }
  return tags.length ? 'en' : 'zh-CN'
}

/** The language a stored setting stands for, "system" by the system's preferences; the empty text where nothing was chosen. */
export function resolveLanguageSetting(setting: unknown, preferences: readonly string[]): LanguageCode | '' {
  const value = String(setting ?? '').trim()
  if (!value) return ''
  return value.toLowerCase() === 'system' ? pickLanguage(preferences) : (normalizeLanguage(value) ?? 'en')
}

/** The locale for numbers and dates. Their digits are those of our texts, also where a language has its own. */
export function intlLocale(language: unknown) {
  const code = normalizeLanguage(language)
  if (!code || code === 'en') return 'en-US'
  return ['bn', 'fa', 'mr'].includes(code) ? `${code}-u-nu-latn` : code
}

export const isRtlLanguage = (code: string) => ['ar', 'fa', 'ur'].includes(code)
export const isChineseLanguage = (code: string) => code === 'zh-CN' || code === 'zh-TW'
export const baseLanguage = (code: string) => (isChineseLanguage(code) ? 'zh' : 'en')

const chineseLanguage = (script: string) => (script === 'Hant' ? 'zh-TW' : 'zh-CN')

/** Two codes were withdrawn, but systems still report them. */
const currentCode = (code: string) => ({ tl: 'fil', in: 'id' })[code] ?? code

function likelyScript(tag: string) {
  try {
    return new Intl.Locale(tag).maximize().script
  } catch {
    return undefined // not a language tag
  }
}

const writtenScript = (tag: string) => (/hant|-(tw|hk|mo)(-|$)/i.test(tag) ? 'Hant' : 'Hans')

/** Punjabi in Arabic script is not the Punjabi we have. */
function sameScript(tag: string, code: string) {
  const asked = likelyScript(tag)
  const usual = likelyScript(code)
  return !asked || !usual || asked === usual
}
