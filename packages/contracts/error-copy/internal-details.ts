/** Words of particular model channels; a build that has such channels registers them. */
let channelWords: RegExp | undefined
let channelCopy: Readonly<Record<string, string>> = {}

export function registerChannelVocabulary(
  words: RegExp | undefined,
  copy: Readonly<Record<string, string>> = {},
) {
  channelWords = words
  channelCopy = copy
}

export const mentionsChannel = (text: string) => channelWords !== undefined && text.search(channelWords) >= 0
export const channelReplacement = (text: string) =>
  Object.hasOwn(channelCopy, text) ? channelCopy[text] : undefined

/** Whether a text from outside tells of servers, suppliers, addresses, files or keys that are no user's business. */
export const hasInternalErrorDetails = (text: string) =>
  mentionsChannel(text) || INTERNAL_WORDS.some(words => words.test(text)) || hasTechnicalDetails(text)

/** Addresses, paths, keys and traces: never shown, not even as the name of something. */
export const hasTechnicalDetails = (text: string) => TECHNICAL.some(pattern => pattern.test(text))

const arabicLetter = String.raw`\p{Script=Arabic}`

const INTERNAL_WORDS = [
  // the cloud
  /云端|雲端|\b(?:clouds?|cloudflare|cloudfront|cdn|awan|ulap)\b|クラウド|클라우드|облачн|облак|đám mây/i,
  /คลาวด์|क्लाउड|ক্লাউড|کلاؤڈ|ਕਲਾਊਡ|கிளவுட்|క్లౌడ్|سحاب|(?<![\p{L}\p{N}_])bulut/iu,
  new RegExp(`(?<!${arabicLetter})ابر(?:ی|ها|های)?(?!${arabicLetter})`, 'u'),
  // servers and suppliers behind it
  /上游|下游|服务端|服務端|服务器|伺服器|服務器|网关|網關|供应商|供應商|渠道|(?:当前|该|内部|模型|生成|请求)通道/,
  /upstream|downstream|\b(?:backend|servers?|gateway|provider|pelayan|sunucu)\b/i,
  /サーバ|上流|バックエンド|ゲートウェイ|서버|업스트림|백엔드|게이트웨이|сервер|шлюз|máy chủ|เซิร์ฟเวอร์/i,
  /सर्वर|सर्व्हर|সার্ভার|سرور|خادم|சர்வர்|సర్వర్|ਸਰਵਰ/,
  // a program's files: users have some too, and films that end in ".ts"
  /\.(?:[cm]?jsx?|tsx?)\b/i,
]

const TECHNICAL = [
  /https?:\/\/|\/(?:app|opt|Users|home|tmp|var|root)\/|[a-z]:\\|\\\\\w/i,
  /\b(?:\d{1,3}\.){3}\d{1,3}\b|\blocalhost\b|\[[\da-f:]*::[\da-f:]*\]/i,
  /api.?key|\bbearer\s+\S|\bsk-[\w-]{8}/i,
  /\bdatabase (?:table )?is locked\b|\bSQLITE_/,
  /stack trace|Traceback|Exception|\.(?:[cm]?jsx?|tsx?):\d/i,
  /\b(?:E(?:CONN|HOST|NET|ADDR|AI_)[A-Z]+|E(?:TIMEDOUT|NOTFOUND|NOENT|ACCES|PERM|PIPE|EXIST|NOSPC|MFILE|BUSY)|ERR_[A-Z_]+)\b/,
]
