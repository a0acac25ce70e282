// i18n-ignore-file: models read it
import { z } from 'zod'
import { textNodeBackgrounds } from './text-styles.ts'

const name = z.string().min(1)

/** What agents are told of a text node's functions. */
export const textFunctions = {
  createStoryboard: {
    description:
      '从此文本节点的正文创建一张分镜表，识别的分镜表直接导入，剧本保留为来源，也可用 shots 直接给出镜头文本。返回 storyboardNodeId 和 shotIds，不提交生成。',
    parameters: z.strictObject({
      shots: z.array(z.string().trim().min(1).max(20_000)).min(1).max(200).optional(),
      ratio: name.optional(),
    }),
  },
  getText: {
    description: '分页读取此文本节点的当前真实正文，返回项目正文文件路径和下一段偏移；不调用模型。',
    parameters: z.strictObject({
      offset: z.int().min(0).default(0),
      limit: z.int().min(1).max(16_000).default(1000),
    }),
  },
  setText: {
    description:
      '修改此节点的文本输出；可传入 getText 读取的完整 expectedText，正文已被其他编辑修改时拒绝覆盖并保留现有内容。',
    parameters: z.strictObject({ text: z.string(), expectedText: z.string().optional() }),
  },
  getConfig: {
    description: '读取文本节点当前模型、提示词与真实可选文本模型，不调用模型。',
    parameters: z.strictObject({}),
  },
  setConfig: {
    description: '设置文本节点模型和提示词，模型必须来自 getConfig 的实时目录；不发起生成。',
    parameters: z
      .strictObject({ providerId: name.optional(), modelId: name.optional(), prompt: z.string().optional() })
      .refine(({ providerId, modelId }) => !providerId || !!modelId, '模型和提供者必须同时提供'),
  },
  generateText: {
    description:
      '按此文本节点已保存模型、提示词与参考开始后台文本生成，会调用文本模型；用 getGenerationStatus 查看结果，cancelGeneration 请求停止。不调用图片或视频模型。',
    parameters: z.strictObject({}),
  },
  reloadText: {
    description:
      '重新读取此文本节点的磁盘正文。expectedText 必须等于刚读到的当前正文，避免覆盖用户新修改；仅在明确需要放弃未保存正文时调用。',
    parameters: z.strictObject({ expectedText: z.string() }),
  },
  setTextEditor: {
    description:
      '打开或关闭此文本节点的正文编辑窗口，可设置 fullscreen；复用界面编辑/全屏按钮，保留正文和保存机制，不调用模型。',
    parameters: z.strictObject({ open: z.boolean(), fullscreen: z.boolean().optional() }),
  },
  setTextStyle: {
    description:
      '设置文本节点背景色，与节点工具栏的背景色选项一致；background 传空字符串表示无背景。只修改显示样式，不改正文。',
    parameters: z.strictObject({
      background: z.enum(textNodeBackgrounds, '请使用文本节点背景色选项中的颜色'),
    }),
  },
}
