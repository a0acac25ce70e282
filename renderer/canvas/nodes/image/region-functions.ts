// i18n-ignore-file: agents read it
import { z } from 'zod'

/** What agents are told of the functions that paint a region of the picture anew. */
export const generateInpaintTool = {
  name: 'generateInpaint',
  description:
    '按已配置的模型、提示词和选区启动后台局部重绘（或已准备的扩图），结果写入此节点。仍有未完成任务时只继续取回已绑定的请求，不重新生成，也不需要模型或选区。generating 表示已开始，recovering 表示正在取回原任务；用 getGenerationStatus 查询，用 cancelInpaint 停止。新的生成会真实调用图片模型，须先获得用户授权。',
  parameters: z.object({}),
}

/**
 * The description presents this as a request only, so agents have to look up the outcome with
 * `getGenerationStatus`.
 */
export const cancelInpaintTool = {
  name: 'cancelInpaint',
  description:
    '请求停止正在运行的局部重绘。结果以 getGenerationStatus 为准；未确认期间保留已绑定的请求 ID 以便继续取回，不会删除已有图片。',
  parameters: z.object({}),
}

/**
 * Takes no arguments; its description makes inpaint mode a precondition.
 */
export const getInpaintConfigTool = {
  name: 'getInpaintConfig',
  description: '进入 editImageMarks 的 inpaint 模式后读取局部重绘配置与真实模型能力，仅查询不生成。',
  parameters: z.object({}),
}

/**
 * Only `modelId` is required. Both ids refuse an empty string, while prompt, size and ratio may be
 * empty or left out.
 */
export const setInpaintConfigTool = {
  name: 'setInpaintConfig',
  description:
    '设置局部重绘模型、提示词和输出参数，不发起生成。切换模型可能切换蒙版/框选模式并清空旧选区，设置后再用 editImageMarks 绘制。',
  parameters: z.object({
    providerId: z.string().min(1).optional(),
    modelId: z.string().min(1),
    prompt: z.string().optional(),
    size: z.string().optional(),
    ratio: z.string().optional(),
  }),
}
