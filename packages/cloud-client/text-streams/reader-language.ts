import type { IncomingMessage } from 'node:http'
import { customerModelName } from '#contracts/models/model-display'
import { modelDescription, modelProfileLocale } from '#contracts/models/model-profiles'
import { getLocale } from '#runtime-core/translation'

/** The language of the models' descriptions. */
export function descriptionLocale({ headers }: IncomingMessage) {
  return modelProfileLocale((headers['accept-language'] ?? getLocale()).split(/[,;]/)[0])
}

/** A model under its public name, with its line of description in the reader's language. */
export function describeForReader<Model extends { modelId: string }>(model: Model, locale: string) {
  const description = modelDescription(model.modelId, locale)
  return {
    ...model,
    label: customerModelName(model.modelId),
    ...(description && { description, note: description }),
  }
}
