import { ElMessage } from 'element-plus'
import { computed, reactive, readonly, ref, shallowRef } from 'vue'
import type { NodeReference } from '#contracts/agent/turn-events'
import { failure } from '#contracts/errors'
import {
  isPromptModel,
  promptModelFromText,
  promptModelToText,
  type PromptModel,
} from '#creative-core/prompt-model'
import { referenceSlotsSchema, type DirectorMode } from '#director-document/schema/activity'
import type { Director } from '#renderer/director/model/use-director'
import { useGenerationClient } from '#renderer/generation'
import { userErrorText } from '#renderer/i18n'
import type { ListedTextModel } from '#renderer/models'
import { useActivities } from './run/activities.ts'
import { runAssistant, type RunResult } from './run/run-assistant.ts'

/** What is wired into the node, in the order of the prompt's markers. */
export type AssistantReferences = {
  /** A reference without content has no value. */
  list(): NodeReference[]
  history(): unknown
  /** Waits until all is whole, brings the prompt's tags up to date, and fails where one is gone. */
  preparePrompt(): Promise<void>
  /** Waits for texts that are yet to be read or written, and leaves the prompt alone. */
  completeAll(): Promise<void>
}

export type Assistant = ReturnType<typeof useAssistant>

export const MOST_REFERENCES = 8
export const NO_MODEL = '请先在导演台里选择用于规划的模型'

export const modelKey = ({ providerId, modelId }: Pick<ListedTextModel, 'providerId' | 'modelId'>) =>
  JSON.stringify([providerId, modelId])

/** A node's assistant: what is being written to it, its model and its runs. */
export function useAssistant(director: Director, references: AssistantReferences) {
  const { data, tasks } = director
  const client = useGenerationClient()
  const activities = useActivities(director)
  const models = shallowRef<ListedTextModel[]>([])
  const modelsLoading = ref(false)
  const sending = ref(false)
  const chosenModel = computed(() => models.value.find(model => modelKey(model) === data.model))

  const promptModel = computed<PromptModel>({
    get: () =>
      isPromptModel(data.promptModel)
        ? data.promptModel
        : data.prompt
          ? promptModelFromText(data.prompt)
          : [],
    // a node that nobody has written in gains no field
    set: lines => void ((data.promptModel ?? promptModelToText(lines)) && (data.promptModel = lines)),
  })
  const prompt = computed({
    get: () => data.prompt ?? '',
    set: text => void (text === (data.prompt ?? '') || (data.prompt = text)),
  })
  const setPrompt = (text: string) =>
    void Object.assign(data, { prompt: text, promptModel: text ? promptModelFromText(text) : [] })

  async function fetchModels() {
    const list = await client.getModels()
    if (director.isDisposed()) throw failure('导演台已关闭', 409)
    if (!data.model && list[0]) data.model = modelKey(list[0])
    return (models.value = list)
  }

  async function chooseModel() {
    await fetchModels()
    if (!chosenModel.value) throw failure(NO_MODEL)
    if (!chosenModel.value.input.includes('image'))
      throw failure('所选文本模型不支持图片输入，请在模型设置确认图片能力，或更换支持看图的模型')
    return chosenModel.value
  }

  function checkedInput(text: string) {
    director.ensureDirectorReady()
    const [instruction, list] = [text.trim(), references.list()]
    if (!instruction) throw failure('请先输入提示词')
    if (list.length > MOST_REFERENCES) throw failure('每次最多引用 8 项素材')
    if (list.some(({ value }) => !value)) throw failure('引用节点暂无内容，请先补充引用内容')
    return {
      instruction,
      references: list,
      referenceHistory: referenceSlotsSchema.parse(references.history()),
    }
  }

  /** Takes what is written in the field, unless an agent brings an instruction of its own. */
  async function run(
    signal?: AbortSignal,
    mode: DirectorMode = director.aiMode.value,
    ownInstruction?: string,
  ): Promise<RunResult> {
    const isWritten = ownInstruction === undefined
    await director.saved()
    signal?.throwIfAborted()
    let input
    try {
      await (isWritten ? references.preparePrompt() : references.completeAll())
      signal?.throwIfAborted()
      input = checkedInput(ownInstruction ?? prompt.value)
    } catch (error) {
      return { ok: false, error: userErrorText(error) }
    }
    const written = { prompt: data.prompt, promptModel: data.promptModel }
    if (isWritten) setPrompt('')
    const result = await runAssistant(director, activities, {
      ...input,
      mode,
      signal,
      chooseModel,
      generate: client.generate,
    })
    // with its tags, which the bare text would have lost
    if (isWritten && !result.ok && !result.readOnly && !prompt.value.trim() && !director.isDisposed())
      Object.assign(data, written)
    return result
  }

  return {
    ...{
      director,
      activities,
      models,
      modelsLoading,
      chosenModel,
      fetchModels,
      prompt,
      promptModel,
      setPrompt,
      run,
    },
    /** From the press to the end of its run, which may have to wait for a reference. */
    sending: readonly(sending),
    referenceCount: computed(() => references.list().length),
    /** Where the reader is in the list of runs, which is taken away whenever something else is shown. */
    place: reactive({ atEnd: true, offset: 0 }),

    async loadModels() {
      if (modelsLoading.value) return
      modelsLoading.value = true
      await fetchModels().catch(error => director.report(error, '模型加载失败'))
      modelsLoading.value = false
    },

    /** A run that has a row tells of its failure there. */
    async send() {
      const last = tasks.value.at(-1)?.id
      sending.value = true
      const { ok, cancelled, error } = await run().finally(() => (sending.value = false))
      if (!ok && !cancelled && tasks.value.at(-1)?.id === last) ElMessage.error(error)
    },
  }
}
