import { until } from '@vueuse/core'
import { computed } from 'vue'
import { failure } from '#contracts/errors'
import { pause } from '#contracts/pause'
import { isPlaceholderLabel } from '#contracts/workspace/placeholder-label'
import { documentText } from '#creative-core/document-text'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasWork, type CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { TextNodeDocument } from '#renderer/canvas/editing/texts/text-document'
import { useGenerationRun } from '#renderer/canvas/node-kit/generation/job/use-generation-run'
import { useNodeReferences } from '#renderer/canvas/node-kit/generation/references/use-node-references'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { useGenerationClient } from '#renderer/generation'
import { showErrorToast } from '#renderer/kit'
import { useTextModels } from './use-text-models.ts'

/** How often a text that is arriving is drawn anew. */
const SHOW_EVERY_MS = 50
/** How long a page may still run after the browser has broken off its streams to leave it. */
const PAGE_GOES_MS = 3000
/** Of the text, in an answer about the generation. */
const TOLD_LENGTH = 1000

export type TextWriting = ReturnType<typeof useTextWriting>

/** Has a model write the node's text anew. What has arrived stays when it is stopped or breaks off. */
export function useTextWriting(context: NodeContext, document: TextNodeDocument) {
  const { node, nodeEvent } = context
  const { text, path } = document
  const graph = useCanvasGraph()
  const client = useGenerationClient()
  const models = useTextModels(node, client)
  const references = useNodeReferences(context)
  const beginWork = useCanvasWork()
  const prompt = () => String(node.data.prompt ?? '').trim()
  let current = new AbortController()
  const cancel = () => current.abort()
  let isRemoved = false

  const { run, generating, outcome } = useGenerationRun(context, {
    cancel,
    mapOutputs() {
      const { length } = text.value
      const value = text.value.slice(0, TOLD_LENGTH)
      return {
        text: { dataType: 'STRING', value, path, totalLength: length, truncated: length > TOLD_LENGTH },
      }
    },
    extraStatus: () => ({ phase: 'running', message: '' }),
    // canvases of earlier versions have this flag
    idleStatus: () => (node.data.storyboardSplitSucceeded === true ? { status: 'succeeded' } : undefined),
    onChange({ outcome }) {
      if (typeof node.data.storyboardSplitSucceeded === 'boolean')
        node.data.storyboardSplitSucceeded = outcome === 'succeeded'
    },
  })
  /** The text is there, and nothing else is being done to it. */
  const free = computed(() => document.loaded.value && !document.conflict.value && !generating.value)
  const ready = computed(() => free.value && models.chosen.value !== undefined && prompt() !== '')

  async function prepare(work: CanvasWork) {
    const wanted = node.data.model
    await work.step(document.flush())
    if (!(await work.step(models.load()))) throw failure('模型读取失败')
    const model = models.chosen.value
    if (!model || node.data.model !== wanted) throw failure('原模型已不可用，请确认模型后重试')
    await work.step(references.preparePrompt())
    const given = references.references.value.map(({ source, dataType, value }) => {
      if (value === undefined) throw failure('引用节点暂无内容，请先补充引用内容')
      const name = graph.findNode(source)!.data.label ?? ''
      return {
        dataType: String(dataType),
        value: typeof value === 'string' ? documentText(value) : value,
        ...(!isPlaceholderLabel(name) && { name }),
      }
    })
    return { providerId: model.providerId, modelId: model.modelId, prompt: prompt(), references: given }
  }

  async function write() {
    const { signal: stopped } = (current = new AbortController())
    const work = beginWork({ nodes: [node], message: '画布节点已变化，请重新操作', signal: stopped })
    let arrived = ''
    const show = () => arrived.trim() && document.put(arrived, 'model')
    const showing = setInterval(show, SHOW_EVERY_MS)
    try {
      const request = await prepare(work)
      const answer = await client.generate({
        ...request,
        signal: work.signal,
        onEvent(event) {
          work.check()
          if (event.type === 'text') arrived += event.delta
          if (event.type !== 'retry') return
          show() // it stays until the next attempt says something
          arrived = event.text
        },
      })
      if (!answer.text.trim()) throw failure('生成失败')
      arrived = answer.text
    } catch (error) {
      // perhaps because the page goes: what is saved now would take the place of the whole text
      if (error instanceof Error && error.cause instanceof TypeError)
        await pause(PAGE_GOES_MS, work.signal).catch(() => {})
      showErrorToast(error, '生成失败')
      throw error
    } finally {
      clearInterval(showing)
      show()
      if (work.signal.aborted && (isRemoved || !stopped.aborted)) document.giveUp()
      document.rest('model')
      if (document.dirty.value) await document.save().catch(failSave)
    }
  }

  function failSave(error: unknown) {
    showErrorToast(error, '文本保存失败')
    throw error
  }

  nodeEvent.on('save', reason => {
    if (reason === 'reload' && generating.value) throw failure('文本正在生成，请完成后再刷新节点', 409)
  })
  nodeEvent.on('leave', () => (generating.value ? 'free' : undefined))
  nodeEvent.on('delete', async () => {
    isRemoved = true
    cancel()
    await until(generating).toBe(false)
    isRemoved = false
    // a text that was never read has nothing to lose
    if (document.loaded.value && document.error.value) throw failure(document.error.value, 409)
  })

  return {
    models,
    references,
    generating,
    outcome,
    free,
    ready,
    cancel,
    start() {
      if (ready.value) run(() => document.order(write)).catch(() => {}) // the user was told, and agents ask
    },
  }
}
