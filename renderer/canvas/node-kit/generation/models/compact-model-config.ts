type Listed = { providerId: string; modelId: string; label: string }

/** What a generating node answers to `getConfig`. */
export type ModelConfigAnswer = { models: readonly Listed[]; modeGuide?: readonly { modelId: string }[] }

/** More than that would crowd out the rest of an agent's context. */
const MOST_BYTES = 64 * 1024

const jsonByteLength = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length

/** The answer with only the model that was asked for; a long one with only the present model in full. */
export function compactModelConfig<Answer extends ModelConfigAnswer>(
  answer: Answer,
  currentModelId: string | undefined,
  filter?: string,
) {
  const guideOf = (id?: string) =>
    answer.modeGuide && { modeGuide: answer.modeGuide.filter(({ modelId }) => modelId === id) }
  if (filter) {
    const models = answer.models.filter(({ modelId }) => modelId === filter)
    return { ...answer, models, ...guideOf(filter), modelFilter: filter, modelFilterMatched: models.length }
  }
  if (jsonByteLength(answer) <= MOST_BYTES) return answer
  const named = ({ providerId, modelId, label }: Listed) => ({ providerId, modelId, label })
  return {
    ...answer,
    models: answer.models.map(model => (model.modelId === currentModelId ? model : named(model))),
    ...guideOf(currentModelId),
    modelsCompacted: true,
    modelsCompactedNote:
      'Only the current model lists full capabilities. Call getConfig({ modelId }) for the full entry and modeGuide of any listed model.',
  }
}
