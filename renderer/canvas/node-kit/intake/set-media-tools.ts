// i18n-ignore-file
import { z } from 'zod'

const parameters = (kind: string) =>
  z.object({
    path: z.string().min(1).max(4096),
    mimeType: z
      .string()
      .regex(new RegExp(`^${kind}/[a-zA-Z0-9.+-]+$`))
      .optional()
      .describe('通常从文件元信息识别；文件未声明类型时可补充'),
  })

/** What agents are told of the functions that put a file of the project into a node. */
export const setMediaTools = {
  image: {
    name: 'setImage',
    description:
      '选择工作区图片作为此节点的输出。普通素材会在节点内保留一份副本，已在节点文件夹中的文件直接共用；返回实际使用的路径，之后整理素材库不影响此节点。',
    parameters: parameters('image'),
  },
  video: {
    name: 'setVideo',
    description:
      '选择工作区视频作为此节点输出。普通素材保存内部副本，已有内部原片直接共享；返回实际保存路径，素材库后续整理不影响此节点。',
    parameters: parameters('video'),
  },
  audio: {
    name: 'setAudio',
    description:
      '选择工作区音频作为此节点输出。普通素材保存内部副本，已有内部原片直接共享；返回实际保存路径，素材库后续整理不影响此节点。',
    parameters: parameters('audio'),
  },
}
