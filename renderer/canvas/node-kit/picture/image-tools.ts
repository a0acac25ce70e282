// i18n-ignore-file
import { z } from 'zod'

/** What agents are told of the functions of image nodes. */
export const setImageTool = {
  name: 'setImage',
  description:
    '选择工作区图片作为此节点的输出。普通素材会在节点内保留一份副本，已在节点文件夹中的文件直接共用；返回实际使用的路径，之后整理素材库不影响此节点。',
  parameters: z.object({
    path: z.string().min(1).max(4096),
    mimeType: z
      .string()
      .regex(/^image\/[a-zA-Z0-9.+-]+$/)
      .optional()
      .describe('通常从文件元信息识别；文件未声明类型时可补充'),
  }),
}

/**
 * `open` is the wanted state, not a toggle, so repeating a call asks for the same thing again. A
 * call without it doesn't fit the schema.
 */
export const setImagePreviewTool = {
  name: 'setImagePreview',
  description: '打开或关闭此节点已有图片的大图预览，与界面全屏预览按钮相同；不改变图片或调用模型。',
  parameters: z.object({ open: z.boolean() }),
}
