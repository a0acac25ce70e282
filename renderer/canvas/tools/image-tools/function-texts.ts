// i18n-ignore-file: agents read it
import { z } from 'zod'
import { noLoneProvider } from '#renderer/canvas/node-kit/generation/generation-functions'
import { imagePresets } from '#renderer/canvas/node-kit/prompt/presets/image-presets'
import { relightPresets } from '#renderer/canvas/tools/image-stages/lighting-settings'
import { MOST_EXTENSION } from './outpaint/outpaint-layout.ts'

/** What agents are told of the tools for pictures. */
const none = z.object({})
/**
 * Refuses an empty string but doesn't trim, so a lone space passes.
 */
const text = z.string().min(1)
/**
 * Spread into the schemas of tools that can't do without a model: the provider may be left out,
 * the model may not.
 */
const modelIds = { providerId: text.optional(), modelId: text }
/**
 * Exactly six hex digits after the hash, in either case. Short forms such as #fff and forms with
 * alpha are refused.
 */
const color = z.string().regex(/^#[\da-fA-F]{6}$/)
/**
 * Both ends are allowed.
 */
const between = (least: number, most: number) => z.number().min(least).max(most)
/**
 * The ids are read once, when the module loads, and any other string is refused.
 */
const idOf = (rows: readonly { id: string }[]) => z.enum(rows.map(({ id }) => id))

/**
 * partial() reaches only the outer fields: an empty object passes, but a crop that is given needs
 * all four numbers. The schema doesn't know the picture's size, so whether the crop lies inside it
 * is left to renderImageGeometry, which throws if it doesn't.
 */
export const applyImageGeometryTool = {
  name: 'applyImageGeometry',
  description:
    '按像素裁剪、顺时针旋转或镜像，把结果存成新的 PNG 图片节点。不打开对话框，不调用生成模型。crop 是定向后原图上的整数像素矩形，省略表示整幅；turns 为 0–3，每档 90 度。只处理本地图片，最长边 8192、最多 3600 万像素。返回 nodeId。',
  parameters: z
    .object({
      crop: z.object({ x: z.int().min(0), y: z.int().min(0), width: z.int().min(1), height: z.int().min(1) }),
      turns: z.literal([0, 1, 2, 3]),
      flipX: z.boolean(),
      flipY: z.boolean(),
    })
    .partial(),
}

/**
 * One row by one column passes the schema, as each axis is checked by itself; gridTiles is what
 * throws for fewer than two tiles.
 */
export const splitImageGridTool = {
  name: 'splitImageGrid',
  description:
    '将当前原图按 rows 行、columns 列切分成图片节点，逐张保存并保留原图，边界对齐整数像素，不调用生成模型。每轴 1–10，合计至少两格。',
  parameters: z.object({ rows: z.int().min(1).max(10), columns: z.int().min(1).max(10) }),
}

/**
 * The strokes default to an empty list, so undo, redo, clear, save and cancel can be called with
 * just a mode and an action. The schema doesn't tie a tool to its points: that a rectangle needs
 * two corners, or a text its words, is told in the description alone. One call holds at most 100
 * strokes of 2000 points.
 */
export const editImageMarksTool = {
  name: 'editImageMarks',
  description:
    '按原图像素坐标编辑图片标记或局部重绘蒙版。mark 模式支持画笔、橡皮擦、矩形、圆形和文字，save 另存为新图片节点并保留原图；inpaint 模式只准备选区，不启动生成。set 替换笔画，append 追加，undo、redo、clear、cancel 控制历史。points 是像素坐标；矩形和圆形需要两个对角点，文字需要一个起点和 text。',
  parameters: z.object({
    mode: z.enum(['mark', 'inpaint']),
    action: z.enum(['set', 'append', 'undo', 'redo', 'clear', 'save', 'cancel']),
    strokes: z
      .array(
        z.object({
          tool: z.enum(['brush', 'eraser', 'rectangle', 'circle', 'text']),
          color: color.default('#ff4545'),
          size: between(1, 500).default(16),
          points: z
            .array(z.object({ x: z.number().min(0), y: z.number().min(0) }))
            .min(1)
            .max(2000),
          text: z.string().max(4000).optional(),
        }),
      )
      .max(100)
      .default([]),
  }),
}

/**
 * A side that is left out is not extended. The description writes the limit out as 400, so a
 * change of MOST_EXTENSION needs a change of that text too.
 */
const side = between(0, MOST_EXTENSION).default(0)
/**
 * Four zeros pass the schema, and the ratio may be any text of 1 to 32 characters. The stricter
 * rules for both stand in the description.
 */
export const prepareImageOutpaintTool = {
  name: 'prepareImageOutpaint',
  description:
    '按四边扩展百分比准备扩图节点（扩展后的图和蒙版），不打开对话框，不提交生成。left/right/top/bottom 为 0–400，至少一边大于 0；ratio 为 free 或宽:高，anchorX/anchorY 为 0–1。modelId 必须是支持蒙版扩图的图片模型。省略 prompt 时使用与界面相同的延展说明。返回 nodeId，用户确认后再生成。',
  parameters: z.object({
    ...modelIds,
    prompt: z.string().min(2).max(10_000).optional(),
    left: side,
    right: side,
    top: side,
    bottom: side,
    ratio: text.max(32).default('free'),
    anchorX: between(0, 1).default(0.5),
    anchorY: between(0, 1).default(0.5),
  }),
}

/**
 * The intents are ids of imageIntents without their "image:" prefix. Erasing an object is left out
 * because it needs a mask, which these parameters can't carry. The prompt is trimmed before its
 * length is checked, so blanks alone are refused.
 */
export const prepareImageIntentTool = {
  name: 'prepareImageIntent',
  description:
    '为元素编辑、透明背景、人像质感、造型调整或高清重绘创建图片生成节点并连接原图，不打开面板，不提交生成。模型、尺寸和比例先查 getImageTools；省略 size 或 ratio 时沿用当前节点，高清重绘则按原图计算。透明背景会请求 png。擦除物体和标注需要蒙版，不能用本函数代替。返回 nodeId，用户确认后再对新节点调用 generateImage。',
  parameters: z.object({
    intent: z.enum(['edit-element', 'remove-background', 'portrait-texture', 'restyle', 'ai-redraw']),
    prompt: z.string().trim().min(1).max(10_000),
    ...modelIds,
    size: text.optional(),
    ratio: text.optional(),
    quality: text.optional(),
  }),
}

/**
 * Takes no model or size, as prepareLayers chooses both from the node's data and the models at
 * hand.
 */
export const prepareImageLayersTool = {
  name: 'prepareImageLayers',
  description:
    '按当前图片创建图层分离的图片生成节点并连接原图。不打开面板，不提交生成。返回 nodeId。用户确认费用后再对新节点调用 generateImage。',
  parameters: none,
}

export const getImageToolsTool = {
  name: 'getImageTools',
  description: '读取图片打光、多角度与全景的当前设置、预设和真实图片模型能力；仅查询，不发起生成。',
  parameters: none,
}

/**
 * One settings object serves all four kinds, and the schema doesn't refuse a lens for lighting or
 * a rim light for an angle. Each setting may be left out, and so may the whole object, which then
 * becomes an empty one. Azimuth runs to 180 on both sides, and both ends mean the same point
 * behind the subject.
 */
export const prepareImageVariationTool = {
  name: 'prepareImageVariation',
  description:
    '按与界面相同的打光、多角度或全景设置创建图片生成节点并连接原图。kind=lighting/angle/sphere/cylinder；只准备节点与提示词，不提交图片模型请求。模型与输出参数先查 getImageTools，再对新节点读取 getNodeTools，用户授权后才调用 generateImage。',
  parameters: z.object({
    kind: z.enum(['lighting', 'angle', 'sphere', 'cylinder']),
    settings: z
      .object({
        azimuth: between(-180, 180),
        elevation: between(-90, 90),
        distance: between(2, 10),
        lens: z.enum(['standard', 'wide']),
        viewMode: z.enum(['orbit', 'camera']),
        brightness: between(0, 100),
        lightColor: color,
        rimLight: z.boolean(),
        rimAzimuth: between(-180, 180),
        rimElevation: between(-90, 90),
        rimBrightness: between(0, 100),
        rimColor: color,
        preset: idOf(relightPresets),
        smartMode: z.boolean(),
        smartDesc: z.string().max(4000),
      })
      .partial()
      .default({}),
    ...modelIds,
    size: z.string().optional(),
    ratio: z.string().optional(),
  }),
}

export const listImagePresetsTool = {
  name: 'listImagePresets',
  description: '列出图片快捷预设（角色三视图、剧情推演四宫格等）的 id、名称、提示词与建议比例；仅查询。',
  parameters: none,
}

/**
 * Unlike in modelIds, the model may be left out here. A rule about provider and model together
 * can't sit on either field, so it is a refine on the whole object; noLoneProvider holds the
 * arguments for it.
 */
export const applyImagePresetTool = {
  name: 'applyImagePreset',
  description:
    '按快捷预设新建一个图片生成节点并连接当前图片，提示词已填好；不提交图片模型请求。省略模型时新节点按目录默认图片模型，预设比例只在该模型支持时使用。返回新节点 ID，用户授权后再对新节点调用 generateImage。',
  parameters: z
    .object({ presetId: idOf(imagePresets), providerId: text.optional(), modelId: text.optional() })
    .refine(...noLoneProvider),
}

/**
 * Naming a mode is enough to open it; closing takes an explicit visible: false.
 */
export const openPanoramaTool = {
  name: 'openPanorama',
  description:
    '打开或关闭当前图片的 sphere 球形全景或 cylinder 环绕预览，不调用生成模型。打开后可通过 getNodeTools 发现 getPanoramaView / setPanoramaView 进行校正，再用 capturePanorama 创建截图节点。',
  parameters: z.object({ mode: z.enum(['sphere', 'cylinder']), visible: z.boolean().default(true) }),
}

export const capturePanoramaTool = {
  name: 'capturePanorama',
  description:
    '按已打开全景预览的视角、校正和张数创建真实 PNG 截图节点，可合图或分图成组；每个视角 1280×720，不调用图片或视频模型。',
  parameters: none,
}

/**
 * No default here: a call has to say whether it opens or closes.
 */
export const setImagePreviewTool = {
  name: 'setImagePreview',
  description: '打开或关闭此节点已有图片的大图预览，与界面全屏预览按钮相同；不改变图片或调用模型。',
  parameters: z.object({ open: z.boolean() }),
}
