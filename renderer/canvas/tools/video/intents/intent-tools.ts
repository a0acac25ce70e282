// i18n-ignore-file: agents read it
import { z } from 'zod'

/**
 * Refuses an empty string, but lets blanks through.
 */
const text = z.string().min(1)

/**
 * The intents lack the `video:` prefix that the ids in `videoIntents` have. Retaking a segment
 * isn't among them, as it has its own tool below. A prompt is trimmed before its length is
 * checked, so one of blanks alone is refused and doesn't count as omitted.
 */
export const prepareVideoEditTool = {
  name: 'prepareVideoEdit',
  description:
    '从当前视频准备元素替换、主体消除、去字幕、背景编辑、人物编辑或编辑视频节点，并连接原视频和可选参考图片或音频。不打开对话框，不开始生成，也不裁时间段。intent 取 replace-element、remove-subject、remove-subtitles、edit-background、edit-person、edit。prompt 是具体编辑要求；去字幕可省略并沿用界面预填句。modelId 取自 listGenerationModels 或视频生成节点 getConfig 里 mode 含 edit 的模型，可附带 providerId，这里会按原片和附加素材再校验。duration、resolution 省略时用该模型的编辑默认值。references 填画布上已有图片或音频的 nodeId 与输出 handle。返回 nodeId。用户确认费用后，在新节点 generateVideo。按时间段重拍用 prepareSegmentRemake，不要用本函数。',
  parameters: z.object({
    intent: z.enum([
      'replace-element',
      'remove-subject',
      'remove-subtitles',
      'edit-background',
      'edit-person',
      'edit',
    ]),
    prompt: z.string().trim().min(1).max(10_000).optional(),
    providerId: text.optional(),
    modelId: text,
    duration: z.number().optional(),
    resolution: text.optional(),
    references: z
      .array(z.object({ nodeId: text, handle: text }))
      .max(32)
      .optional(),
  }),
}

/**
 * Takes no arguments: the source is the current video, and the segments are set later on the node
 * whose id it returns.
 */
export const prepareSegmentRemakeTool = {
  name: 'prepareSegmentRemake',
  description:
    '从当前视频创建片段重拍节点并连接原视频。不弹确认框，不开始生成，时间轴为空。原视频至少 4 秒，且 Seedance 2.5 视频编辑可用。返回 nodeId。接着在新节点 setSegments，用 getConfig 看报价；用户确认费用后再 generateVideo。该调用会立即按报价扣费，不再弹窗。',
  parameters: z.object({}),
}
