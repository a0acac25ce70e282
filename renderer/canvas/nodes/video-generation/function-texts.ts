// i18n-ignore-file: agents read it
import { z } from 'zod'
import { noLoneProvider } from '#renderer/canvas/node-kit/generation/generation-functions'

/** What agents are told of the node's own functions. */
const text = z.string().min(1)

export const getConfigTool = {
  name: 'getConfig',
  description:
    '读取此视频生成节点的当前配置、可选视频模型能力、每个模型的模式边界 modeGuide（每种模式要连入什么素材、当前素材是否满足）、通用比例及适合当前引用的模式，默认只读当前配置；仅在准备生成或用户明确询价时传 quote=true 获取当前积分报价，报价失败为 null；不含密钥；时长与分辨率须符合 durationResolutionMap。模型不支持的模式不要提供给用户，也不要用别的模式冒充；传 modelId 只返回该模型的完整能力；模型过多时其余模型只列 providerId、modelId、label 并带 modelsCompacted=true，需要详情时用 modelId 单独读取',
  parameters: z.object({ quote: z.boolean(), modelId: z.string() }).partial(),
}

export const setConfigTool = {
  name: 'setConfig',
  description:
    '修改此视频生成节点的模型、时长、分辨率、比例、模式、声音、预设声音 referenceVoices（常用取值来自 models[].referenceVoices，也可传其他有效 voice_id，最多 models[].maxReferenceVoices 个，文生视频不可用）、参考模式钉帧 pinnedFrames（{firstFrame?,lastFrame?}，值来自keyframeImages[].reference，可单独或同时设置，传空对象清除）、关键帧 keyframes（{reference,timestamp_s}，reference来自keyframeImages；最多models[].keyframes个，时间须在视频内部并对齐1/3秒，不能重复；可与首尾帧/图片参考组合）或附加项 parameters（键和取值来自 models[].controls，如 creativeMode、cameraFixed、rawPrompt，传 false 或空字符串表示关闭）；先用 getConfig 查询能力，modelId 取自模型列表，可附带 providerId；mode 使用 modeGuide 返回的原始字符串或数组，须是该模型支持的模式，可以先选模式再连素材，素材不满足时结果里的 referenceMismatch 会说明缺什么，补齐前不能生成；不修改提示词、不启动生成',
  parameters: z
    .object({
      providerId: text,
      modelId: text,
      duration: z.int(),
      resolution: text,
      ratio: text,
      mode: z.union([text, z.array(text).min(1)]),
      generateAudio: z.boolean(),
      parameters: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])),
      referenceVoices: z.array(text),
      keyframes: z.array(z.object({ reference: text, timestamp_s: z.number() })),
      pinnedFrames: z.object({ firstFrame: z.string(), lastFrame: z.string() }).partial(),
    })
    .partial()
    .refine(...noLoneProvider),
}

export const setSegmentsTool = {
  name: 'setSegments',
  description:
    '设置当前片段重拍节点的时间轴范围，不启动生成。草稿由原视频节点的 prepareSegmentRemake 创建；最多5段，每段4.1–30秒，不重叠且在原视频范围内；空数组清除选段。返回真实合计报价，报价失败为null。',
  parameters: z.object({
    ranges: z
      .array(z.object({ id: text.optional(), start: z.number().min(0), end: z.number().positive() }))
      .max(5),
  }),
}

export const setPromptTool = {
  name: 'setPrompt',
  description: '修改此节点的视频生成提示词，支持 {{ref 1}} 等参考标记；只修改提示词，不启动生成',
  parameters: z.object({ prompt: z.string() }),
}

export const generateVideoTool = {
  name: 'generateVideo',
  description:
    '启动此节点的后台视频生成；节点尚无输出时先核对本节点原任务，查询失败不提交新请求；找到原任务或仍有待取回任务时，只取回原结果，不重新下单。新生成使用当前提示词、模型、模式、时长、分辨率、比例和参考素材；立即返回已开始，用 getGenerationStatus 查询完成结果，cancelGeneration 请求停止。片段重拍草稿同样立即返回 {status:"generating"}，不弹积分确认框：调用即按 getConfig 的报价扣费；报价未就绪或已完成同一配置时直接返回，不开始。取消已开始的重拍用 cancelGeneration。取消本次 MCP 调用不会停止已经返回的重拍。',
  parameters: z.object({ expectedGroupPoints: z.number().positive().optional() }),
}
