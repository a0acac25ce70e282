// i18n-ignore-file: written for models
import { READS, type AgentToolDefinition } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'

/**
 * Added after the kept text, so a clipped string ends up longer than its bound: 24,000 characters
 * of node data become 24,007.
 */
export const CUT_MARK = '\n…[已截断]'

/**
 * The schema is closed: a property that isn't listed is not allowed. An argument newly read by an
 * execute method must therefore be added here as well, or agents can't properly send it. required
 * appears only when it names something, and the defaults describe a tool without arguments, such
 * as getAccountStatus.
 */
const tool = (
  name: string,
  description: string,
  properties: JsonRecord = {},
  required: string[] = [],
): AgentToolDefinition => ({
  name,
  description,
  parameters: {
    type: 'object',
    properties,
    ...(required.length > 0 && { required }),
    additionalProperties: false,
  },
})
/** Tools that answer from the stores, at once. */
const reading = (...parts: Parameters<typeof tool>): AgentToolDefinition => ({
  ...tool(...parts),
  ...READS,
  overtakesWrites: true,
})
/**
 * Marks a tool that reaches beyond the current project without calling it a read. createProject
 * and restoreTrash use it because they change stored data, so they must not get the flags that
 * reading adds.
 */
const crossing = (...parts: Parameters<typeof tool>) => ({ ...tool(...parts), crossesProjects: true })
/**
 * For reads that look beyond the current project. A tool that begins to change data must leave
 * this helper and reading, since both declare that it may overtake writes.
 */
const everywhere = (...parts: Parameters<typeof tool>) => ({ ...reading(...parts), crossesProjects: true })

/**
 * The length bound is written only when given: a call with 128 adds maxLength 128, and a call
 * without it leaves the text unbounded in the schema.
 */
const text = (description: string, maxLength?: number) => ({
  type: 'string',
  description,
  ...(maxLength && { maxLength }),
})
/**
 * The limit comes first here, unlike in text, and an empty string is ruled out. It also serves for
 * values that aren't ids: id(40) is what holds a new project's name to 1 to 40 characters.
 */
const id = (maxLength: number, description?: string) => ({
  type: 'string',
  minLength: 1,
  maxLength,
  ...(description && { description }),
})
/**
 * Bounds are copied into the schema as they stand. Where an upper limit appears only in the
 * description, as for listCharacters, the code enforces it by clamping: asking for 500 gives 200
 * and no error.
 */
const integer = (description: string, bounds = {}) => ({ type: 'integer', description, ...bounds })
/**
 * The default can be told only in the description, so it has to agree with the test in the execute
 * method. includeCanvases is compared with true and so defaults to false; includeNodeData is
 * compared with false and so defaults to true.
 */
const flag = (description: string) => ({ type: 'boolean', description })

/**
 * Only action is required for every call; what else is needed depends on the action. The exported
 * definition below adds the rule for target, and the handlers in workspace-files-tool.ts check
 * path and content. The enum must match those handlers: list has its own branch, and the other
 * eight names are keys of the actions table. A name added only here is answered with the
 * "unsupported" failure.
 */
const workspaceFiles = tool(
  'workspaceFiles',
  [
    '操作当前项目的文件，不需要打开画布页面。',
    'list 分页列出目录下所有层级的条目（path、type、size、revision、displayName、originalName、tags、nameRevision、tagRevision），hasMore 为 true 时用 nextOffset 继续。',
    'readText 分页读取 UTF-8 文本，每页最多 200000 字节；writeText 最多写入 200KB，默认覆盖。',
    'readBinary 和 writeBinary 用 base64 传输最多 20MB 的媒体；writeBinary 默认只新建，exclusive 为 false 时才覆盖。',
    'copy 复制单个普通文件，不需要 base64；mkdir、rename 和 remove 对文件夹按前缀操作。重命名或复制 Markdown 文件会保持其中图片和附件链接的目标。',
    'assets/ 下的节点内部文件可以读取和复制，但那里只能写入新文件，已有文件请通过节点工具编辑。画布或文档正在使用的文件会被拒绝，并提示应使用的工具。',
    '画布请用画布工具编辑、重命名和删除，用 duplicateCanvas 复制；已打开的文档请用文档工具修改。',
  ].join(''),
  {
    action: {
      type: 'string',
      enum: [
        'list',
        'readText',
        'writeText',
        'readBinary',
        'writeBinary',
        'mkdir',
        'copy',
        'rename',
        'remove',
      ],
    },
    path: text('项目内的相对路径；list 时是目录，省略表示项目根目录。'),
    target: text('copy 和 rename 必填：新路径。copy 不会覆盖已有文件。'),
    limit: { type: 'number', description: 'list 每页条数，默认 50，最多 500。' },
    offset: integer('list 的条目偏移或 readText 的字节偏移；用上一页的 nextOffset 继续。', { minimum: 0 }),
    maxBytes: integer('readText 每页的原始字节数。', { minimum: 1000, maximum: 200_000 }),
    content: text('writeText 必填：文本内容。'),
    mime: text('内容类型；writeText 默认 text/plain，writeBinary 默认 application/octet-stream。'),
    base64: text('writeBinary 必填：文件内容。'),
    exclusive: flag(
      'true 只新建，路径已存在则失败；false 覆盖普通文件。writeText 默认 false，writeBinary 默认 true。',
    ),
  },
  ['action'],
)

/** Some model vendors refuse a schema with `anyOf` or its kin at the top. */
export const WORKSPACE_FILES_TOOL: AgentToolDefinition = {
  ...workspaceFiles,
  overtakesWrites: ['list', 'readText'],
  effects: {
    readWhen: 'action 为 list、readText 或 readBinary',
    writeWhen: 'action 为 writeText、writeBinary、mkdir、copy、rename 或 remove',
    requiresConfirmation: true,
  },
  parameters: {
    ...workspaceFiles.parameters,
    if: { properties: { action: { enum: ['copy', 'rename'] } }, required: ['action'] },
    then: { required: ['target'] },
  },
}

/**
 * catalog-tools.ts and store-tools.ts spread these definitions next to an execute method. The
 * helper chosen decides the flags: reading for the current project, everywhere for reads across
 * projects, crossing for changes. assetMetadata sets its own, because listTags reads while its
 * other actions write. Numbers in the descriptions repeat limits kept in code, such as 160 nodes,
 * 50 and 200 for paging, or 20 and 50 for history, so a change to one needs the other.
 */
export const PROJECT_TOOL_TEXTS = {
  listWorkspaceProjects: everywhere(
    'listWorkspaceProjects',
    '只读列出此设备当前Quorvex账号的全部项目及每个项目里的画布数量。用于同一 Agent 会话查看其他项目，不需要切换当前项目；写操作仍只能作用于当前项目。',
    { includeCanvases: flag('是否同时列出每个项目的画布名称和路径；默认 false。') },
  ),
  listProjectCanvases: everywhere(
    'listProjectCanvases',
    '只读列出一个已存在项目里的画布，返回画布路径、名称、节点数、连线数和修订号。可读取其他项目，不会切换当前画布；修改画布仍须先打开对应项目和画布。',
    { projectId: id(128, 'listWorkspaceProjects 返回的项目 id。') },
    ['projectId'],
  ),
  readProjectCanvas: everywhere(
    'readProjectCanvas',
    '只读读取任意设备上的项目中的一张画布结构和节点内容，用于同一会话理解其他画布或项目。只接受该项目内已识别为画布的 JSON；不会切换、保存或修改画布。默认最多返回 160 个节点，较多时用 nodeIds 精确读取。',
    {
      projectId: id(128),
      canvasId: id(500, 'listProjectCanvases 返回的画布路径。'),
      nodeIds: { type: 'array', items: id(256), maxItems: 160, uniqueItems: true },
      includeNodeData: flag('是否包含节点的提示词、模型、参数和输出引用；默认 true。'),
    },
    ['projectId', 'canvasId'],
  ),
  listCharacters: everywhere(
    'listCharacters',
    '只读列出当前账号在所有项目里保存的角色，最新的在前。每项有 id、name、projectId、projectName 和已保存的角色字段，长文本会被截短。可按 projectId 过滤（认不出的 id 会被忽略并列出所有项目），也可按名称 query 过滤。不打开项目，不修改角色库。',
    {
      projectId: text('只看保存在这个项目里的角色；id 来自 listWorkspaceProjects。', 128),
      query: text('在角色名称中查找的文字，不区分大小写。', 200),
      limit: integer('返回条数，默认 50，最多 200。'),
      offset: integer('下一页的偏移，默认 0。', { minimum: 0 }),
    },
  ),
  listGenerationHistory: reading(
    'listGenerationHistory',
    '只读返回当前账号在当前项目的生成历史，最新的在前：任务编号、类型、状态、模型、提示词（截短）、积分、错误摘要、已保存的结果路径和所属节点。可按 kind（image 或 video）、模型和创建时间范围过滤。不启动、不重试、不取消任务。',
    {
      page: integer('页码，从 1 开始。', { minimum: 1 }),
      limit: integer('每页条数，默认 20，最多 50。'),
      kind: { ...text('只看图片或只看视频任务。'), enum: ['image', 'video'] },
      model: text('完整的模型 ID。', 128),
      from: text('创建时间不早于这个 ISO 时间。', 40),
      to: text('创建时间早于这个 ISO 时间。', 40),
    },
  ),
  listPendingGenerations: reading(
    'listPendingGenerations',
    '只读列出当前项目里未结束的生成任务：提交中、排队、生成中、待确认或保存中。每项有任务编号、类型、状态、模型、创建时间和所属节点。数据来自应用的任务记录，不需要打开画布页面，画布已关闭的任务也能读到。取回结果用节点的 getGenerationStatus；本工具不重试也不取消。',
    { limit: integer('最多返回条数，默认 50，最多 100。') },
  ),
  getAccountStatus: reading(
    'getAccountStatus',
    '只读返回账号状态：是否已登录、登录是否过期、在线服务最近报告的积分余额，以及现在能否发起图片、视频和文本生成（应用读到模型设置前不返回这几项）。不返回邮箱、名称、令牌和地址。',
  ),
  listTrash: everywhere(
    'listTrash',
    '只读列出当前账号在应用回收站里保留的文件，最新的在前：id、项目、原路径、类型和删除时间。恢复请用 restoreTrash；这里不能清除任何内容。',
    { limit: integer('每页条数，默认 50，最多 200。'), offset: integer('下一页的偏移。', { minimum: 0 }) },
  ),
  assetMetadata: {
    ...tool(
      'assetMetadata',
      '读取并修改当前项目里工作区素材的显示名称和标签。listTags 返回标签目录（id、label）；rename 需要 path、displayName 和 workspaceFiles list 返回的该素材 nameRevision；setTags 需要 path 和 tags（来自 listTags 的标签 ID 或名称，会替换该素材已有的标签），可附带 workspaceFiles list 返回的 tagRevision。素材已被修改时返回冲突，重新读取 list 后再试。只改元数据，文件内容不变，这里不能新建或删除标签定义。',
      {
        action: { type: 'string', enum: ['listTags', 'rename', 'setTags'] },
        path: text('工作区内的素材相对路径，rename 和 setTags 使用。'),
        displayName: text('rename 的新显示名称。', 200),
        nameRevision: text('rename 必填：workspaceFiles list 返回的该素材 nameRevision。'),
        tags: {
          type: 'array',
          items: { type: 'string', maxLength: 80 },
          maxItems: 50,
          description: 'setTags 使用：完整的标签列表（标签 ID 或名称），空数组表示清除标签。',
        },
        tagRevision: text(
          'setTags 使用：workspaceFiles list 返回的该素材 tagRevision；没有标签的素材传 ""。',
        ),
        revision: text('可选：workspaceFiles list 返回的文件 revision，默认用当前版本。'),
      },
      ['action'],
    ),
    overtakesWrites: ['listTags'],
    effects: {
      readWhen: 'action 为 listTags',
      writeWhen: 'action 为 rename 或 setTags',
      requiresConfirmation: false,
    },
  },
  createProject: crossing(
    'createProject',
    '新建一个项目并返回 id 和名称，不切换当前项目；需要进入时再用 switchProject。名称 1 到 40 个字符。',
    { name: id(40) },
    ['name'],
  ),
  restoreTrash: crossing(
    'restoreTrash',
    '把回收站里的一项恢复到原项目并返回路径；原路径已有文件时另起名字，不覆盖。id 来自 listTrash。',
    { id: id(128) },
    ['id'],
  ),
}
