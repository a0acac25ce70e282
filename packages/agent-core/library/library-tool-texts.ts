// i18n-ignore-file: what is said here is for models.
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import { MOST_REFERENCES } from './choose-references.ts'

/**
 * Shared by both tools' parameters. The default is only told to the model here; `readLibraryMedia`
 * is what turns a missing or unknown value into `all`.
 */
const media = { type: 'string', enum: ['all', 'image', 'video'], description: '媒体类型，默认 all' }

/**
 * The description writes its limits out by hand, so a change to `MOST_REFERENCES` or to the
 * default page size in `readLibraryQuery` must be made in the text too. `tool` wins when `model`
 * is given as well, and the `partial` and error fields it mentions come from a search of both
 * sources.
 */
export const searchTool: AgentToolDefinition = {
  name: 'searchInspirationLibrary',
  takesLong: true,
  effects: {
    readWhen: '没有设置 saveReference 和 saveReferences',
    writeWhen: '设置 saveReference 或 saveReferences 时把参考图写入工作区',
    requiresConfirmation: false,
  },
  description:
    '检索灵感库（档案库与创作精选）中的提示词及其参考图片、视频。不传 saveReference 和 saveReferences 时只读；传入其一则把选中的图片保存为新的项目文件，单次最多 6 张。source 为 all 时可能返回 partial: true 及 archiveError、showcaseError，此时必须向用户说明结果只覆盖了部分来源。本工具从不调用图片模型。',
  parameters: {
    type: 'object',
    properties: {
      media,
      query: { type: 'string', description: '主体、风格或镜头的简短关键词；用户要求精确查找时用原句' },
      tag: { type: 'string', description: '形如 维度:值 的标签，取自 getInspirationLibraryCatalog' },
      tool: { type: 'string', description: '按作品使用的工具或模型筛选' },
      model: { type: 'string', description: 'tool 的别名' },
      source: { type: 'string', enum: ['all', 'archive', 'showcase'], description: '来源，默认 all' },
      limit: { type: 'number', description: '每页条数，默认 5，最多 12' },
      offset: { type: 'number', description: '从第几条开始，默认 0' },
      outputDirectory: { type: 'string', description: '保存图片的项目文件夹；省略则存入“参考图片”' },
      saveReference: {
        anyOf: [{ type: 'boolean' }, { type: 'integer', minimum: 1, maximum: MOST_REFERENCES }],
        description: 'true 保存本页第一张图片，整数 N 保存前 N 张',
      },
      saveReferences: {
        type: 'array',
        items: { type: 'integer', minimum: 0 },
        minItems: 1,
        maxItems: MOST_REFERENCES,
        description: '要保存的图片序号：本页所有条目的图片依次从 0 编号。不能与 saveReference 同时传入',
      },
    },
    additionalProperties: false,
  },
}

/**
 * The tags it returns join the archive's own with the showcase's `theme:` values, and a search
 * takes either kind as its `tag`. The advice to read `total` for one medium holds because a search
 * counts all its matches, not just the page.
 */
export const catalogTool: AgentToolDefinition = {
  name: 'getInspirationLibraryCatalog',
  readOnly: true,
  overtakesWrites: true,
  description:
    '只读：列出灵感库的媒体类型、筛选标签和模型，标签的 value 可用作 searchInspirationLibrary 的 tag。stats 统计的是档案文件数；某类媒体的记录数请看带该 media 检索所得的 total。不生成任何内容，不改动画布。',
  parameters: { type: 'object', properties: { media }, additionalProperties: false },
}
