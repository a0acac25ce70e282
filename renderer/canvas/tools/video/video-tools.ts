// i18n-ignore-file
import { z } from 'zod'

/** What agents are told of the functions of nodes with a video. */
export const captureVideoFrameTool = {
  name: 'captureVideoFrame',
  description:
    '将当前视频的 current 当前帧、first 首帧或 last 尾帧截为真实 PNG 图片节点，保留原片，不调用图片或视频模型。current 固定调用瞬间的播放位置，截取该位置对应的实际画面；播放器已释放时沿用保留的进度。当前帧与尾帧返回实际画面时间，不用平均帧率估算，也不因较长的音轨错取画面。',
  parameters: z.object({ frame: z.enum(['current', 'first', 'last']).default('current') }),
}

/**
 * The schema checks each value by itself: only the action is required, and nothing here ties a
 * crop or a speed to its action, or puts the end after the start. The bounds of the speed also
 * stand in the description, so the two must change together.
 */
export const processVideoTool = {
  name: 'processVideo',
  description:
    '对当前视频执行 trim 截取、extractAudio 提取音轨、separate 分离音视频、crop 画面裁剪或 speed 音画同步变速（0.1–4倍，保持音高），复用界面处理，生成新的画布节点并保留原片，不调用生成模型。截取按所选起止精确到帧（此设备重新编码为高画质 H.264 MP4）；提取音轨与分离保持原音视频流不重新编码。',
  parameters: z.object({
    action: z.enum(['trim', 'extractAudio', 'separate', 'crop', 'speed']),
    start: z.number().min(0).optional(),
    end: z.number().positive().optional(),
    crop: z
      .object({ x: z.int().min(0), y: z.int().min(0), width: z.int().min(2), height: z.int().min(2) })
      .optional(),
    speed: z.number().min(0.1).max(4).optional(),
  }),
}
