import { failure } from '#contracts/errors'

const storyboardErrorMessages = {
  changed: '分镜已变化，请重新读取',
  shotLimit: '每张分镜表最多 200 镜',
  textLimit: '每个字段最多 20000 字',
  duration: '请填写大于 0 且不超过 600 秒的时长',
  duplicate: '请为每个镜头使用唯一编号',
  columnValue: '请核对分镜自定义列与字段值',
  import: '请检查分镜文件的格式',
}

/** A broken rule of the board: its words for users and agents, and a code such as "storyboard:changed". */
export const storyboardError = (name: keyof typeof storyboardErrorMessages) =>
  failure(storyboardErrorMessages[name], 422, { code: `storyboard:${name}` })
