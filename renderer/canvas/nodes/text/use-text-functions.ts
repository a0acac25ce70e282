import { failure } from '#contracts/errors'
import { wantedModel } from '#contracts/models/wanted-model'
import { tiedPrompt } from '#renderer/canvas/core/ports/prompt-references'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { registerAll } from '#renderer/canvas/node-kit/functions/register-all'
import { parseStoredModelKey, storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { assertNobodyWrites } from '#renderer/keys'
import { textFunctions } from './text-function-texts.ts'
import type { TextNode } from './use-text-node.ts'

/** What agents, and the documents, can do with a text node. */
export function useTextFunctions({ node, nodeTools }: NodeContext, textNode: TextNode) {
  const { document, writing, view, background, toStoryboard } = textNode
  const { text, path, loaded, error } = document
  const { models, generating } = writing
  const files = useCanvasService('workspaceFiles')
  const config = () => {
    const { providerId = '', modelId } = models.chosen.value ?? parseStoredModelKey(node.data.model)
    return { providerId, modelId, prompt: String(node.data.prompt ?? '') }
  }
  async function whenLoaded(refusal: string) {
    await document.ready()
    if (!loaded.value) throw failure(refusal, 409)
  }
  /** Undo brings back what an agent replaces, but only until the canvas is closed. */
  async function keepFormer(wanted = '') {
    if (!text.value.trim() || text.value === wanted) return
    await document.flush()
    await files().keep(path)
  }

  registerAll(nodeTools, textFunctions, {
    async createStoryboard(options) {
      await document.ready()
      if (!writing.free.value) throw failure('文本正在生成或尚未加载，请稍后再试', 409)
      return toStoryboard({ ...options, byAgent: true })
    },
    async getText({ offset, limit }) {
      await whenLoaded('正文尚未加载')
      const end = offset + limit
      const { length: totalLength } = text.value
      const hasMore = end < totalLength
      return {
        text: text.value.slice(offset, end),
        path,
        totalLength,
        hasMore,
        nextOffset: hasMore ? end : null,
      }
    },
    async setText({ text: wanted, expectedText }) {
      await whenLoaded('文本尚未加载')
      function assertAsRead() {
        if (generating.value) throw failure('文本生成中，请稍后修改', 409)
        if (expectedText !== undefined && text.value !== expectedText && text.value !== wanted)
          throw failure('文档内容已变化，请重新读取后编辑', 409)
      }
      assertAsRead()
      await keepFormer(wanted)
      assertAsRead()
      document.put(wanted, 'agent')
      document.rest('agent')
      await document.save()
      return { text: wanted }
    },
    async getConfig() {
      await models.load()
      return {
        config: config(),
        modelAvailable: models.chosen.value !== undefined,
        models: models.list.value,
      }
    },
    async setConfig({ providerId, modelId, prompt }, { signal }) {
      await models.load()
      signal.throwIfAborted()
      if (generating.value) throw failure('文本正在生成', 409)
      if (modelId)
        node.data.model = storedModelKey(wantedModel(models.list.value ?? [], { providerId, modelId }))
      if (prompt !== undefined)
        Object.assign(node.data, tiedPrompt(prompt, writing.references.mentions.value))
      return config()
    },
    async generateText(_, { signal }) {
      await Promise.all([document.ready(), models.list.value ?? models.load()])
      function assertReady() {
        signal.throwIfAborted()
        if (error.value) throw failure(error.value, 409)
        if (!writing.ready.value) throw failure('请先读取配置并设置有效模型与提示词，等待当前生成完成', 409)
      }
      assertReady()
      await keepFormer()
      assertReady()
      writing.start()
      return { status: 'running' }
    },
    async reloadText({ expectedText }, { signal }) {
      if (generating.value || document.loading.value || text.value !== expectedText)
        throw failure('正文已变化或正在处理，请重新读取', 409)
      await document.reload(signal)
      if (error.value) throw failure(error.value, 409)
      return { text: text.value }
    },
    async setTextEditor({ open, fullscreen }) {
      await whenLoaded('正文尚未加载')
      if (open) assertNobodyWrites()
      view.expanded = open
      view.fullscreen = fullscreen ?? (open && view.fullscreen)
      return { open, fullscreen: view.fullscreen, readOnly: !writing.free.value }
    },
    setTextStyle: style => ({ background: (background.value = style.background) }),
  })
}
