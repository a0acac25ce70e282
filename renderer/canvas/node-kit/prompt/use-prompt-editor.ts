import { onBeforeUnmount, onMounted, shallowRef, toRaw, watch, type Ref } from 'vue'
import { sameJson } from '#contracts/json'
import {
  isPromptModel,
  promptModelFromText,
  promptModelToText,
  type PromptModel,
} from '#creative-core/prompt-model'
import { promptModelWithReferences } from '#renderer/canvas/core/ports/prompt-references'
import { translateUi } from '#renderer/i18n'
import { loadRichInput, type RichInput, type RichInputOptions } from '#renderer/rich-input'
import type { ReferenceMention } from './reference-menu-rows.ts'

type PromptEditorOptions = Pick<RichInputOptions, 'onCaret' | 'onKey'> & {
  /** What the editor is put into. */
  host: Readonly<Ref<HTMLElement | null>>
  model: Ref<PromptModel>
  text: Ref<string>
  references: () => readonly ReferenceMention[]
  placeholder: () => string
}

/** Edits a prompt in both its forms: the model with its tags, and the text in which markers stand for them. */
export function usePromptEditor({
  host,
  model,
  text,
  references,
  placeholder,
  ...listeners
}: PromptEditorOptions) {
  const editor = shallowRef<RichInput>()
  let gone = false
  /** What the editor has written and what hasn't come back yet from whoever keeps the model. */
  const underway: PromptModel[] = []

  onMounted(async () => {
    const { createRichInput } = await loadRichInput()
    if (gone) return
    const stored = isPromptModel(model.value) && model.value.length > 0
    editor.value = createRichInput({
      element: host.value!,
      model: stored ? toRaw(model.value) : promptModelFromText(text.value),
      label: () => translateUi('生成提示词'),
      placeholder,
      rewrite: written => promptModelWithReferences(written, references()),
      onChange: write,
      ...listeners,
    })
    editor.value.caretToEnd() // for whoever comes to it by a button
    write(editor.value.model())
  })
  onBeforeUnmount(() => {
    gone = true
    editor.value?.destroy()
  })

  function write(edited: PromptModel) {
    if (!sameJson(edited, underway.at(-1) ?? model.value)) {
      underway.push(edited)
      model.value = edited
    }
    text.value = promptModelToText(edited)
  }

  watch(model, changed => {
    // on a busy page an earlier version can come back while the user writes on: the editor knows better
    const own = underway.indexOf(toRaw(changed))
    underway.splice(0, own < 0 ? Infinity : own + 1)
    if (own < 0 && isPromptModel(changed)) editor.value?.show(toRaw(changed))
  })
  watch([references, placeholder], () => editor.value?.refresh(), { deep: true })

  return editor
}
