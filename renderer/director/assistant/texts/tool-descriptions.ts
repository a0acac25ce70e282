// i18n-ignore-file: models read this
import type { DirectorToolName } from '#contracts/agent/director-tools'
import { shotPresetCatalogText } from '#director-document/camera/shot-presets'
import type { DirectorMode } from '#director-document/schema/activity'

/**
 * The three ways out that are open to the user after the model has given up. The same three are
 * put into words in turnNotes.recovery and in the description of reportDirectorLimitation, so a
 * way that is added or dropped here has to be added or dropped there as well. The type is a plain
 * string array, so the compiler won't point out a misspelt choice where the list is used.
 */
export const LIMITATION_CHOICES = ['adjustRequest', 'manualEdit', 'changeTextModel']

/** Added to the results of tools. */
export const turnNotes = {
  scene:
    '最新草稿还需 inspectDocument({view:"camera",timestamps:[0]}) 回看实际镜头。俯视、正视和侧视用于全局检查，不能完成这项镜头检查。动画可用 inspectTrajectory 完成整段检查。',
  anchors: '这些新增或修改的机位还需逐个用 inspectDocument 的 anchorId 回看',
  trajectory: '最新修改需要 inspectTrajectory 检查整条轨迹，失败后根据 checks 修正再重查',
  poses:
    '这些时间的姿势在最新草稿里还没回看，结束前用 inspectDocument 的 timestamps 逐一回看（每次最多 4 个）',
  sharedScene:
    '已有方案会保留，但保存时会清理被删除物体的动作轨道和跟随/注视绑定；不能声称已有方案完全未变。',
  recovery:
    'The same checks remain unresolved. Choose another procedure. If no verified method succeeds, explain the specific limitation and offer a narrower request, manual adjustment or another text model. Do not claim completion.',
}

/**
 * Two tools keep their name in both modes but work differently, so their texts are chosen by mode.
 * Posing sets a static pose in a scene and records a keyframe in an animation; looking takes just
 * time 0 in a scene and one to four times within the plan in an animation. Both entries must have
 * the same keys, or the record built below would lack a text in one mode. The limit of four times
 * is also stated in turnNotes.poses, so keep both alike.
 */
const byMode = {
  scene: {
    applyActorPose:
      '给基础场景的人偶应用与手动界面相同的静态姿势，正确还原坐姿高度，不创建关键帧。presetId 取自 getStageLibrary；省略 objectId 使用唯一选中的人偶。',
    inspectDocument:
      '真实渲染基础场景并返回精确世界坐标，使用 timestamps:[0]，不需要动画方案。summary.samples 给出同一时刻的位置、旋转（弧度）、缩放、颜色和镜头值。每次修改后重新回看，确认人数、位置、姿势和构图。view=top/front/side 用于全局观察，不写入机位；保存前 camera 视角仍须通过检查。图中编号对应 screenLabel。明确的人数、主体和落地要求用 setDirectorRequirements 记录；checks 未通过时修正草稿。',
  },
  animation: {
    applyActorPose:
      '在动画草稿中为人偶录入姿势关键帧，不改基础场景。time 单位秒，默认本轮开始时的播放头；须先有完整方案（name、duration、cameraFrames、tracks）。效果与手动录帧相同：保留水平运动和镜头，只更新变化的通道，保持坐姿与站姿高度正确。之后必须用 inspectDocument 回看该时间。',
    inspectDocument:
      '真实渲染动画草稿。回答坐标必须使用 summary.samples，不从图片估算。在方案时长内选择 1–4 个时间点；尚无完整方案时可用 [0] 查看基础场景，提交前须补齐方案并重新回看。top/front/side 用于全局观察，只有 camera 视角能确认最终取景。checks 报告出画、遮挡、穿插和镜头穿模，须先在草稿中修正。',
  },
}

/**
 * The return type demands a text for every tool name, whatever the mode, so having a text doesn't
 * mean that a tool is offered: inspectTrajectory is described for scenes too, though review.ts
 * hands it out for animations only. The presets listed under editCameras come from the catalogue,
 * but limits such as 120 frames a track are copied by hand and must follow the code that enforces
 * them. By the text on inspectTrajectory, a plan of 60 seconds is sampled every 0.25 seconds,
 * while 12 seconds would give 0.05 and is held at 0.1.
 */
export const toolDescriptions = (mode: DirectorMode): Record<DirectorToolName, string> => ({
  ...byMode[mode],
  readDocument:
    "读取本轮私有草稿的 scene 或 plan。objectId 选择物体或轨道，joint 选择人偶关节轨道，path 是相对路径。history 只读，须传 planId；section=schema 且 path 为 ['scene'] 或 ['plan'] 返回 JSON Schema。按需读取，不要反复读取整份文档。",
  editDocument:
    "原子批量编辑本轮 scene 或 plan 草稿，不改历史方案或磁盘。add 新增字段或插入数组，下标 '-' 表示追加；replace、remove 必须命中已有路径。物体加在 scene 的 ['objectList','-']，轨道加在 plan 的 ['tracks','-']。任一操作非法则整批取消。valid=false 表示只保留了未完成的草稿，须按 issues 补齐到 valid=true。",
  planCameraMove:
    '确定性运镜：push 推、pull 拉、orbit 环绕、truck 横移、rise 升、follow 跟随、pan 摇。主体可以是人偶、几何体或整体道具 ID。distance 单位米（环绕半径、跟随距离）；angleDegrees 用于 orbit 和 pan，可正可负；lookAtObjectId 指定另一注视主体，过肩起始景别自动看向最近的另一人物并保持绑定；pan 可摇向 endSubjectObjectId；riseMeters 在结尾平滑升高。startShotPresetId 或 startView 指定起始取景，省略则沿用当前方案或场景镜头。整条曲线只平滑一次并烘焙为无停顿的 linear 帧，不移动任何物体。之后必须用 inspectTrajectory 检查整条轨迹。',
  animateStageAsset:
    '让整体道具做刚体运动，自动展开为各零件轨道。translation 为世界坐标米，rotationDegrees 为相对道具初始朝向的 XYZ 角度（可整圈），scaleFactor 为等比缩放。时长默认当前方案时长或 4 秒，不会悄悄延长方案。每条轨道最多 120 帧、每个方案最多 2000 帧，超出则拒绝；位置插值误差预算 5 毫米。其他物体的轨道保持不变。',
  getDirectorGuide:
    '查询建模、组合、运镜和纠错的只读方法。vehicle 给出汽车模板，furniture 给出吧台和三把高脚椅的参数，architecture 给出门框与台阶。先查方法再动手，不要把方法说明当成已完成的结果。',
  buildStageAsset:
    '按米制比例搭建汽车（car）、吧台（bar）或高脚椅（barstool），自动组合并立在 position.y 上；只添加模板零件。position 是底部原点，scale 为等比缩放。返回稳定的 assetId，之后用 updateStageAsset 整体操作；更多尺寸见 getDirectorGuide。',
  createStageAssembly:
    '把已有几何零件（真实物体 ID 或已有整体道具 ID）组合为一个整体，保持世界位置。origin 是可选的枢轴，默认取零件中心的平均值。人偶不能组合，也不能从已有整体中抽走部分零件。',
  getStageLibrary:
    '读取与手动布景库相同的角色、道具、场景预设和姿势。用 addStageAsset 添加、applyActorPose 摆姿势，无需手写几何体或猜测关节角度。',
  addStageAsset:
    '向草稿添加真实的内置几何体，保留其他物体。kind=actor 添加一个关节人偶（bodyType 取自 bodyTypes，默认标准男性）；prop、set 的 presetId 取自 getStageLibrary。position 是相对预设位置的偏移。返回新的稳定 objectIds。',
  updateStageAsset:
    '整体操作组合道具，assetId 取自摘要或 addStageAsset 的 assets。update 修改位置、旋转（弧度）、等比缩放或颜色材质；copy 复制，remove 删除，ungroup 拆开。不要逐个移动椅面和椅腿，不要用 editDocument 修改 assembly 字段；历史方案只读。',
  readCameras:
    '读取真实机位（稳定 anchorId、名称、camera/controls、取景时间和焦距 mm），selectedAnchorId 是当前选中机位。编辑前先读；units: 位置米，roll 弧度，FOV 角度。',
  editCameras: `编辑本轮私有机位草稿，不立即应用。add 新建（shotPresetId 按景别对主体人偶 subjectObjectId 自动取景：${shotPresetCatalogText}；省略主体用第一个人偶；过肩镜头用 shotTargetObjectId 指定看向的另一人偶，省略看向最近的人偶。景别预设已算好取景，不要再手动改 position/target），copy 复制，update 修改，remove 删除，reorder 排序；anchorId 省略仅使用当前选中机位。followObjectId / lookAtObjectId 绑定真实物体（取自 scene.objectList 的 halvixId，不能使用整体道具 assetId），null 取消并保留当前取景；followOffset / lookAtOffset 为世界坐标偏移米。跟随保持初始位置偏移，注视始终瞄准物体中心。绑定字段优先于手动 position/target。position/target 为绝对世界坐标米，focalLengthMm 为毫米，rollDegrees 为角度。add 不传 view 使用本轮当前编辑器取景；copy 默认平移 X +0.5 米并保持朝向。操作批次整体校验，修改后必须 inspectDocument({timestamps:[0],anchorId}) 回看每个修改的机位。不要通过移动人物冒充修改机位。`,
  readStage:
    '读取灯光、环境（天空颜色，地面显示、颜色、高度和不透明度，网格，角色标签，全景旋转）和画面比例，以及可用的预设与比例。这些设置由所有方案共用，不在场景文档里；scene.sceneConfig.lights 会被它们覆盖，不要靠修改它来调光。',
  editStage:
    '编辑本轮私有的灯光、环境或画面比例草稿，随最终结果一起应用。lightingPreset 先套用预设（日光、黄金时刻、月光、柔光），再叠加 lighting 字段。azimuth 0–360 度是太阳的水平方向，elevation 是高度角，intensity 是太阳强度，globalIntensity 是无阴影的环境光。settings.backgroundColor 是天空颜色，并会关闭天空盒；groundOpacity 为 0–1；aspectRatio 改变预览和导出比例。修改后必须用 inspectDocument 回看。',
  reportDirectorLimitation:
    '仅在确实无法满足要求时调用，reason 写明具体限制。所有未保存的草稿会恢复为本轮开始时的场景、方案、机位和环境，之后只能读取。不得声称修改已完成；最终回复请用户选择调整要求、手动修改或更换文本模型。重试次数不设上限，依据真实失败和能力限制决定何时停止。',
  setDirectorRequirements:
    '记录用户要求的主体 ID、人数、最大遮挡比例和必须落地的物体，供检查使用。只记录明确的要求，不得借此改变用户意图；subjectObjectIds 必须来自当前场景。设置后须重新回看；检查失败时先修正草稿。',
  inspectTrajectory:
    '采样检查当前整段动画和镜头路径，包含每个动作与镜头关键时刻，报告出画、遮挡、穿插和镜头穿模的时间范围。默认步长至少 0.1 秒、约把时长 240 等分，interval 可设为 0.05–10 秒。返回实际最大步长；采样检查不能称为连续无碰撞的证明。严重问题会阻止保存，修正后须重查。',
})
