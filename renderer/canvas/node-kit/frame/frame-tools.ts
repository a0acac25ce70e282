// i18n-ignore-file
import { z } from 'zod'

/** What agents are told of the functions that every node has. */
export const focusNodeTool = {
  name: 'focusNode',
  description:
    '聚焦此节点及其编辑工具栏，与双击节点相同，视口会给工作区导航、Agent 面板和底部工具栏让出空间；不改节点内容。',
  parameters: z.object({}),
}

export const saveOutputTool = {
  name: 'saveOutputAsAsset',
  description:
    '将本节点一个输出另存为项目素材文件，与界面添加到素材库相同。handleId 使用输出端口 ID，path 是项目内相对路径，默认拒绝覆盖已有文件。文本节点另存为 .md/.markdown 时保留图片和附件链接的目标，原正文保持原位。',
  parameters: z.object({ handleId: z.string().min(1), path: z.string().min(1).max(4096) }),
}
