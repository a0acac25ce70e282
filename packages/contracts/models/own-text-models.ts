// i18n-ignore-file: where a model's limits come from is noted for the log
import type { TextModelSource } from './text-model-entry.ts'

/** The app's own text models, which the cloud service answers. */
export const OWN_TEXT_MODELS: readonly TextModelSource[] = [
  ownTextModel({
    id: 'gpt-6.1-sol',
    label: 'GPT 6.1 Sol',
    contextWindow: 1_050_000,
    maxOutputTokens: 128_000,
    reasoningEfforts: ['low', 'medium', 'high', 'xhigh', 'max'],
    contextSource: 'GPT-6.1 Sol 公共 API 模型卡（客户端预算，网关通道未实测）',
    maxOutputSource: 'GPT-6.1 Sol 公共 API 模型卡（客户端预算，网关通道未实测）',
  }),
  ownTextModel({
    id: 'grok-4.7',
    label: 'Grok 4.7',
    contextWindow: 500_000,
    reasoningEfforts: ['low', 'medium', 'high', 'xhigh'],
    contextSource:
      'xAI 官方模型卡：https://docs.x.ai/docs/models；上下文 500000；推理档 low/medium/high/xhigh，默认 high',
  }),
  ownTextModel({
    id: 'deepseek-flash',
    label: 'DeepSeek V4.1 Flash',
    contextWindow: 1_000_000,
    maxOutputTokens: 384_000,
    reasoningEfforts: ['low', 'high', 'max'],
    contextSource:
      'DeepSeek 官方模型卡：https://api-docs.deepseek.com/quick_start/pricing；1M 上下文、384K 输出',
    maxOutputSource: 'DeepSeek 官方模型卡：https://api-docs.deepseek.com/quick_start/pricing',
  }),
]

/**
 * Fills in what the app's own models share, so that an entry names little beyond its limits and
 * efforts. It must stay a function declaration: the list above calls it while the module loads,
 * and hoisting is what makes it available by then.
 */
function ownTextModel(model: Omit<TextModelSource, 'provider' | 'protocol'>): TextModelSource {
  // The entry is spread last, so its own value replaces a default whole, without merging; the type
  // keeps `provider` and `protocol` out of it. No output limit is filled in here: "grok-4.7" names
  // none, so `resolveTextModel` takes the configured limit for it, or else 32768.
  return {
    provider: 'quorvex',
    protocol: 'openai-responses',
    input: ['text', 'image'],
    reasoning: true,
    reasoningEffort: 'high',
    thinkingLevelMap: { off: null },
    ...model,
  }
}

/** Where a value came from, when its model doesn't say. */
export const LIMIT_SOURCES = {
  registry: '模型注册表',
  provider: '账号供应商配置',
  model: '模型自带',
  service: '服务配置',
  configuration: '配置',
  defaultContextWindow: 'Quorvex默认上下文预算 1000000（上游容量未实测）',
  defaultMaxOutputTokens: '兜底 32768',
}
