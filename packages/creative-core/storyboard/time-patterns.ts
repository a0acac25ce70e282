// i18n-ignore-file: these are words that files have

// How times are written. All of it expects a text as `simplified` gives it, and takes capitals for small letters.

export const NUMBER = '(?:\\d*[.,])?\\d+'
/** In the languages of the app. Malay has "saat", which are hours in Turkish. */
export const SECOND =
  '(?:秒钟?|초|วินาที|(?:s|secs?|seconds?|sek|sekunden|secondes|с|сек|секунд[аы]?|giây|detik|seg(?:undos?)?|saniye|sn|सेकंड|सेकंद|সেকেন্ড|سیکنڈ|வினாடி(?:கள்)?|సెకన్లు|ਸਕਿੰਟ|ثانية|ثوان[يٍ]?|ثانیه)(?![a-zа-яё]))'
const MINUTE =
  '(?:分钟?|분|นาที|(?:mins?|minutes?|мин|минут[аы]?|phút|menit|minit|minuto|dakika|dk|मिनट|मिनिटे|মিনিট|منٹ|நிமிடம்|నిమిషాలు|ਮਿੰਟ|دقيقة|دقیقه)(?![a-zа-яё]))'
const INCHES = '["″”]' // 4" are also seconds
export const UNIT = `:|${INCHES}|${SECOND}|${MINUTE}`
export const MINUTES = `(?:\\s*(?:m(?![a-z])|${MINUTE})|['′])`

const CLOCK = '\\d*(?::\\d+){1,3}(?:[.,]\\d+)?'
/** Such as "3.5 s", "1:30", "00:00:04:12", "1 min 30", and also a bare "3". */
export const TIME = `(?:${CLOCK}(?:\\s*${MINUTE})?|${NUMBER}${MINUTES}(?:\\s*${NUMBER})?|${NUMBER})(?:\\s*${SECOND}|${INCHES})?`
export const TO = '\\s*(?:[-‐‑‒–—―−~〜]+>?|=+>|[→➔➜⟶⇒]|[至到]|to|till|until)\\s*第?'

/** Behind a number that is none of a time. */
export const NO_UNIT = `(?![:.]?\\d|\\s*(?:${INCHES}|${SECOND}|${MINUTE}))`

/** A length needs its unit. "5 m" may be metres. */
const LENGTH = [
  `${NUMBER}\\s*${SECOND}`,
  `${NUMBER}\\s*${INCHES}`,
  `\\d+:\\d\\d\\s*${MINUTE}`,
  `${NUMBER}\\s*${MINUTE}(?:\\s*\\d\\d?(?!\\d)(?:\\s*${SECOND}|${INCHES})?)?`,
].join('|')
/** "at 3:00 - 4s", "It shows 10 seconds — 4s" and "3s - 5 friends jump" have two numbers with different units. */
const NO_RANGE = `(?!\\d+:\\d+${TO}\\d+ ?${SECOND}|${NUMBER} ?([\\p{L}"″”]+)${TO}[\\d:.,]+(?![\\d:.,]| ?\\1))`

/** In a line, what stands by itself and may tell how long its shot is. "3秒后" doesn't. */
export const TOLD = [
  '(?<![\\p{L}\\p{N}]|\\d[.,:])',
  '(?:(?<=\\S.?)(?:duration|时长)\\s*:\\s*)?', // within a line; at its beginning, that is a label
  '(?:约|大约|(?:about|approx\\.?|ca\\.?)\\s)?',
  '(?=[\\d第]|(?<![^\\s([【]):)', // ":04" stands behind a blank or a bracket
  `(?:${NO_RANGE}第?${TIME}${TO}${TIME}|${LENGTH}|:[0-5]\\d|00?:[0-5]\\d(?=[.)]?$))`,
  '(?:\\.(?=[:)]))?', // "(4 sec.)" and "Hook: 0-4 sec.: A fox"
  '(?:くらい|ぐらい|左右| or so)?',
  '(?![\\p{L}\\p{N}]|(?<=\\d):\\d)',
].join('')
