// i18n-ignore-file: agents read it
import { z } from 'zod'

/** What agents are told of the functions that all generating nodes have. */
const page = {
  offset: z.int().min(0).default(0),
  limit: z.int().min(1).max(100).default(30),
}
const reference = z.object({ source: z.string().min(1), sourceHandle: z.string().min(1) })

export const getReferencesTool = {
  name: 'getReferences',
  description: '读取当前节点真实输入参考的顺序、源节点、端口、类型与是否有可用内容；不展开媒体或正文。',
  parameters: z.object(page),
}

export const setReferenceOrderTool = {
  name: 'setReferenceOrder',
  description:
    '按 source/sourceHandle 重排当前节点所有输入参考，与界面拖动排序相同；mode=replace 时必须完整提供参考；mode=move 可只给需移动的参考，插在 before 前，省略 before 移到末尾，适用于大参考列表分批处理。不新增或删除连线，首尾帧按此顺序解释。',
  parameters: z.object({
    references: z.array(reference).max(100),
    mode: z.enum(['replace', 'move']).default('replace'),
    before: reference.optional(),
  }),
}

export const getGenerationStatusTool = {
  name: 'getGenerationStatus',
  description:
    '读取本次打开节点以来的生成状态（idle、running、pending、succeeded、failed）；图片和视频节点另含 phase、message 和 requestId。saving 表示已生成、正在保存。pending 表示任务尚未确认或结果尚未取回，再次调用本节点的生成函数只会继续取回同一任务，不要新建节点重新生成。只有 cancelled=true 才表示已取消或在提交前停止；是否扣费见 error。outputs 可能来自更早的生成：idle 不代表没有输出，只有 succeeded 表示本次生成成功。',
  parameters: z.object({}),
}

export const cancelGenerationTool = {
  name: 'cancelGeneration',
  description:
    '请求停止正在运行的后台生成。cancellationRequested 只表示已发出停止请求，最终状态用 getGenerationStatus 查询。不删除已有输出，也不保证生成服务撤销任务或费用。',
  parameters: z.object({}),
}

export const getOutputHistoryTool = {
  name: 'getOutputHistory',
  description: '分页列出此节点已保存的图片或视频结果，返回工作区文件引用；不调用模型。',
  parameters: z.object(page),
}

const setResultTool = (name: string, noun: string) => ({
  name,
  description: `把项目内已有的${noun}设为此节点的当前结果，与替换或恢复历史结果相同；保留生成参数，不生成，也不删除文件。`,
  parameters: z.object({ path: z.string().min(1).max(4096) }),
})
export const setResultTools = {
  image: setResultTool('setImage', '图片'),
  video: setResultTool('setVideo', '视频'),
}

/** A page of a list, with the way to the next one. */
export function pageOf<Item>(all: readonly Item[], { offset, limit }: { offset: number; limit: number }) {
  const hasMore = offset + limit < all.length
  const items = all.slice(offset, offset + limit)
  return { items, total: all.length, hasMore, nextOffset: hasMore ? offset + limit : null }
}

/** For a schema with both ids as options: a provider alone names no model. */
export const noLoneProvider = [
  ({ providerId, modelId }: { providerId?: string; modelId?: string }) => !providerId || !!modelId,
  'providerId 与 modelId 必须同时提供',
] as const
