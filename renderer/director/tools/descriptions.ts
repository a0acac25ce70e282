// i18n-ignore-file: agents read this

/** The functions of a stage's node, in the order in which agents are told of them. */
export const directorToolDescriptions = {
  editDirectorTimeline:
    '直接编辑已保存动画的时间轴，不调用模型。create 新建并选中方案；edit 按 planId（省略为当前方案）原子执行 operations：增删轨道，插入、移动、删除关键帧，修改帧值，重命名，等比调整时长。recordCamera 在 time 录入完整 view（保留同一时刻已有的过渡，重复内容不保存）；recordPose 录入角色在某时刻的变换和关节，只为变化的通道创建或更新关键帧，基础场景不变。首帧保持在 0 秒，关节旋转为弧度；duration 的 rescale=false 保持时间并拒绝截断。支持撤销。',
  manageDirectorPlans:
    '复制、重命名或删除一个已保存方案，不调用模型；planId 取自 readDirector。copy 深拷贝并选中新方案，rename 自动避免重名，remove 只删除目标方案，删除当前方案后回到基础场景。其他方案、场景、机位和素材保留；支持撤销与重做。',
  setDirectorEditor:
    '打开或关闭此导演台的编辑器。模型文件加载失败或保存冲突后，再次打开会加载最新内容。打开后 getNodeTools 会列出 controlDirectorView，用于控制预览镜头、播放头和捕捉关键帧。不调用模型。',
  addDirectorMannequin:
    '向现有场景添加内置关节人偶，与界面的添加角色使用同一功能。bodyType 选择体型（standard 标准男性，female 标准女性，athletic 健硕，slim 纤细，teen 少年，child 儿童，broad 宽厚，chibi 二头身）；crowd=true 一次添加 3 × 3 群众。无需动画方案，不调用模型。',
  planDirectorCameraMove:
    '与内层助手的 planCameraMove 共用确定性的推、拉、环绕、横移、升、跟随和摇镜工具。主体可以是真实物体或整体 assetId；riseMeters 可在结尾升高；角度和米制数值由工具烘焙为 linear 帧。保存前自动检查整条轨迹，失败时返回 saved=false 及具体问题和时间范围，场景保持原样；按原因调整参数后重试。支持撤销，不调用模型。',
  animateDirectorAssembly:
    '让整体道具做刚体运动（平移、转向、整圈旋转或等比缩放）并展开为零件轨道，与内层助手的 animateStageAsset 共用实现和帧数上限。位置插值误差预算 5 毫米，超限会明确拒绝。没有当前方案时自动创建；其他物体和轨道保留。支持撤销，不调用模型。',
  reportDirectorLimitation:
    '只读报告任务无法完成的具体原因，并返回当前保存状态供核对；不会撤回已经保存的步骤。最终回复须依据此前的保存回执区分已完成与未完成，并请用户选择调整要求、手动修改或更换文本模型。内层助手的同名工具会丢弃该轮私有草稿，两者保留的内容不同。',
  getDirectorGuide:
    '查询汽车、家具、建筑、运镜和纠错的只读方法库。方法与参数范例和内层导演助手共用，不调用模型，也不改变场景。',
  buildDirectorAsset:
    '按米制模板搭建整辆汽车、吧台或高脚椅，参数与内层助手的 buildStageAsset 相同，保留其他物体。position 是底部原点，scale 为等比缩放；返回的 assetId 用于整体移动、复制和删除。支持撤销，不调用模型。',
  createDirectorAssembly:
    '把当前场景的几何零件组合为可整体移动、旋转、复制和删除的道具，保持世界位置。objectIds 是真实物体 ID 或已有组合的 assetId；origin 可指定旋转中心。不调用模型，可一步撤销。',
  getDirectorAssets:
    '读取内置布景库、道具和人偶姿势。预设是可编辑的实际几何体；添加不调用模型。姿势的 pose 是可写入场景对象的关节弧度值，height 是相对自然站立的高度偏移。',
  addDirectorAsset:
    '从内置库添加道具或整套布景到当前场景，保留已有物体；先用 getDirectorAssets 获取 id。不调用模型、不扣积分。',
  updateDirectorAsset:
    '整体操作椅子、桌子等内置组合道具，assetId 取自 readDirector 的 assets。update 修改位置、旋转、等比缩放或材质，copy 复制，remove 删除全部零件，ungroup 拆为独立零件；零件 ID 保持稳定。支持撤销，不调用模型。',
  createDirectorCameraMotion:
    '按顺序用至少两个已记录机位在本地创建运镜方案，不调用模型、不扣积分。duration 是总秒数，easing 是每段的过渡（smooth 平滑，linear 匀速，cut 切镜）。保留已有方案并选中新方案；角色保持基础场景姿势。',
  applyDirectorPose:
    '使用共用姿势库。target=scene 修改基础场景；target=animation 在 time（默认播放头）向当前方案或指定 planId 录入姿势关键帧，不改基础场景。省略 target 时，正在录帧或给出 time、planId 则用 animation，否则设置静态姿势。省略 objectId 只使用当前唯一选中的人偶。支持撤销，不调用模型。',
  restoreDirectorHistory:
    '撤销或重做最近的导演台场景/方案编辑，和界面按钮共用历史；AI 与手动修改均可回退。不调用模型。',
  setDirectorOptions:
    '设置导演台实际预览和导出共用的灯光、网格及天空；省略字段保持原值。当前值用 readDirector 读取。不调用模型。',
  selectDirectorPlan:
    '切换到已保存的动画方案，planId 取自 readDirector 的 plans；选中有效方案会同时把任务类型切为 animation。空字符串回到基础场景预览并保持任务类型，便于从基础场景开始新动画。其他方案保留，不重新生成。',
  editDirectorAnchors:
    '管理导演台的参考镜头关键帧（机位）。add 新建（省略 view 使用已保存的场景镜头；捕捉编辑器当前镜头请用 controlDirectorView）；update、remove 使用已有 anchorId；reorder 给出全部现有 anchorIds 的新顺序。view 是真实的 camera/controls 结构，time 单位秒。不生成动画。',
  exportDirectorImage:
    '按当前灯光、天空和画面比例导出 PNG 并添加到画布。传 anchorId 使用 readDirector 中的该基础机位；省略时使用当前动画在 time（默认播放头）的真实镜头，没有动画则使用基础场景。不调用图片或视频模型。',
  exportDirectorVideo:
    '在本机把已保存的当前白模方案渲染为 MP4 并放入新的画布视频节点，保持已保存的画面比例。anchorId 指定机位；省略时，镜头录帧模式使用方案运镜，否则使用编辑器选中的机位，没有选择则使用方案运镜。跟随和注视绑定逐帧按角色位置解析。不调用视频生成模型；导出耗时约等于片长，窗口须保持可见。返回真实文件路径和节点 ID。',
  setDirectorAspect: '设置并保存导演台画面比例，预览、回看和导出共用这个比例。不改变动画、素材或镜头参数。',
  getDirectorModels:
    '读取当前管理员开放、当前账号可用的导演台文本规划模型和当前选择。只查询配置，不调用模型。',
  setDirectorModel:
    '设置导演台使用的文本规划模型，providerId 和 modelId 必须取自 getDirectorModels 的实时结果。不发起生成。',
  inspectDirectorTrajectory:
    '沿整条路径采样已保存方案，包含角色和镜头的每个关键时刻，报告出画、遮挡、穿插或镜头穿模的时间范围。requirements 可指定主体、人数、落地和端点主体；默认检查选中主体或全部角色。interval 可调；返回实际最大采样步长，不能称为连续无碰撞的证明。只读，不调用模型。',
  inspectScene:
    '渲染基础场景或沿所选方案镜头的真实画面，取时长内 1–4 个时间点（没有方案用 [0]）。summary.samples 返回同一时刻精确的物体和镜头数值，用于核对人数、姿势和取景。view 可为 camera、top、front、side，后三者是全局观察视角，不写入场景。annotate 默认给物体编号（对应 screenLabel），不影响导出。本工具不跟随编辑器的临时视角，也不接受 anchorId（基础机位截图请用 exportDirectorImage 的 anchorId，会新增 PNG 节点）。只读，不调用模型；修改后交付前请再次回看。',
  readDirector:
    '读取基础场景、物体和整体道具的稳定 ID、机位、灯光、已保存方案、提示词和编辑器上下文。objects.position 是基础场景位置，不是当前动画姿态；播放头处的精确世界位置在 editor.sampledState。camera 是已保存的场景镜头；基础场景画面实际用的是 shownView：没人选定镜头时自动取全景，绑定了物体时随物体走。规划或修改场景镜头以它为准，camera 和 controls 一并写入。inFrame 只是包围盒范围，visible 只是场景标记，真实可见性和遮挡须用 inspectScene 的像素与几何检查。选中关键帧是 editor.timeline.selectedFrame，录帧目标是 editor.recordingTarget。editor 为空或未就绪时，先用 setDirectorEditor 打开，再用 controlDirectorView 查询 status，不要猜当前画面。section=scene 或 plan 返回完整 JSON，summary（默认）返回概览，schema 返回场景、方案和编辑操作的真实 JSON Schema；section=plan 加 planId 读取该方案。会等待场景文件加载，加载出错则失败，重新打开编辑器可重试。',
  editDirector:
    "批量编辑导演台的场景和动画方案，经节点自身校验后写入磁盘。operations 按相对路径 add、replace、remove；objectId 选择已有物体（halvixId），joint 选择人偶关节轨道。物体加在 scene 的 ['objectList','-']，轨道加在 plan 的 ['tracks','-']，'-' 表示追加。任一步非法则整批无效。先用 readDirector 的 section=schema 读取字段结构，scene 或 plan 返回当前数据。整体替换 frames 时每帧都必须包含 rotation（{x,y,z}），不能只有 position。",
  setDirectorPrompt: '写入 3D 导演台的提示词，也就是它自己生成动画时用的那段要求。只改文字，不触发生成。',
  runDirector:
    '调用导演台内的文本模型完成一轮任务。mode=scene 只更新基础场景，mode=animation 创建动画方案；省略沿用界面模式。会产生文本模型调用，只在用户明确要求时使用；普通局部编辑优先直接调用节点工具。',
  setDirectorMode:
    '切换导演台内 LLM 的任务类型，不发起模型调用。scene 编辑基础场景并切回静态预览，animation 生成动画方案。',
  stopDirectorTask:
    '请求停止正在进行的助手任务；taskId 取自 readDirector，省略则停止当前任务。已进入原子保存的任务不能取消，返回 stopped=false。通过 runDirector 发起的任务也可由调用方用该次调用的取消信号终止；本工具主要用于界面中发起的任务，不调用模型。',
}

export const VIEW_TOOL_DESCRIPTION =
  '操作已打开的导演台预览：status 查询是否就绪、当前真实镜头/焦距/时间；play/pause/seek 播放定位；setCamera 设置 view 或 focalLength；captureAnchor 捕捉当前镜头为参考关键帧；selectAnchor 选中机位对象但保留导演视角；restoreAnchor 切换到机位取景；frameScene 总览实际场景（不受远处辅助机位影响）；focusObject 按 objectId 选中并聚焦角色、道具或机位；addShot 按 presetId 景别新增机位并切到该机位取景，objectId 指定主体人偶（省略用当前选中或第一个人偶），过肩镜头看向最近的另一角色，侧面跟拍会绑定跟随与注视。status.framing 返回当前可用画面及投影范围。recordCamera 将 view（省略使用当前动画镜头或预览）录入 time（省略为播放头）的动画镜头轨道，保留基础机位。其他动作只控制预览，不调用模型。'

/** What only an agent ever hears, and in these words. */
export const refusals = {
  unknownPlan: '历史方案不存在，请重新读取',
  noSuchPlan: (id: string) => `没有这个方案：${id}`,
  noPlanYet: '这个导演台尚未创建动画方案',
  unknownStillAnchor: '关键帧不存在，请先读取导演台',
  afterThePlan: '时间超过当前方案时长',
  noStill: '关键帧导出未完成',
  exportMustWait: '导演台正在生成或导出，请等待当前任务完成',
  nothingToFilm: '当前导演台还没有可导出的动画方案',
  unknownFilmAnchor: '机位不存在，请重新读取导演台',
  noFilm: '导出已取消，未创建视频',
  unknownModel: '这个文本模型当前不可用，请重新读取可用模型',
  alreadyRunning: '这个导演台已有任务正在执行，请等待该任务结果，不要重复生成',
  runFailed: '导演台未完成修改，原方案已保留',
  badOrder: 'anchorIds 必须包含全部现有关键帧且不重复',
  tooManyAnchors: '最多记录 100 个关键帧',
  unknownAnchor: '关键帧不存在，请先 readDirector',
}

export const viewRefusals = {
  notReady: '导演台预览尚未就绪，请先查询 status',
  busy: '导演台正在处理，请等待完成',
  noPreset: '请提供 presetId',
  noMannequin: 'objectId 必须是场景中的人偶',
  unknownObject: '请提供存在的角色、道具或机位 objectId',
  noPlan: '请先创建或选择动画方案',
  badTime: '请选择当前动画时长内的 time',
  noCamera: '请提供 view 或 focalLength',
  unknownAnchor: '关键帧不存在',
}
