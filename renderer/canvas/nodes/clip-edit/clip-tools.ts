// i18n-ignore-file
import { z } from 'zod'
import { clipEditRatios, clipEditResolutions } from '#renderer/canvas/tools/ffmpeg/clip-size'

/** What agents are told of the functions of the clip editor. */
export const getClipTool = {
  name: 'getClip',
  description:
    '读取剪辑节点的轨道（顺序、来源节点与端口、片段时长、入点出点）、总时长、画面比例、清晰度、可选值和导出状态。durationSeconds 为 null 表示片段时长尚未读取，稍后重读。导出状态 export.status 为 idle、running、succeeded、failed 或 cancelled，成片路径在 export.output。调整顺序用 setReferenceOrder。',
  parameters: z.object({}),
}

/**
 * The schema checks only shape and plain limits. Whether a trim fits its clip, is long enough or
 * is listed twice depends on the loaded track, so `checkedTrims` decides that when the tool runs.
 */
export const setClipTrimTool = {
  name: 'setClipTrim',
  description:
    '设置片段的入点和出点（秒），与界面滑块相同；用 getClip 的 source 和 sourceHandle 指定片段，出点不得超过片段时长，片段至少 0.1 秒。批量校验，任一项不合法则全部不修改。导出运行中不可修改。不会触发导出。',
  parameters: z.object({
    trims: z
      .array(
        z.object({
          source: z.string(),
          sourceHandle: z.string(),
          start: z.number().min(0),
          end: z.number().positive(),
        }),
      )
      .min(1)
      .max(100),
  }),
}

/**
 * Both fields are optional here, so an empty call passes the schema and is refused only when the
 * tool runs.
 */
export const setClipOutputTool = {
  name: 'setClipOutput',
  description:
    '设置剪辑成片的画面比例 ratio 和清晰度 resolution，取值见 getClip 的 ratios 与 resolutions；只提供要改的项。导出运行中不可修改。不会触发导出。',
  parameters: z.object({
    ratio: z.enum(clipEditRatios).optional(),
    resolution: z.enum(clipEditResolutions).optional(),
  }),
}

/**
 * The file name that agents are told here is built in `runClipExport`; the two have to change
 * together.
 */
export const exportClipTool = {
  name: 'exportClip',
  description:
    '在此设备上按轨道顺序裁剪并拼接，生成剪辑成片并写回本节点，不调用生成模型、不扣积分。成片写入项目的 assets/<节点ID>/edit-<时间戳>.mp4，并替换本节点之前的成片。导出在后台运行，调用立即返回 status=running；用 getClip 查询 export.status 和成片路径，窗口需保持可见。已有导出运行时不重复启动。cancel=true 停止运行中的导出。',
  parameters: z.object({ cancel: z.boolean().optional() }),
}
