// i18n-ignore-file: agents read it
import { z } from 'zod'
import { noLoneProvider } from '#renderer/canvas/node-kit/generation/generation-functions'

/** What agents are told of the node's own functions. */
const text = z.string().min(1)

/**
 * Both fields are optional, so a call without arguments is valid. The description tells agents
 * that a price is fetched only with `quote=true`, and that `modelId` narrows the answer to one
 * model.
 */
export const getConfigTool = {
  name: 'getConfig',
  description:
    '读取此图片生成节点的当前模型、分辨率、比例及可选图片模型能力，默认只读当前配置；仅在准备生成或用户明确询价时传 quote=true 获取当前积分报价，报价失败为 null；不含密钥；分辨率和比例只使用模型目录列出的值；传 modelId 只返回该模型的完整能力；模型过多时其余模型只列 providerId、modelId、label 并带 modelsCompacted=true，需要详情时用 modelId 单独读取',
  parameters: z.object({ quote: z.boolean(), modelId: z.string() }).partial(),
}

/**
 * Fields built on `text` refuse an empty string, while quality, input fidelity and prompt
 * optimization accept one, as it hands the choice back to the model. The count is capped at 17
 * here; `configRefusal` compares it with the model's own maximum.
 */
export const setConfigTool = {
  name: 'setConfig',
  description:
    '修改此图片生成节点的模型、分辨率、比例、输出格式、背景、质量、输入保真度、张数、图层拆分或提示词优化；先用 getConfig 查询可选能力，modelId 取自模型列表，可附带 providerId；不修改提示词、不启动生成',
  parameters: z
    .object({
      providerId: text,
      modelId: text,
      size: text,
      ratio: text,
      format: text,
      background: z.enum(['opaque', 'transparent']),
      quality: z.string(),
      inputFidelity: z.string(),
      optimizePrompt: z.string(),
      count: z.int().min(1).max(17),
      layerDecomposition: z.boolean(),
    })
    .partial()
    .refine(...noLoneProvider),
}

/**
 * When `target` is left out, parsing fills in 'generate'. An empty prompt is accepted.
 */
export const setPromptTool = {
  name: 'setPrompt',
  description:
    '修改此节点的图片提示词，支持 {{ref 1}} 等参考标记；target=generate 修改普通生图提示词，target=inpaint 修改局部重绘提示词；只修改提示词，不启动生成',
  parameters: z.object({ prompt: z.string(), target: z.enum(['generate', 'inpaint']).default('generate') }),
}

/**
 * The amount may be left out, but zero and negative values are refused.
 */
export const generateImageTool = {
  name: 'generateImage',
  description:
    '启动此节点的后台图片生成；节点尚无输出时先核对本节点原任务，查询失败不提交新请求；找到原任务或仍有待取回任务时，只取回原结果，不重新下单。新生成使用当前提示词、模型、分辨率、比例和参考图片；立即返回已开始，用 getGenerationStatus 查询完成结果，cancelGeneration 请求停止',
  parameters: z.object({ expectedGroupPoints: z.number().positive().optional() }),
}
