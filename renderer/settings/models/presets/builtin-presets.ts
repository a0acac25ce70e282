/*
 * Lists the built-in presets that a new provider can start from. Each vendor's models stand in a
 * constant of their own, and row joins them with an address and a protocol. Rows for different
 * regions or plans of a vendor often share one such list, so a change to it reaches all of them.
 * Some rows have an empty address, which the user has to fill in before the form can be saved.
 */
import type { ProviderProtocol } from '#contracts/models/text-models'
import { VENDOR_ORIGINS as at } from '#contracts/models/vendor-addresses'
import {
  KIMI_FLAGS,
  LOCAL_FLAGS,
  presetModel,
  QWEN_FLAGS,
  type PresetModelCard,
  type TextProviderPreset,
} from './preset.ts'

/**
 * Without further arguments a row has no models and speaks openai-completions. Its id becomes the
 * wanted id of the new provider, numbered if taken ("kimi", then "kimi-2"), and is also kept as
 * presetId, by which the editor finds the preset again. Renaming an id would therefore cut
 * providers already made from the row off from it.
 */
const row = (
  id: string,
  [family, label, variant]: [string, string, string],
  apiUrl: string,
  models: PresetModelCard[] = [],
  protocol: ProviderProtocol = 'openai-completions',
): TextProviderPreset => ({ id, family, label, variant, protocol, apiUrl, models })

/**
 * Lets the entries below write { image } for { image: true }.
 */
const image = true
/**
 * The order counts here and in the other lists: the form takes the models over as they stand, and
 * its connection test uses the first one. formOfPreset copies each entry, so adding or relabelling
 * models in a form leaves these lists as they are.
 */
const deepSeek = [
  presetModel('deepseek-v4-pro', 'DeepSeek V4 Pro', 1_000_000, 384_000),
  presetModel('deepseek-flash', 'DeepSeek V4.1 Flash', 1_000_000, 384_000, { image }),
]
/**
 * Shared by the rows for China and abroad; only kimi-k3 carries the extra flags.
 */
const kimi = [
  presetModel('kimi-k2.7-code', 'Kimi K2.7 Code', 262_144, 262_144, { image }),
  presetModel('kimi-k3', 'Kimi K3', 1_048_576, 131_072, { image, compat: KIMI_FLAGS }),
  presetModel('kimi-k2.7-code-highspeed', 'Kimi K2.7 Code HighSpeed', 262_144, 262_144, { image }),
  presetModel('kimi-k2.6', 'Kimi K2.6', 262_144, 262_144, { image }),
]
/**
 * Kept apart from the list above because the two coding rows use another protocol and offer this
 * one model.
 */
const kimiCoding = [presetModel('kimi-for-coding', 'Kimi For Coding', 262_144, 32_768, { image })]
const glm = [
  presetModel('glm-5.3', 'GLM-5.3', 1_048_576, 131_072),
  presetModel('glm-5.3-flash', 'GLM-5.3 Flash', 1_048_576, 131_072, { image }),
]
/**
 * The rows below cut this list by position: "qwen" takes the first entry, "qwen-token" the first
 * two and "qwencloud" all three. An entry put in front or between would change what the first two
 * offer.
 */
const qwen = [
  presetModel('qwen3.8-max', 'Qwen3.8 Max', 983_616, 131_072, { image, compat: QWEN_FLAGS }),
  presetModel('qwen3.8-flash', 'Qwen3.8 Flash', 983_616, 131_072, { image, compat: QWEN_FLAGS }),
  presetModel('qwen3.7-max', 'Qwen3.7 Max', 1_000_000, 131_072, { compat: QWEN_FLAGS }),
]
const qwenCoding = [
  presetModel('qwen3.7-plus', 'Qwen3.7 Plus', 1_000_000, 65_536, { image }),
  presetModel('qwen3-coder-plus', 'Qwen3 Coder Plus', 131_072, 65_536, { reasoning: false }),
]
/**
 * Both volcengine rows use it, and neither brings an address.
 */
const ark = [presetModel('ark-code-latest', 'Ark Code Latest', 128_000, 16_384, { reasoning: false })]
const miniMax = [
  presetModel('MiniMax-M3.1-Flash', 'MiniMax M3.1 Flash', 1_000_000, 131_072, { image }),
  presetModel('MiniMax-M3', 'MiniMax M3', 1_000_000, 131_072, { image }),
]
/**
 * The same model has another id in each local service, "gpt-oss:20b" here and "openai/gpt-oss-20b"
 * in LM Studio, so the two can't share an entry.
 */
const ollama = [
  presetModel('qwen3.5', 'Qwen3.5', 262_144, 32_768, { image }),
  presetModel('gpt-oss:20b', 'GPT-OSS 20B', 131_072, 65_536),
]
const lmStudio = [presetModel('openai/gpt-oss-20b', 'GPT-OSS 20B', 131_072, 32_768, { compat: LOCAL_FLAGS })]

/** Where a provider that is set up by hand starts from. */
export const CUSTOM_PRESET = row('custom', ['自定义', '自定义配置', '手动填写'], '')

// prettier-ignore
export const BUILTIN_PRESETS = [
  row('openai', ['OpenAI', 'OpenAI', 'API Key'], `${at.openAi}/v1`, [], 'openai-responses'),
  row('anthropic', ['Anthropic', 'Anthropic', 'API Key'], `${at.anthropic}/v1`, [], 'anthropic-messages'),
  row('deepseek', ['DeepSeek', 'DeepSeek', '按量付费'], `${at.deepSeek}/v1`, deepSeek),
  row('kimi', ['Kimi', 'Kimi', '国内按量付费'], `${at.moonshotChina}/v1`, kimi),
  row('kimi-global', ['Kimi', 'Kimi Global', '海外按量付费'], `${at.moonshotGlobal}/v1`, kimi),
  row('kimi-coding', ['Kimi', 'Kimi For Coding', '国内编程订阅'], `${at.kimiCoding}/coding`, kimiCoding, 'anthropic-messages'),
  row('kimi-coding-global', ['Kimi', 'Kimi For Coding Global', '海外编程订阅'], '', kimiCoding, 'anthropic-messages'),
  row('zhipu', ['智谱 GLM', 'Zhipu GLM', '国内 Coding 套餐'], `${at.zhipuChina}/api/coding/paas/v4`, glm),
  row('zhipu-global', ['智谱 GLM', 'Zhipu GLM Global', '海外 Coding 套餐'], `${at.zhipuGlobal}/api/coding/paas/v4`, glm),
  row('qwen', ['通义千问', '千问 AI 平台', '国内按量付费'], '', qwen.slice(0, 1)),
  row('qwen-token', ['通义千问', '千问 AI 平台', '国内 Token Plan'], `${at.qwenTokenPlan}/compatible-mode/v1`, qwen.slice(0, 2)),
  row('qwencloud', ['QwenCloud', 'QwenCloud', '海外按量付费'], '', qwen),
  row('qwencloud-coding', ['QwenCloud', 'QwenCloud For Coding', '海外编程订阅'], '', qwenCoding, 'anthropic-messages'),
  row('volcengine-agent', ['ark-code-latest', 'ark-code-latest', 'Agent Plan'], '', ark),
  row('volcengine-coding', ['ark-code-latest', 'ark-code-latest', 'Coding Plan'], '', ark),
  row('minimax', ['MiniMax', 'MiniMax', '国内站'], `${at.miniMaxChina}/v1`, miniMax),
  row('minimax-global', ['MiniMax', 'MiniMax Global', '海外站'], `${at.miniMaxGlobal}/v1`, miniMax),
  row('ollama', ['本地模型', 'Ollama', '本地'], 'http://localhost:11434/v1', ollama),
  row('lmstudio', ['本地模型', 'LM Studio', '本地'], 'http://localhost:1234/v1', lmStudio),
  CUSTOM_PRESET,
]
