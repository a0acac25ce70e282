// i18n-ignore-file: models read this
import { READS, type AgentToolDefinition } from '#contracts/agent/tool-definition'
import { chainMethods, queryMethods, runMethods } from '#contracts/media/ffmpeg'

/**
 * Shared by the descriptions of ffprobe and ffmpeg, so that both tell the same rule. It is only
 * told here: the schemas take any string as a path.
 */
const PATH_RULE =
  'path/steps 里的文件只能是当前工作区内的相对路径；绝对路径、协议地址（http/file）、.. 和 movie=/subtitles= 这类内嵌绝对路径都会被拒绝。'

/**
 * One object stands in three schemas, those of ffprobe, probeMedia and analyzeAudioSilence; a
 * change to it changes what all three tell the model.
 */
const mediaPath = { type: 'string', description: '工作区媒体文件路径，如 assets/xxx.mp4' }

/**
 * The options are free strings handed on as an argument array, so an option and its value are two
 * items; the schema doesn't limit which options may come.
 */
export const FFPROBE_TOOL: AgentToolDefinition = {
  name: 'ffprobe',
  ...READS,
  description: `用FFprobe 探测工作区媒体的原始信息（格式、时长、尺寸、帧率、音轨、章节等），支持原生探测选项，返回完整的 ffprobe JSON。${PATH_RULE}`,
  parameters: {
    type: 'object',
    properties: {
      path: mediaPath,
      options: {
        type: 'array',
        items: { type: 'string' },
        description: '原生 ffprobe 选项，按参数数组原样传递，如 ["-show_chapters"]',
      },
    },
    required: ['path'],
  },
}

/**
 * Schema of one method call: the name must be in the given list, while the arguments may be any
 * JSON. JSON has no undefined, so an argument to be left out keeps its place in args and has its
 * position named in undefinedArgs.
 */
const call = (methods: readonly string[]) => ({
  type: 'object',
  properties: {
    method: { type: 'string', enum: [...methods] },
    args: { type: 'array', items: {}, description: '原样传给该方法的参数' },
    undefinedArgs: { type: 'array', items: { type: 'number' }, description: '这些位置上的参数按未提供处理' },
  },
  required: ['method', 'args'],
})

/**
 * Neither steps nor operation is required, since run is the default operation. Steps may only name
 * chain methods and operation only run or query methods, so a call that starts work can't slip in
 * among the steps. The description is joined without spaces because each sentence ends in its own
 * punctuation. Its even spacing of (i+1)/(count+1) puts three screenshots at 1/4, 1/2 and 3/4 of
 * the film.
 */
export const FFMPEG_TOOL: AgentToolDefinition = {
  name: 'ffmpeg',
  description: [
    '用FFmpeg 处理工作区里的音视频和图片：截帧、转码、裁剪、拼接、改尺寸等。',
    'steps 按顺序套用 fluent 调用（input/output/frames/seekInput 等），operation 是最后执行的方法，默认 run，也支持 save、screenshots、concat 和 availableEncoders 之类的能力查询。',
    `输入输出只能写当前工作区里的相对路径，不自动改输出名；${PATH_RULE}`,
    '已有 assets/ 内部原件保持原位，输出使用新路径；一组输出共同保存，任一保存冲突均不发布半份结果，处理期间发生的用户保存不会被本次旧结果覆盖。',
    '先用 operation={"method":"availableEncoders","args":[]} 之类的查询确认真实能力，不要猜编码器。',
    '截图命名规则（按它预测文件名）：takeScreenshots 的 args 传 {"count":3,"folder":"assets/out","filename":"tn.png"} 会产出 assets/out/tn.png、assets/out/tn_1.png、assets/out/tn_2.png——第一张用 filename，第二张起是「名字_序号.扩展名」，序号从 1 开始；给了 timemarks/timestamps 就按它取帧，只给 count 时按 (i+1)/(count+1) 等分取点。',
    'addInputOption / addOutputOption / outputOptions 这类原始选项要把选项和它的值拆成数组元素：["-map","[video]"]、["-metadata","title=a b"]，不要整串写成 "-map [video]"——ffmpeg 收到的会是一整个参数，直接报 Unrecognized option。',
    '执行沙箱只放入参数里字面出现、且当前工作区确实存在的路径：步骤和参数里直接写出来的工作区路径会被带进去，清单文件、frame%03d.png 这类图片序列、movie=/subtitles= 指向的文件不会被带进去；遇到 No such file or directory 类报错先按这条排查，不要反复重试同一条命令。',
  ].join(''),
  parameters: {
    type: 'object',
    properties: {
      options: { type: 'object', description: '原生 fluent 构造选项（source/cwd/timeout 等），一般不传' },
      steps: {
        type: 'array',
        items: call(chainMethods),
        description:
          '按 fluent 顺序配置的调用列表；含空格的元数据写成 args:["-metadata","title=a b"]，不要嵌套数组',
      },
      operation: {
        ...call([...runMethods, ...queryMethods]),
        description: '最后执行的方法，默认 {"method":"run","args":[]}',
      },
    },
  },
}

/**
 * Takes a path and no options; the description sends the model to ffprobe when it needs more than
 * the common fields.
 */
export const PROBE_MEDIA_TOOL: AgentToolDefinition = {
  name: 'probeMedia',
  replay: 'safe',
  description:
    '读取工作区图片、视频或音频的常用元信息（格式、时长、尺寸、帧率、编码、声道、采样率）。只需要这些字段时比 ffprobe 更省；完整的原始 JSON 用 ffprobe。',
  parameters: { type: 'object', properties: { path: mediaPath }, required: ['path'] },
}

/**
 * The schema offers no threshold or shortest silence, so a model can choose only the file.
 */
export const AUDIO_SILENCE_TOOL: AgentToolDefinition = {
  name: 'analyzeAudioSilence',
  replay: 'safe',
  description: '按音量找出工作区音频或视频里有声和无声的时间区间，可用于口播粗剪。只读，不转写对白。',
  parameters: { type: 'object', properties: { path: mediaPath }, required: ['path'] },
}

/**
 * Schema of a list without repeats that has at least one item: distinct(text(128), 4) takes one to
 * four ids, but neither an empty list nor the same id twice.
 */
const distinct = (items: object, maxItems: number) => ({
  type: 'array',
  items,
  minItems: 1,
  maxItems,
  uniqueItems: true,
})
/**
 * A string of blanks still passes minLength, so code that needs a real path has to trim and test
 * it, as readSampling does.
 */
const text = (maxLength: number) => ({ type: 'string', minLength: 1, maxLength })
/**
 * The argument limits how many times are listed, not how late they may be; zero, the very start,
 * is allowed.
 */
const seconds = (most: number) => distinct({ type: 'number', minimum: 0 }, most)

/**
 * The limit comes from the caller, so that the schema and readSampling's own check can't drift
 * apart. The description spells out 1–8 and 6 in words, which must be changed by hand along with
 * the limit or the default. That frameCount and timestamps exclude each other is told only in
 * their descriptions; readSampling enforces it.
 */
export const videoReviewDefinition = (maxFrames: number): AgentToolDefinition => ({
  name: 'inspectVideo',
  ...READS,
  description:
    '查看当前账号工作区视频的真实采样画面，返回按时间顺序排列的图片和元信息。默认均匀采样6帧，可指定1–8个秒数，适合视频复刻与镜头分析；不转写声音，不代表看过全部画面。不接收外部URL或其他账号路径，不创建原片副本。',
  parameters: {
    type: 'object',
    properties: {
      path: { ...text(1024), description: 'listWorkspaceFiles或节点输出返回的工作区相对路径' },
      frameCount: {
        type: 'integer',
        minimum: 1,
        maximum: maxFrames,
        description: '均匀采样帧数，默认6；与timestamps二选一',
      },
      timestamps: {
        ...seconds(maxFrames),
        description: '要查看的秒数，不得超过视频时长；与frameCount二选一',
      },
    },
    required: ['path'],
    additionalProperties: false,
  },
})

/**
 * Both fields are required: there is no even sampling to fall back on here. The index counts from
 * 1, so 0 is refused.
 */
export const INSPECT_REFERENCE_TOOL: AgentToolDefinition = {
  name: 'inspectReference',
  description:
    '查看本轮已引用视频的更多真实画面。referenceIndex 对应 referenceManifest；按动作细节选择相邻 timestamps，每次最多 8 个。只读，不改变原视频，不识别声音。',
  parameters: {
    type: 'object',
    properties: { referenceIndex: { type: 'integer', minimum: 1, maximum: 8 }, timestamps: seconds(8) },
    required: ['referenceIndex', 'timestamps'],
    additionalProperties: false,
  },
}

/** That the tool takes just one of its two sources is tested when it runs: vendors refuse `oneOf` at a schema's top. */
export const workspaceImageToolDefinition: AgentToolDefinition = {
  name: 'inspectImage',
  ...READS,
  description:
    '看清当前项目图片的实际画面。path 查看单张；paths 一次查看 1–4 张，结果按项目路径标记。路径来自画布节点输出、聊天附件或工作区文件列表。整理未命名素材时，用节点 ID 与输出路径关联，请按看到的画面判断内容。',
  parameters: {
    type: 'object',
    properties: { path: text(500), paths: distinct(text(500), 4) },
    additionalProperties: false,
  },
}

/**
 * Leaving nodeIds out means the current selection, which an empty list can't say, as distinct asks
 * for at least one id.
 */
export const canvasImageToolDefinition: AgentToolDefinition = {
  name: 'inspectCanvasImages',
  ...READS,
  description:
    '直接查看本对话绑定画布上的图片。省略 nodeIds 时查看当前选中的 1–4 个节点。整理未命名素材时，先用 findCanvasNodes 分批定位，再传 nodeIds。返回每张图的实际画面以及对应节点 ID。传入不存在的节点 ID 不会让整次调用失败，会列在 missingNodeIds 和 unknownNodeIds 里；一个节点有多个图片输出时全部返回，每次最多 8 张（omittedOutputs 是被略去的数量）。',
  parameters: {
    type: 'object',
    properties: { nodeIds: distinct(text(128), 4) },
    additionalProperties: false,
  },
}

/** What stands between the pictures that a model gets, or in their place. */
export const NOTES = {
  sampled: '仅查看上述采样画面，未完整观看、未识别对白或音乐；需要更细节时指定时间点继续采样。',
  // The number is expected to count from 1, and the time is the one sought, which need not be
  // where a shot begins.
  frame: (number: number, time: number) => `采样画面 ${number}，定位时间 ${time} 秒（非精确剪切边界）`,
  rendered: (time: number) => `当前方案实际渲染：${time} 秒`,
  textOnlyModel:
    '本轮包含图片。当前模型只接收文本，尚未取得画面；需要看图时请明确说明并请用户切换能接收图片的模型。',
  moreImages: '其余图片保留在工作区，可按上面的路径用 inspectImage 逐张查看。',
  unnamedImage: '图片',
  image: (label: string) => `图片内容：${label}`,
  // Stands where the picture would have been, so that the model knows of it, can try the path
  // again with inspectImage and doesn't describe what it never saw.
  unreadImage: (label: string) =>
    `${label}：这一轮未取得图片画面。可用 inspectImage 直接读取该工作区路径；失败时请如实说明。`,
}

/** How the page says that it knows a node nowhere. One that is on another canvas is told by that canvas's name. */
export const UNKNOWN_NODE = /^节点不存在/
