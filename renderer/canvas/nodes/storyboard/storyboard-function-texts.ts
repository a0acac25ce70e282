// i18n-ignore-file: models read it
import { z } from 'zod'
import {
  LONGEST_SHOT_SECONDS,
  storyboardAssetKinds,
  storyboardColumnLimit,
  storyboardColumnTypes,
  storyboardShotLimit,
  storyboardTextFields,
  storyboardTextLimit,
} from '#creative-core/storyboard/storyboard-document'
import { importFormats } from '#creative-core/storyboard/storyboard-import'

const id = z.string().min(1).max(200)
const revision = id.optional()
const ids = z.array(id).max(storyboardShotLimit).optional()
const text = z.string().max(storyboardTextLimit)
const model = text.describe('listGenerationModels 返回的模型 id；空字符串表示默认模型')
const longText = z.string().max(10_000_000)
const seconds = z.number().positive().max(LONGEST_SHOT_SECONDS)
const mode = z.enum(['append', 'replace']).default('append')
const references = z
  .array(z.strictObject({ nodeId: id, handle: id.optional(), role: z.enum(storyboardAssetKinds) }))
  .max(120)
const shotFields = z
  .strictObject({
    durationSeconds: seconds,
    ...Object.fromEntries(storyboardTextFields.map(field => [field, text])),
    references,
    custom: z.record(id, z.union([text, z.number()])),
  })
  .partial()
const shot = shotFields.extend({ id: id.optional() })
const operation = z.discriminatedUnion('op', [
  z.strictObject({ op: z.literal('insert'), before: id.optional(), shot }),
  z.strictObject({ op: z.literal('update'), id, changes: shotFields }),
  z.strictObject({ op: z.literal('move'), id, before: id.optional() }),
  z.strictObject({ op: z.literal('delete'), id }),
])
const settings = z
  .strictObject({
    title: text,
    episode: z.int().positive(),
    screenplay: longText,
    ratio: z.string().regex(/^\d+(\.\d+)?:\d+(\.\d+)?$/),
    duration: seconds,
    route: z.enum(['direct', 'keyframe']),
    imageModel: model,
    videoModel: model,
    imageTemplate: text,
    videoTemplate: text,
  })
  .partial()
const column = z.strictObject({
  id,
  label: text,
  type: z.enum(storyboardColumnTypes),
  options: z.array(text).max(100),
})
const none = z.strictObject({})

/** What agents are told of a storyboard's functions. */
export const storyboardFunctions = {
  getStoryboard: {
    description:
      '读取分镜表、版本号、镜头、片段、参考素材和各镜生成节点的状态。镜头的 finalImagePrompt、finalVideoPrompt 和视频单元的 finalPrompt 是只读的绑定节点状态（nodeId、当前提示词 text、是否在节点上修改 edited）；未绑定时为 null。',
    parameters: none,
  },
  listStoryboards: { description: '列出当前画布中的全部分镜表、集数、镜头数和完成情况。', parameters: none },
  setShots: {
    description:
      '替换分镜镜头，用于按用户要求起草或重写整张表。分镜表归用户审定：写完请说明起草依据和拿不准的地方。读取 getStoryboard 的 revision 可保护期间的用户修改，解除绑定时保留原生成节点和文件。',
    parameters: z.strictObject({ revision, shots: z.array(shot).max(storyboardShotLimit) }),
  },
  updateShots: {
    description:
      '按稳定镜头 ID 插入、修改、删除或移动镜头。before 省略时放在末尾。提交读到的 revision 可检查并行修改。',
    parameters: z.strictObject({ revision, operations: z.array(operation).min(1).max(200) }),
  },
  updateStoryboardSettings: {
    description:
      '更新分镜的标题、集数、剧本、画幅、视频路线和新节点默认模型。支持模板中的 {description}、{dialogue}、{durationSeconds} 等字段。',
    parameters: z.strictObject({ revision, settings }),
  },
  setStoryboardColumns: {
    description: '保存自定义列、列顺序和隐藏列，自定义列支持文本、数字和选项。',
    parameters: z.strictObject({
      revision,
      columns: z.array(column).max(storyboardColumnLimit),
      fieldOrder: ids,
      hiddenFields: ids,
    }),
  },
  bindStoryboardReferences: {
    description: '给选中的镜头绑定画布素材及其用途。省略 shotIds 时修改整表参考。',
    parameters: z.strictObject({ revision, references, shotIds: ids, mode }),
  },
  matchStoryboardAssets: {
    description: '按镜头资产标记匹配画布上的同名或同编号素材，返回待补充标记。',
    parameters: z.strictObject({ revision, shotIds: ids }),
  },
  materializeShots: {
    description:
      '为镜头创建或同步生成节点，按表格内容预填提示词和参考素材，不调用生成模型。返回的 nodes 说明每个节点是哪些镜号（shots，从 1 起）的图片还是视频。kind=video 会为首帧路线补齐分镜图节点。overwrite=true 可明确覆盖节点上的手动提示词。要生成时，在各生成节点上按通常的报价确认流程逐个提交。',
    parameters: z.strictObject({
      revision,
      shotIds: ids,
      kind: z.enum(['image', 'video', 'both']).default('video'),
      overwrite: z.boolean().default(false),
    }),
  },
  importStoryboard: {
    description:
      '导入 Markdown 分镜表、分层表、CSV、编号列表或剧本文本。append 追加，replace 替换旧镜头。解析不调用模型。',
    parameters: z.strictObject({
      revision,
      mode,
      text: longText,
      format: z.enum(importFormats).default('auto'),
    }),
  },
  exportStoryboard: {
    description: '导出当前镜头表为 Markdown 或 CSV 文本。',
    parameters: z.strictObject({ format: z.enum(['markdown', 'csv']) }),
  },
  sendStoryboardToClipEdit: {
    description:
      '把已完成的视频按镜头顺序接进一个新的剪辑节点，返回未完成的镜号。修剪、取舍和导出由用户在剪辑节点里决定。',
    parameters: none,
  },
  copyStoryboardToNextEpisode: {
    description: '创建下一集的空分镜表，带上当前设置、列和整表参考。',
    parameters: none,
  },
}

/** For whoever has rewritten these shots. */
export const oldPromptsInstruction = (numbers: readonly number[]) =>
  `镜头 ${numbers.join('、')} 的画面描述已改，但仍有为原描述手写的提示词。生成前请核对并改写：镜头的 imagePrompt、videoPrompt，或生成节点上 edited 为 true 的提示词。`
