// i18n-ignore-file: models read this
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'

/**
 * Shared by `read` and `write`, which both require it, so a change to its wording or limits
 * reaches both tools. `list` takes an optional `pathPrefix` instead, since it can start from the
 * whole workspace. The schema itself only asks for a string: that the path is relative is said in
 * the description, which guides the model but does not make a validator refuse an absolute path.
 */
const path = { type: 'string', description: '工作区内的相对路径' }

/** The project's files, by the operation of the store that each calls. */
export const FILE_TOOLS = {
  list: {
    name: 'listWorkspaceFiles',
    replay: 'safe',
    description:
      '分页列出当前工作区的文件（图片、视频、音频、文本、技能等），返回路径、类型和大小。hasMore 为 true 时，把 nextOffset 作为 offset 再次调用。',
    parameters: {
      type: 'object',
      properties: {
        pathPrefix: { type: 'string', description: '目录前缀，如 assets/ 或 skills/' },
        limit: { type: 'integer', minimum: 1, maximum: 500 },
        offset: { type: 'integer', minimum: 0 },
      },
    },
  },
  read: {
    name: 'readWorkspaceFile',
    replay: 'safe',
    description:
      '读取一个工作区文件：文本按 UTF-8 返回，二进制按 base64 返回。offset 是字节位置，每次读取受 maxBytes 限制；truncated 为 true 时用 nextOffset 继续读取，不要把片段当成完整文件。',
    parameters: {
      type: 'object',
      properties: { path, maxBytes: { type: 'number' }, offset: { type: 'integer', minimum: 0 } },
      required: ['path'],
    },
  },
  write: {
    name: 'writeWorkspaceFile',
    description: '在工作区写入一个文本文件（新建或覆盖），最大 200KB。',
    parameters: {
      type: 'object',
      properties: { path, content: { type: 'string' }, mime: { type: 'string' } },
      required: ['path', 'content'],
    },
  },
} satisfies Record<string, AgentToolDefinition>
