/*
 * Registers four tools through which an agent reads the node's configuration, changes it, writes
 * its prompt and starts a generation. They work on the `generation` object handed in, so what an
 * agent sets is what the node itself orders with. Reading and configuring first run `prepare`, so
 * that answers and checks rest on fresh models and references. What can't be done is thrown as a
 * failure before anything is stored.
 */
import { failure } from '#contracts/errors'
import { wantedModel } from '#contracts/models/wanted-model'
import { promptModelFromText } from '#creative-core/prompt-model'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { tiedPrompt } from '#renderer/canvas/core/ports/prompt-references'
import { compactModelConfig } from '#renderer/canvas/node-kit/generation/models/compact-model-config'
import { withChoice } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { orderNotes } from '#renderer/canvas/node-kit/generation/order-notes'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { modelByKey } from '#renderer/canvas/tools/image-tools/image-models'
import { translateUi } from '#renderer/i18n'
import { configRefusal } from './config-refusal.ts'
import { generateImageTool, getConfigTool, setConfigTool, setPromptTool } from './function-texts.ts'
import { namedSettings } from './image-settings.ts'
import type { ImageGeneration } from './use-image-generation.ts'

/** Agents set the node up and generate with it, under the same checks as the user. */
export function useGenerationFunctions({ node, nodeTools }: NodeContext, generation: ImageGeneration) {
  const graph = useCanvasGraph()
  const { data, settings, references, quotes, run, deleting } = generation

  // The order matters: the references decide which source picture has to be read, so `settled`
  // waits for that reading last. The signal is looked at only at the end, and stops the caller
  // from going on.
  async function prepare(signal: AbortSignal) {
    await settings.loadFresh()
    await references.readAll().catch(() => {}) // without it there is no price
    await settings.settled()
    signal.throwIfAborted()
  }

  // The default applies to `undefined` only: then the held price is told, while an explicit `null`
  // gives an estimate of `null`.
  function present(price = quotes.held.value ?? null) {
    const { providerId = '', modelId = '' } = settings.model.value ?? {}
    const { format, ...named } = namedSettings(settings.current.value)
    return {
      config: { providerId, modelId, ...named, ...(format && { format }) },
      estimate: price && { points: price.points, source: price.source ?? 'server' },
      ...(settings.issue.value && { issue: translateUi(settings.issue.value) }),
      notes: orderNotes(graph, node),
    }
  }

  nodeTools.register({
    ...getConfigTool,
    async execute({ quote, modelId }, { signal }) {
      await prepare(signal)
      // Settings that aren't ready and a quote that fails both give `null`, so the agent still
      // gets its configuration.
      const priced = () => (settings.ready.value ? quotes.price(signal).catch(() => null) : null)
      return compactModelConfig(
        { ...present(quote ? await priced() : undefined), models: settings.models.value },
        settings.model.value?.modelId,
        modelId,
      )
    },
  })

  function assertIdle() {
    if (run.generating.value || deleting.value) throw failure('节点正在生成或删除，请稍后修改配置', 409)
  }
  nodeTools.register({
    ...setConfigTool,
    async execute({ providerId, modelId, size, ratio, ...others }, { signal }) {
      assertIdle()
      await prepare(signal)
      // Checked again, because a generation or deletion may have begun during the wait.
      assertIdle()
      const { value: models } = settings.models
      // Without a `modelId` the node keeps its model, and a `providerId` alone changes nothing.
      const model = modelId ? wantedModel(models, { providerId, modelId }) : modelByKey(models, data().model)
      if (!model) throw failure('请选择 getConfig 返回的有效图片模型')
      const pictures = references.references.value.filter(({ dataType }) => dataType === 'IMAGE')
      // Comes before the first write, so a refused call leaves the node's model and settings as
      // they were.
      const refusal = configRefusal(model, { size, ratio, ...others }, pictures.length)
      if (refusal) throw failure(refusal)
      // The model goes first: choosing it can refit the stored settings, which would overwrite
      // values set before.
      await settings.choose(model)
      settings.change({ ...withChoice(model, settings.current.value, { size, ratio }), ...others })
      await settings.settled()
      return present()
    },
  })

  nodeTools.register({
    ...setPromptTool,
    execute({ prompt, target }) {
      // A running generation doesn't block a new prompt; only a deletion does.
      if (deleting.value) throw failure('节点正在删除，请稍后修改', 409)
      Object.assign(
        data(),
        target === 'inpaint'
          ? { inpaintPrompt: prompt, inpaintPromptModel: promptModelFromText(prompt) }
          : tiedPrompt(prompt, references.mentions.value),
      )
      return { prompt, target }
    },
  })

  nodeTools.register({
    ...generateImageTool,
    async execute({ expectedGroupPoints }, { signal }) {
      // With a job pending, `generate` starts by fetching that one, which needs no fresh settings.
      if (!generation.pending.value) await prepare(signal)
      return generation.generate({ signal, expectedPoints: expectedGroupPoints })
    },
  })
}
