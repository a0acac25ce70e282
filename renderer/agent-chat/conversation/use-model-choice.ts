/*
 * Settles the model and reasoning effort of the next message. A choice made here lies on the draft
 * and overrides what the conversation used last; a watcher takes it away once the conversation
 * shows the same pair. The draft is only shallowly reactive, so a choice is replaced whole, never
 * changed in place.
 */
import { computed, watch } from 'vue'
import type { ConversationView } from '#contracts/agent/conversation-view'
import { selectedTextModel, selectTextModel, textModelOptions } from '#renderer/models'
import type { ConversationDraft } from '#renderer/agent-chat/drafts/conversation-draft'

export type ModelChoice = ReturnType<typeof useModelChoice>

/** The model of the next message: what was chosen here, else what the conversation used last, else the usual one. */
export function useModelChoice(draft: ConversationDraft, view: () => ConversationView | undefined) {
  const used = computed(() => {
    const { providerId, modelId } = view() ?? {}
    return providerId && modelId ? JSON.stringify([providerId, modelId]) : ''
  })
  const usedEffort = computed(() => view()?.thinkingLevel?.replace(/^off$/, '') ?? '')

  const modelValue = computed({
    get: () =>
      draft.choice?.model || used.value || selectedTextModel.value || textModelOptions.value[0]?.value || '',
    set(model) {
      // Another model starts without an effort. Both old values are read before the assignment, or
      // the comparison would find the new model.
      draft.choice = { model, reasoningEffort: model === modelValue.value ? reasoningEffort.value : '' }
      selectTextModel(model)
    },
  })
  const reasoningEffort = computed<string>({
    // An empty effort counts as chosen, so only a missing choice falls back to the used one.
    get: () => draft.choice?.reasoningEffort ?? usedEffort.value,
    set: effort => (draft.choice = { model: modelValue.value, reasoningEffort: effort }),
  })

  watch([used, usedEffort], ([model, effort]) => {
    if (draft.choice?.model === model && draft.choice.reasoningEffort === effort) draft.choice = undefined
  })

  const model = computed(() => textModelOptions.value.find(({ value }) => value === modelValue.value))
  return { modelValue, reasoningEffort, model }
}
