/*
 * Turns a compact table of vendors into the flat list SERVICE_PRESETS. The card helpers build the
 * lists of models, and plan gives the names of one offer to each of its protocol rows.
 * PRESET_CATALOGUE takes the result after the built-in rows, so a row here with the same address
 * and protocol overrides fields of the earlier one, whose id and place stay. None of these rows
 * has an authMode, so one whose address isTrustedPresetUrl refuses gets no entry there.
 */
import type { ProviderProtocol, ThinkingLevelMap } from '#contracts/models/text-models'
import { VENDOR_ORIGINS as at } from '#contracts/models/vendor-addresses'
import {
  KIMI_FLAGS,
  LOCAL_FLAGS,
  presetModel,
  type PresetModelCard,
  type TextProviderPreset,
} from './preset.ts'

/**
 * The id is written without the “preset-” that plan puts before it. Candidates that aren't given
 * are left out of the preset instead of being set to undefined: assemble spreads a later row over
 * an earlier one, and an undefined would wipe out the candidates found there.
 */
type Row = [
  id: string,
  protocol: ProviderProtocol,
  apiUrl: string,
  models: PresetModelCard[],
  candidates?: string[],
]

/** One plan of a vendor, with a row for each protocol in which it is offered. */
const plan = (
  [family, label, variant]: [string, string, string],
  rows: Row[],
  more: Partial<TextProviderPreset> = {},
) =>
  rows.map(([id, protocol, apiUrl, models, endpointCandidates]): TextProviderPreset => ({
    id: `preset-${id}`,
    family,
    label,
    variant,
    protocol,
    apiUrl,
    models,
    category: 'third_party',
    ...(endpointCandidates && { endpointCandidates }),
    ...more,
  }))

/**
 * Without a type annotation these three keep their literal types, and so fit ProviderProtocol.
 */
const MESSAGES = 'anthropic-messages'
const CHAT = 'openai-completions'
const RESPONSES = 'openai-responses'

/**
 * The id doubles as the label, and no limits are stated. When rows merge, two cards with one id
 * aren't mixed: the later card replaces the earlier one whole, even if it says less.
 */
const bare = (...ids: string[]) => ids.map(id => ({ id, label: id }))
/**
 * The rest goes to presetModel, which assumes reasoning and text as the only input unless the
 * options say otherwise.
 */
const thinks = (thinkingLevelMap: ThinkingLevelMap, ...card: Parameters<typeof presetModel>) => ({
  ...presetModel(...card),
  thinkingLevelMap,
})
/** Of a model that is reached by the Responses protocol, only this much is known. */
const brief = (cards: PresetModelCard[]) =>
  cards.map(({ id, label, contextWindow, input }) => ({ id, label, contextWindow, input }))

const KIMI_MAP = { off: null, minimal: null, low: 'low', medium: null, high: 'high', xhigh: null, max: 'max' }
/**
 * There is no entry for off or xhigh here, whereas KIMI_MAP lists both as null.
 */
const DEEPSEEK_MAP = { minimal: null, low: null, medium: null, high: 'high', max: 'max' }
const OFF_ONLY = { off: null }

/**
 * Lets a card write { image } among its options, which makes its input text and image.
 */
const image = true
const deepSeek = [
  thinks(DEEPSEEK_MAP, 'deepseek-flash', 'DeepSeek V4.1 Flash', 1_000_000, 384_000, { image }),
]
/**
 * The length of an answer depends on the host: for the same 20B model Groq's row passes 65,536 and
 * LM Studio's rows 32,768. gptOss(120, 65_536) gets the id openai/gpt-oss-120b.
 */
const gptOss = (size: number, most: number) =>
  thinks({}, `openai/gpt-oss-${size}b`, `GPT-OSS ${size}B`, 131_072, most, { compat: LOCAL_FLAGS })
const kimiK3 = (id: string, label: string) =>
  thinks(KIMI_MAP, id, label, 1_048_576, 131_072, { image, compat: KIMI_FLAGS })
const kimiCode = thinks(OFF_ONLY, 'kimi-k2.7-code', 'Kimi K2.7 Code', 262_144, 262_144, { image })
/**
 * This order counts only for cards that are new to a catalogue entry, as an id that is already
 * there keeps its place. That is why the catalogue's test expects the two K3.1 Pro cards last in
 * the preset “kimi”, though they stand third and fourth here.
 */
const kimi = [
  kimiCode,
  kimiK3('kimi-k3', 'Kimi K3'),
  kimiK3('kimi-k3.1-pro', 'Kimi K3.1 Pro'),
  kimiK3('kimi-k3.1-pro-highspeed', 'Kimi K3.1 Pro HighSpeed'),
  thinks(OFF_ONLY, 'kimi-k2.7-code-highspeed', 'Kimi K2.7 Code HighSpeed', 262_144, 262_144, { image }),
  thinks({}, 'kimi-k2.6', 'Kimi K2.6', 262_144, 262_144, { image }),
]
/**
 * After brief, K3 has only its id, label, window of 1,048,576 and input; KIMI_FLAGS, the thinking
 * map and the output limit are gone.
 */
const kimiResponses = brief([kimiK3('kimi-k3', 'Kimi K3'), kimiCode])
const kimiCoding = [thinks({}, 'kimi-for-coding', 'Kimi For Coding', 262_144, 32_768, { image })]
/**
 * presetModel demands the output limits, but brief drops them again, so changing them here has no
 * effect on the presets.
 */
const kimiCodingResponses = brief([
  ...kimiCoding,
  presetModel('kimi-for-coding-highspeed', 'Kimi For Coding HighSpeed', 262_144, 32_768, { image }),
  presetModel('k3', 'Kimi K3', 1_048_576, 131_072, { image }),
  presetModel('k3-256k', 'Kimi K3-256K', 262_144, 131_072, { image }),
])
const miniMax = ['MiniMax-M3.1-Flash', 'MiniMax-M3'].map(id =>
  thinks({}, id, id, 1_000_000, 131_072, { image }),
)
/**
 * The bracketed ending is part of the id, so matching by id treats these as other models than
 * those in miniMax.
 */
const miniMaxMessages = bare('MiniMax-M3.1-Flash[1M]', 'MiniMax-M3[1M]')
const nvidia = [
  ...bare('moonshotai/kimi-k2.6', 'z-ai/glm-5.3'),
  thinks({}, 'z-ai/glm-5.3-flash', 'GLM-5.3-Flash', 1_000_000, 131_072, { image }),
]
/**
 * Unlike a card from presetModel, this one carries no output limit and no reasoning flag. The
 * annotation keeps the input from widening to string[]. The Messages row takes only the id, for a
 * bare card.
 */
const qwenCoder: PresetModelCard = {
  id: 'ggml-org/Qwen3-Coder-30B-A3B-Instruct-Q8_0-GGUF',
  label: 'Qwen3-Coder 30B A3B',
  contextWindow: 262_144,
  input: ['text'],
}
const qianfan = bare('deepseek-v4-flash', 'deepseek-v4-flash-0731', 'glm-5.2', 'glm-5.1', 'kimi-k2.6')

/**
 * The address of the preset itself comes first, then the other port: llamaCpp('/v1') gives 9931
 * and 8080, both ending in /v1. Without an argument the addresses have no path, as the Messages
 * row needs them.
 */
const llamaCpp = (path = '') => [9931, 8080].map(port => `http://127.0.0.1:${port}${path}`)
/**
 * Here the port stays 1234 and the host varies, with localhost first as in the presets' own
 * addresses.
 */
const lmStudio = (path = '') => ['localhost', '127.0.0.1'].map(host => `http://${host}:1234${path}`)
/**
 * Handed to plan as its last argument, which is spread after the common fields and could override
 * any of them.
 */
const kimiColor = { iconColor: '#6366F1' }

// prettier-ignore
export const SERVICE_PRESETS = [
  plan(['Astron', 'Astron Coding Plan', 'Coding Plan'], [['84e0acd18b7112c7', MESSAGES, '', bare('astron-code-latest')]]),
  plan(['Astron', 'Astron MaaS', 'Pay as you go'], [['cbe449bace98337d', MESSAGES, '', bare('spark-x2.6')]]),
  plan(['Astron Coding Plan', 'Astron Coding Plan', 'API Key'], [
    ['9a974407bb5f3d32', RESPONSES, '', bare('astron-code-latest')],
  ]),
  plan(['Baidu Qianfan', 'Baidu Qianfan Coding Plan', 'Coding Plan'], [
    ['1d9ee551c12c0c34', MESSAGES, '', bare('qianfan-code-latest')],
    ['da3d3372a0e80298', CHAT, '', bare('qianfan-code-latest')],
  ]),
  plan(['Baidu Qianfan', 'Baidu Qianfan', 'Pay as you go'], [
    ['dfed1c12b92cdfcb', RESPONSES, '', bare('deepseek-v4-flash')],
  ]),
  plan(['Baidu Qianfan', 'Baidu Qianfan Token Plan', 'Token Plan'], [
    ['cb4898dd32da8950', MESSAGES, '', bare('deepseek-v4-flash[1M]')],
    ['2d7d988e58006fd4', CHAT, '', qianfan],
  ]),
  plan(['BaiLing', 'BaiLing', 'API Key'], [
    ['d0d3fec62ad8adf1', MESSAGES, `${at.bailing}/anthropic`, bare('Ling-2.6-1T')],
    ['88ca7ececf026dc3', CHAT, `${at.bailing}/v1`, bare('Ling-2.6-1T')],
  ]),
  plan(['BytePlus', 'BytePlus', 'API Key'], [
    ['3b5cb2edca3203da', MESSAGES, '', bare('ark-code-latest')],
    ['64bdbe317caeaf23', CHAT, '', bare('ark-code-latest')],
    ['840382d7863b8358', RESPONSES, '', bare('ark-code-latest')],
  ]),
  plan(['DeepSeek', 'DeepSeek', 'API Key'], [
    ['a3b72ebd29553e75', MESSAGES, `${at.deepSeek}/anthropic`, bare('deepseek-flash[1M]')],
    ['a074cd290980ad43', CHAT, `${at.deepSeek}/v1`, deepSeek],
    ['ce6d5b87d71fba83', RESPONSES, `${at.deepSeek}/v1`, brief(deepSeek)],
  ], { iconColor: '#1E88E5' }),
  plan(['Gemini Native', 'Gemini Native', 'API Key'], [
    ['785c6347990600e5', 'google-generative-ai', `${at.gemini}/v1beta`, bare('gemini-3.8-flash'), [at.gemini]],
  ], { iconColor: '#4285F4' }),
  plan(['Groq', 'Groq', 'API Key'], [
    ['3cf66d1a6d26f998', CHAT, `${at.groq}/openai/v1`, [gptOss(120, 65_536), gptOss(20, 65_536)], [`${at.groq}/openai/v1`]],
  ], { category: 'aggregator' }),
  plan(['Kimi', 'Kimi For Coding', 'Coding Plan · China'], [
    ['f368dacbeba821d6', MESSAGES, `${at.kimiCoding}/coding`, kimiCoding],
    ['be3037f0e2bb8caf', RESPONSES, `${at.kimiCoding}/coding/v1`, kimiCodingResponses],
  ], kimiColor),
  plan(['Kimi', 'Kimi For Coding Global', 'Coding Plan · Global'], [
    ['e866ee742b4270f3', MESSAGES, '', kimiCoding],
    ['d2d9d16d6a5b16da', RESPONSES, '', kimiCodingResponses],
  ], kimiColor),
  plan(['Kimi', 'Kimi', 'Pay as you go · China'], [
    ['748383ca52cbfb5f', MESSAGES, `${at.moonshotChina}/anthropic`, bare('kimi-k2.7-code')],
    ['8e622bfad502d77d', CHAT, `${at.moonshotChina}/v1`, kimi],
    ['24387e6cd96e6864', RESPONSES, `${at.moonshotChina}/v1`, kimiResponses],
  ], kimiColor),
  plan(['Kimi', 'Kimi Global', 'Pay as you go · Global'], [
    ['67c0e37c6255849e', MESSAGES, `${at.moonshotGlobal}/anthropic`, bare('kimi-k2.7-code')],
    ['c54f5f125bfd5cab', CHAT, `${at.moonshotGlobal}/v1`, kimi],
    ['db20663862e16dae', RESPONSES, `${at.moonshotGlobal}/v1`, kimiResponses],
  ], kimiColor),
  plan(['llama.cpp', 'llama.cpp', 'API Key'], [
    ['35c12d930235be4e', MESSAGES, 'http://127.0.0.1:9931', bare(qwenCoder.id), llamaCpp()],
    ['321629ee9024e5e8', RESPONSES, 'http://127.0.0.1:9931/v1', [qwenCoder], llamaCpp('/v1')],
  ], { category: 'local' }),
  plan(['LM Studio', 'LM Studio', 'API Key'], [
    ['81f101061f781f00', MESSAGES, 'http://localhost:1234', bare('openai/gpt-oss-20b'), lmStudio()],
    ['339febfc32c36533', CHAT, 'http://localhost:1234/v1', [gptOss(20, 32_768)], lmStudio('/v1')],
    ['3af78876751e3ce0', RESPONSES, 'http://localhost:1234/v1', brief([gptOss(20, 32_768)]), lmStudio('/v1')],
  ], { category: 'local' }),
  plan(['Longcat', 'Longcat', 'API Key'], [
    ['a3201438b9d6b5e6', MESSAGES, '', bare('LongCat-2.0[1M]', 'LongCat-2.0')],
    ['14a77b6b3ced07d4', CHAT, '', bare('LongCat-2.0')],
    ['27cde899f852473e', RESPONSES, '', bare('LongCat-2.0')],
  ]),
  plan(['MiniMax', 'MiniMax', 'China'], [
    ['7700ca876cfe7842', MESSAGES, `${at.miniMaxChina}/anthropic`, miniMaxMessages],
    ['1431770a7644f97d', CHAT, `${at.miniMaxChina}/v1`, miniMax],
    ['cbbf167434fcc5ba', RESPONSES, `${at.miniMaxChina}/v1`, brief(miniMax)],
  ]),
  plan(['MiniMax', 'MiniMax en', 'Global'], [
    ['bab5deee7e109732', MESSAGES, `${at.miniMaxGlobal}/anthropic`, miniMaxMessages],
    ['fb7c92b38e91aa99', CHAT, `${at.miniMaxGlobal}/v1`, miniMax],
    ['73cb4750d0a1d54a', RESPONSES, `${at.miniMaxGlobal}/v1`, brief(miniMax)],
  ]),
  plan(['ModelScope', 'ModelScope', 'API Key'], [
    ['e905155a9cd3b21e', MESSAGES, '', bare('ZhipuAI/GLM-5.2[1M]')],
    ['a444e2f845357c20', CHAT, '', bare('ZhipuAI/GLM-5.2')],
  ], { category: 'aggregator' }),
  plan(['Nvidia', 'Nvidia', 'API Key'], [
    ['0bbca89eee785173', CHAT, `${at.nvidia}/v1`, nvidia],
    ['5c9f0c880fe3baec', CHAT, at.nvidia, bare('moonshotai/kimi-k2.6')],
  ], { category: 'aggregator' }),
].flat()
