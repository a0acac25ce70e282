// i18n-ignore-file
import { z } from 'zod'

export const controlPlaybackTool = {
  name: 'controlPlayback',
  description:
    '读取或控制当前节点播放器：status、play、pause、seek（time 秒）、configure（volume 0–1 / muted）及 fullscreen/exitFullscreen。只影响预览，不改原片。全屏仍受系统用户手势权限约束，失败会明确报错。',
  parameters: z.object({
    action: z.enum(['status', 'play', 'pause', 'seek', 'configure', 'fullscreen', 'exitFullscreen']),
    time: z.number().min(0).optional(),
    volume: z.number().min(0).max(1).optional(),
    muted: z.boolean().optional(),
  }),
}
