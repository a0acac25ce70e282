// i18n-ignore-file: what is said here is for models.
import type { CanvasToolName } from './canvas-schemas.ts'
import type { ToolTraits } from './tool-definition.ts'

/**
 * Ends the description of the five canvas reads, whose schemas all take a `cursor`. A tool without
 * one must not carry this text, since its strict schema would refuse the follow-up call. For
 * example, a `getCanvasEdges` reply with `hasMore` is continued by repeating the same `nodeIds`,
 * `direction` and `limit` with `nextCursor` as the `cursor`. The text enforces nothing by itself,
 * and `nodeTools` names the same 64 KiB when it exempts itself, so a new size has to be written in
 * both places.
 */
const PAGED =
  '单次返回不超过 64 KiB；hasMore 为 true 时保持其他参数不变，只把 cursor 换成 nextCursor 继续读取；cursor 失效时重新查询。'
/**
 * Promises the model that a failed batch has changed nothing, so it can correct the bad item and
 * send the whole batch again without doing part of the work twice: ten moves with one unknown node
 * move none. The schemas check only the shape and size of a batch, not whether its ids exist, so
 * the code that carries out the operation has to check every item before it changes the first.
 * `copyNodes` takes a batch too, but its text goes without this promise.
 */
const ALL_OR_NOTHING = '整批校验，任一项不合法则全部不执行。'
/**
 * Used by `duplicateCanvas`, `renameCanvas` and `moveCanvas`, whose schemas accept both a missing
 * and an empty `canvasId`; the two have to mean the same to whatever carries them out. It does not
 * fit `getCanvas`, which is described as ignoring an id other than the open canvas and reporting
 * the mismatch, nor `switchCanvas` and `deleteCanvas`, which require an id.
 */
const WHICH_CANVAS = 'canvasId 省略或留空表示当前画布，未知的 canvasId 会失败。'

/**
 * The order matters: label and description are both strings, so swapping them still compiles, and
 * the model would then be given the label, as `CANVAS_TOOLS` takes the second element. Traits are
 * spread last there and win over what is derived from the tool's group. `addCanvas` starts with a
 * false `needsNoCanvas` and its trait makes it true; `getDocument` already has true as a panel
 * tool and gains `readOnly`. Without traits the derived values stand.
 */
type Told = [label: string, description: string, traits?: ToolTraits]

/** What each operation is called, and what the model is promised of it. */
export const canvasToolTexts: Record<CanvasToolName, Told> = {
  getCanvas: [
    '画布概览',
    `读取当前画布的概览：id、节点数、连线数、选中节点数、viewport、view（工具栏开关）和 history（canUndo、canRedo），不返回全部节点、连线或函数。include 可加 canvases（画布列表）、nodeTypes（availableNodeTypes）和 folders（画布文件夹），前两项共用 cursor 与 limit 分页。传入的 canvasId 不是当前画布时会被忽略，结果带 canvasIdMismatch 和 requestedCanvasId。画布内容只能通过画布工具读取和修改，不要直接读写画布文件。${PAGED}`,
  ],
  findCanvasNodes: [
    '查找画布节点',
    `按 query（节点 id 或完整名称）、types、selectedOnly、parentIds 筛选当前画布的节点，不带条件则分页列出全部。parentIds 为 [null] 表示顶层节点，为分组 id 表示其直接子节点，加 includeDescendants 则包含所有后代。返回简要 nodes（名称预览最多 512 字符，不含正文和函数定义）与 totalNodes（画布节点总数，不是命中数）。单次最多扫描 2000 个节点，空页也可能 hasMore；selectedOnly 以读取每一页时的选择为准。${PAGED}`,
  ],
  getCanvasNodes: [
    '读取节点详情',
    `读取最多 20 个已知节点（重复 id 只算一次）。fields 中 position 为绝对坐标；geometry 给出 parentId、relativePosition、width、height 及能否移动和删除；ports 即 data.handles；dataKeys 只取 data 的指定属性。path 读取某个字段内的嵌套值，如 ["data","promptModel"]，结果在 value 中：数组和对象用 valueOffset、valueLimit 分页，文本用 textOffset、textLimit（字符）分页。被截断的内容列在各节点的 truncated 中（path、total、nextOffset），沿该 path 继续读取。${PAGED}`,
  ],
  getCanvasEdges: [
    '读取画布连线',
    `分页读取与 nodeIds 在 direction 方向上相连的连线，省略 nodeIds 则读取全部。返回 edges 与 totalEdges（画布连线总数，不是命中数）。单次最多扫描 2000 条，空页也可能 hasMore。${PAGED}`,
  ],
  getNodeTools: [
    '查询节点函数',
    `列出指定节点实际注册的函数（重复 id 只算一次），names 可按完整函数名（node: 加名称）筛选。返回 nodeTools，每项含 nodeId、name、description 和完整的 parameters；单项超出返回上限时明确报错。调用 nodeTools 之前先用它查询。${PAGED}`,
  ],

  duplicateCanvas: [
    '复制画布',
    `把画布复制到 target（项目内以 .json 结尾的相对路径），不覆盖已有文件。节点正文、模型和节点状态是独立副本，分组、连线和布局保留；已有媒体仍引用原文件，正文中的相对链接仍指向原目标。不提交生成，不切换当前画布，不改动系统剪贴板。${WHICH_CANVAS}`,
  ],
  addCanvas: [
    '新增画布',
    '在当前项目新建空画布并切换过去，不覆盖已有文件。name 不含 .json，省略时取第一个未被占用的“画布+数字”。返回新画布的状态，本轮后续操作都作用于它。',
    { needsNoCanvas: true },
  ],
  switchCanvas: [
    '切换画布',
    '等待当前改动保存后切换到指定画布并返回其概览，本轮后续操作都作用于它。canvasId 取自 getCanvas 的 canvases 列表。',
    { needsNoCanvas: true },
  ],
  renameCanvas: [
    '重命名画布',
    `重命名画布及其文件，不覆盖已有文件；name 不含 .json。返回当前画布的概览。${WHICH_CANVAS}`,
  ],
  createCanvasFolder: [
    '新建画布文件夹',
    '在当前项目新建画布文件夹，可用 / 表示多级。顶层的 agent、assets、settings、skills 是保留目录，不能使用。',
  ],
  moveCanvas: [
    '移动画布到文件夹',
    `把画布文件移到 folder 并更新其保存路径，folder 为空字符串表示项目根目录；不覆盖同名文件。返回当前画布的状态。${WHICH_CANVAS}`,
  ],
  deleteCanvas: [
    '删除画布',
    '删除指定画布及只有它使用的素材，仍被其他画布或 Markdown 文档引用的素材会保留；至少保留一张画布；删除的内容进入系统回收站。仅在用户明确要求时使用。',
  ],
  createAssetFolder: [
    '新建素材文件夹',
    '在素材库新建文件夹，可用 / 表示多级；顶层的 agent、assets、settings、skills 是保留目录，不能使用。已有素材和画布保持不变。',
  ],

  addNode: [
    '新增节点',
    '在 position（画布绝对坐标）新增一个节点，省略时放到视图中的空位；返回其信息和将占的 size，排列时据此留出间距。type 取自 getCanvas 的 availableNodeTypes；之后用 getNodeTools 查询它的函数。',
  ],
  deleteNodes: [
    '删除节点',
    `删除节点及其连线，父节点和子节点可放在同一批。返回 removedEdgeCount、最多 100 个 removedEdgeIds 和 truncated（只表示回执被截断）。${ALL_OR_NOTHING}`,
  ],
  moveNodes: ['移动节点', `把节点移到画布绝对坐标，组内节点同样如此，分组归属不变。${ALL_OR_NOTHING}`],
  renameNodes: ['重命名节点', `修改节点的显示名称。${ALL_OR_NOTHING}`],
  connectNodes: [
    '连接节点',
    `把输出端口连到输入端口，遵守画布和节点的连接规则。先用 getCanvasNodes 的 ports 字段读取端口。${ALL_OR_NOTHING}`,
  ],
  deleteEdges: ['删除连线', `删除指定连线。${ALL_OR_NOTHING}`],
  selectNodes: ['选择节点', '选中指定节点；空列表表示取消节点选择。'],
  duplicateNodes: [
    '创建节点副本',
    `按节点的复制流程创建副本（分组连同其内容），不重新生成媒体。withEdges 为 true 时一并复制组内连线和输入连线。返回原 id 到新 id 的映射。${ALL_OR_NOTHING}`,
  ],
  groupNodes: [
    '打组',
    `把节点放入一个新分组（传入的分组连同其全部子节点），绝对位置、内容和连线不变。返回 groupId 和组内节点 id。${ALL_OR_NOTHING}`,
  ],
  ungroupNodes: [
    '解组',
    `只移除 canvasGroup 分组框，子节点按绝对位置回到上一级分组，不删除组内任何节点。${ALL_OR_NOTHING}`,
  ],
  mergeGroups: [
    '合并分组',
    `把多个分组合并到第一个分组（其 id 不变），其余分组的子节点按绝对位置移入。${ALL_OR_NOTHING}`,
  ],
  reparentNodes: [
    '调整分组归属',
    `把节点或子分组移入 parentId 分组，null 表示移到顶层；绝对位置不变，不允许循环嵌套。${ALL_OR_NOTHING}`,
  ],
  resizeGroups: [
    '调整分组尺寸',
    `设置 canvasGroup 分组框的宽高，给出 position 时同时设置其绝对位置；子节点的绝对位置不变，媒体不缩放。${ALL_OR_NOTHING}`,
  ],
  arrangeNodes: [
    '排列选中节点',
    `只排列指定节点（横排、竖排或网格），方式与界面排列选中节点相同，所在分组随之适配；分组归属和连线不变。${ALL_OR_NOTHING}`,
  ],
  arrangeCanvas: [
    '整理画布',
    '按实际尺寸和连线把所有顶层节点从左到右排开并适应视图；子节点的相对位置以及内容、连线、选择都不变，不触发生成。节点尺寸尚未就绪或有节点不可移动时拒绝。返回 arrangedCount、最多 100 个 arrangedNodeIds、truncated（只表示回执被截断）和 viewport。',
  ],

  fitCanvas: [
    '适应画布',
    '让视口适应指定节点，省略 nodeIds 则适应全部节点。返回 fitted、viewport、nodeCount；传了 nodeIds 时另有最多 100 个 nodeIds 和 truncated（只表示回执被截断）。',
  ],
  setCanvasView: [
    '设置画布视图',
    '设置平移和缩放（viewport），以及网格吸附、连线显示、小地图、素材库、抓手模式的开关；未传的项保持不变，不改动媒体。',
  ],
  undoCanvas: [
    '撤销画布操作',
    '撤销智能体最近一次结构改动（分组、移动、尺寸、名称、增删节点和连线），不撤销用户的操作、媒体生成、节点正文或外部文件；没有可撤销的操作时明确报错。',
  ],
  redoCanvas: ['重做画布操作', '重做智能体最近一次被撤销的结构改动。'],
  copyNodes: [
    '复制节点到剪贴板',
    '把节点（分组连同其内容）及其内部连线复制为画布剪贴板数据，返回供 pasteNodes 使用的 command；仅当 writeSystemClipboard 为 true 时才写入系统剪贴板。可粘贴到同一项目的其他画布；不复制媒体文件。',
  ],
  pasteNodes: [
    '粘贴节点',
    '在 position 粘贴 copyNodes 返回的 command（形如 quorvex:paste-node:…）；省略或留空则读取系统剪贴板，没有剪贴板权限时明确报错。分组结构和内部连线保留。',
  ],
  importCanvasAssets: [
    '导入工作区素材',
    '把项目中已有的图片、视频、音频或文本文件放到画布的 position 处，文本中的相对链接仍指向原目标。项目之外的文件须先导入项目。',
  ],
  estimateGroup: [
    '分组整体询价',
    '与分组“整组生成”的确认逻辑相同：列出 canvasGroup（含嵌套分组）内所有图片和视频生成节点，按各自当前设置通过 node:getConfig 读取报价并求和；使用自有模型或没有报价的节点计入 unquoted。只询价，不生成；用户确认后再调用各节点的 generateImage 或 generateVideo。',
    { readOnly: true, quotes: true },
  ],

  nodeTools: [
    '调用节点函数',
    '调用当前画布上某个节点的函数，args 按 getNodeTools 返回的 parameters 填写；本轮新增的节点也可调用。返回该函数的结果，不受 64 KiB 读取上限约束。',
    {
      effects: {
        readWhen: '只读取或修改设置的节点函数，如 node:getConfig、node:setConfig、node:setPrompt',
        writeWhen: '修改节点内容或启动任务的节点函数',
        mayCharge: true,
        chargeableNodeFunctions: ['node:generateImage', 'node:generateVideo', 'node:generateInpaint'],
        modelCallingNodeFunctions: ['node:generateText', 'node:runDirector'],
        requiresConfirmation: true,
      },
    },
  ],

  switchPanel: [
    '切换面板',
    '在画布和文档面板之间切换。文档在后台保持打开并尽量保存；保存失败时保留草稿，离开工作区时会再次检查保存。',
  ],
  getDocument: [
    '读取文档',
    '读取当前文档的文本、documentId、canWriteText 和选择状态；canWriteText 为 false 表示当前打开方式不能写入文本。',
    { readOnly: true },
  ],
  openDocument: [
    '打开文档',
    '打开项目文档（path，如 .md、.markdown、.txt），或文本节点（canvasPath 与 nodeId，可加 handleId）；两种目标必须且只能给出一种。',
  ],
  writeDocument: [
    '保存文档',
    '通过文档编辑器保存可编辑的文本文件或节点正文。先核对当前文档仍是 documentId、内容仍是 expectedText（之前读到的文本）；canWriteText 为 false 时拒绝。返回实际写入的那份文档的状态，即使保存期间用户切换了标签页。',
    { effects: { requiresConfirmation: true } },
  ],
  closeDocument: [
    '关闭文档',
    '保存并关闭当前文档的所有视图，或指定文件（path）、指定节点（canvasPath 与 nodeId）的所有视图，两种目标不能混用。不删除文件或节点，不丢弃草稿，保存失败时保留标签页。返回 closedViews（未打开则为 0）和 remainingViews。',
  ],
  moveDocument: [
    '移动文档',
    '先保存，再把文档文件或其文件夹移动或重命名到 target（完整的新项目路径）；省略 path 表示当前文件文档。其中已打开的文档和画布路径随之更新，Markdown 图片和附件链接仍指向原目标；不覆盖已有文件，媒体文件留在原处。单张画布请用 moveCanvas 或 renameCanvas；仍被其他文档或画布使用的媒体请先复制再整理。',
  ],
}

/**
 * `satisfies` checks each entry against `Told` but keeps the exact keys, so looking up a
 * misspelled tool name does not compile; an annotation as `Record<string, Told>` would accept any
 * name. `PROJECT_TOOLS` derives no traits from a tool's group, unlike `CANVAS_TOOLS`, so whatever
 * applies to these tools has to be stated here, including `needsNoCanvas` for `switchProject`. A
 * further project tool needs an entry here, one in `projectSchemas` and its name in the list that
 * `PROJECT_TOOLS` maps over.
 */
export const projectToolTexts = {
  listProjects: [
    '查看项目',
    'Lists the accessible projects with id, name, lastOpenedAt and isOpen. Works without an open canvas. To work in another project: listProjects, then switchProject with its projectId, then getCanvas with include ["canvases"], then switchCanvas.',
    { readOnly: true, overtakesWrites: true, needsNoProject: true },
  ],
  switchProject: [
    '切换项目',
    'Switches the app to a project from listProjects: waits for queued canvas operations, saves the current changes and waits for the canvas of the new project to connect. Returns the project and its current canvas. The fixed MCP address follows the new project; an address pinned with ?project= stays on its own.',
    { needsNoCanvas: true },
  ],
} satisfies Record<string, Told>
