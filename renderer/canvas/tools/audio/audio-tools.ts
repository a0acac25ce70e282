// i18n-ignore-file
import { z } from 'zod'

/** What agents are told of the functions of audio nodes. */
export const analyzeSilenceTool = {
  name: 'analyzeSilence',
  description:
    '按当前音轨的绝对音量阈值与最短静音时长分析切分，打开可试听、可修改的分段预览，返回原片秒数和分段；不识别语义或对白，不调用模型，不自动导出。确认后可用processAudio的clip参数导出用户选定范围。',
  parameters: z.object({
    thresholdDb: z.number().min(-90).max(-5).optional(),
    minSilence: z.number().min(0.05).max(10).optional(),
    padding: z.number().min(0).max(1).optional(),
  }),
}

/**
 * Just `action` is required, so a call may come without the field that its action works on, such
 * as `speed`. Each number is bounded by itself: { start: 5, end: 2 } passes this schema, while
 * areValidRanges refuses it, because a start has to come before its end.
 */
export const processAudioTool = {
  name: 'processAudio',
  description:
    '对当前音频执行 speed 变速（0.1–4 倍，保持音高）、clip 按 segments 起止秒数顺序截取并拼接，或 convert 转换为 format（mp3 320k / m4a AAC 256k / wav 16 位 / flac 无损）。复用界面处理，创建新的音频节点并保留原件，不调用生成模型。',
  parameters: z.object({
    action: z.enum(['speed', 'clip', 'convert']),
    speed: z.number().min(0.1).max(4).optional(),
    segments: z
      .array(z.object({ start: z.number().min(0), end: z.number().positive() }))
      .min(1)
      .max(100)
      .optional(),
    format: z.enum(['mp3', 'm4a', 'wav', 'flac']).optional(),
  }),
}
