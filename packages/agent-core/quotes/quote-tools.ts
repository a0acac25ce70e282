/*
 * Answers two tool calls, one that lists the models of a kind and one that prices a single
 * generation. Both check their arguments first and then narrow the models to the kind asked for. A
 * quote goes on to find the wanted model, lay the wishes over its defaults and pass the order to
 * `estimate`. Both get their settings from `settingsFor`, so the defaults that the list shows are
 * those a quote uses when nothing is wished.
 */
import type { z } from 'zod'
import type { ExecutableAgentTool } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import type { GenerationEstimate } from '#contracts/generation/generation-records'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import type { MediaModel } from '#contracts/models/media-models'
import { imageDefaults, textVideoOptions, videoDefaults } from '#contracts/models/model-defaults'
import { customerModelName } from '#contracts/models/model-display'
import { wantedModel } from '#contracts/models/wanted-model'
import { untilAborted } from '#contracts/until-aborted'
import { ANY_PROMPT, GENERATION_QUOTE_TOOLS, listSchema, quoteSchema } from './quote-tool-texts.ts'

export type QuoteToolsOptions = {
  /** The service's models, the default one of each kind first. */
  models(signal?: AbortSignal): Promise<MediaModel[]>
  estimate(kind: MediaModel['type'], order: JsonRecord): Promise<GenerationEstimate>
}

type Wish = Partial<z.infer<typeof quoteSchema>>

/** Prices as a new node with the same settings shows them. Nothing is ordered. */
export function createQuoteTools({ models, estimate }: QuoteToolsOptions): ExecutableAgentTool[] {
  // Filtering keeps the order, so the first model left is still the default of its kind.
  const modelsOf = async (kind: string, signal?: AbortSignal) =>
    (await models(signal)).filter(model => model.type === kind)

  return [
    {
      ...GENERATION_QUOTE_TOOLS.listGenerationModels,
      async execute(args, { signal } = {}) {
        const { kind } = checked(listSchema, args)
        const offered = await modelsOf(kind, signal)
        return { kind, defaultModel: offered[0]?.modelId ?? null, models: offered.map(describeModel) }
      },
    },
    {
      ...GENERATION_QUOTE_TOOLS.quoteGeneration,
      async execute(args, { signal } = {}) {
        // Kind, model and prompt are taken out, so `wish` holds settings alone.
        const { kind, model: wanted, prompt, ...wish } = checked(quoteSchema, args)
        const model = wantedModel(await modelsOf(kind, signal), { modelId: wanted })
        const { modelId: id } = model
        const settings = settingsFor(model, wish)
        // A prompt of spaces trims to an empty string and is replaced like a missing one.
        const order = {
          model: id,
          providerId: model.providerId,
          prompt: prompt?.trim() || ANY_PROMPT,
          ...settings,
        }
        // `estimate` takes no signal, so the wait for it is what gets the signal.
        const { points, quote } = await untilAborted(estimate(kind, order), signal)
        // A price of 0 is kept, as `??` passes over only null and undefined. Null means that no
        // price was given.
        const price = points ?? quote?.points ?? null
        return {
          kind,
          model: id,
          name: customerModelName(id),
          settings,
          points: price,
          generationStarted: false,
        }
      },
    },
  ]
}

function describeModel(model: MediaModel) {
  const options =
    model.type === 'image'
      ? {
          sizes: model.imageSizes,
          ratios: model.imageRatios,
          qualities: model.quality,
          maxCount: model.maxCount ?? 1,
        }
      : { ...textVideoOptions(model), audio: model.audio ?? false }
  return {
    id: model.modelId,
    name: customerModelName(model.modelId),
    options,
    defaults: settingsFor(model, {}),
  }
}

/** What was wished of this kind of model, and the defaults for the rest. */
function settingsFor(model: MediaModel, wish: Wish) {
  const { count, quality, ratio, resolution, generateAudio, creativeMode } = wish
  // Unset wishes are removed before the spread; otherwise an undefined `count` would overwrite the
  // default.
  if (model.type === 'image') return { ...given(imageDefaults(model, wish)), ...given({ count, quality }) }
  // A wish about sound counts only where the model leaves it optional; for other models it is
  // dropped.
  const sound = model.audio === 'optional' ? generateAudio : undefined
  return {
    mode: 'text',
    ...given(videoDefaults(model, wish)),
    ...given({ ratio, resolution, creativeMode, generateAudio: sound }),
  }
}

/**
 * Zero and false are kept, so a wish for no sound survives.
 */
const given = (values: object) =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined && value !== ''))

function checked<Schema extends z.ZodObject>(schema: Schema, args: unknown) {
  const { data, error } = schema.safeParse(args)
  if (!error) return data
  // A problem with the arguments as a whole, such as an unknown key, has an empty path and is
  // shown under `(arguments)`.
  const issues = error.issues.map(({ path, message }) => `${path.join('.') || '(arguments)'}: ${message}`)
  throw failure(msg`询价参数无效：${issues.join('; ')}`)
}
