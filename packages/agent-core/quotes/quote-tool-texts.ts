// i18n-ignore-file: what is said here is for models.
import { z } from 'zod'
import { READS, type AgentToolDefinition } from '#contracts/agent/tool-definition'
import { toolParameters } from '#contracts/agent/tool-parameters'

/**
 * Shared by both schemas, so that a kind which can be listed can also be quoted.
 */
const kind = z.enum(['image', 'video'])

export const listSchema = z.strictObject({ kind })

/**
 * Serves twice: as the parameters shown to the model and as the check on what it sends. Only
 * `kind` and `model` are required; a setting left out stays undefined, which lets `settingsFor`
 * use the default. An unknown key is refused, not dropped, so a misspelt setting cannot pass for a
 * default price.
 */
export const quoteSchema = z.strictObject({
  kind,
  model: z.string().min(1).max(160).describe('listGenerationModels 列出的公开模型 ID'),
  prompt: z.string().max(24_000).optional(),
  size: z.string().optional(),
  count: z.int().min(1).max(17).optional(),
  quality: z.string().optional(),
  ratio: z.string().optional(),
  duration: z.int().min(1).optional(),
  resolution: z.string().optional(),
  generateAudio: z.boolean().optional(),
  creativeMode: z.string().optional(),
})

/** The service prices no order without a prompt, though the prompt costs nothing. */
export const ANY_PROMPT = '询价'

/**
 * These entries hold no code to run: `createQuoteTools` spreads each one and adds `execute`.
 */
export const GENERATION_QUOTE_TOOLS = {
  listGenerationModels: {
    name: 'listGenerationModels',
    ...READS,
    overtakesWrites: true,
    description:
      '列出 Quorvex 的图片或视频模型：公开模型 ID、可选参数和默认值。用户询价但没有指定模型时，先从这里取默认模型，再用 quoteGeneration 查询实时积分报价。',
    parameters: toolParameters(listSchema),
  },
  quoteGeneration: {
    name: 'quoteGeneration',
    ...READS,
    overtakesWrites: true,
    quotes: true,
    description:
      '按公开模型 ID 和参数返回一次图片或视频生成需要预扣的实时积分报价，未传的参数取默认值；用户询问价格时必须使用。不需要打开画布，不创建生成任务，不扣积分。节点已带参考素材（如图生视频）时，优先用 nodeTools 调用 node:getConfig 并传 quote: true；分组请用 estimateGroup。',
    parameters: toolParameters(quoteSchema),
  },
} satisfies Record<string, AgentToolDefinition>
