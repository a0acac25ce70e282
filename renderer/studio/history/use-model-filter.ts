/*
 * Builds the options of a model filter from the service's configuration, which is asked for once
 * per call. The options follow the filter's kind and start with an entry for all models, whose
 * value is the empty string.
 */
import { computed, h, shallowRef } from 'vue'
import { serviceApi, type ServiceConfig } from '#contracts/api/service'
import { translateUi } from '#renderer/i18n'
import { ModelLogoMark } from '#renderer/kit'
import { ask } from '#renderer/requests'
import type { HistoryKind } from './use-history.ts'
import { modelText } from './use-generation-texts.ts'

type ListedModel = NonNullable<ServiceConfig['models']>[number]

/** The models that a list of generations can be narrowed to. */
export function useModelFilter(filter: { kind: HistoryKind; model: string }) {
  const lists = shallowRef<Record<'image' | 'video', ListedModel[]>>({ image: [], video: [] })
  ask(serviceApi.config).then(
    ({ models = [], videoModels = [] }) => (lists.value = { image: models, video: videoModels }),
    () => undefined, // the chosen one is there in any case
  )

  return computed(() => {
    const { kind, model } = filter
    const option = ({ id, label }: ListedModel, group?: string) => ({
      ...{ value: id, label: label || modelText(id), group },
      leading: () => h(ModelLogoMark, { model: id, size: 16 }),
    })
    const all = [
      ...(kind === 'video' ? [] : lists.value.image.map(one => option(one, translateUi('图片模型')))),
      ...(kind === 'image' ? [] : lists.value.video.map(one => option(one, translateUi('视频模型')))),
    ]
    // With both kinds listed, a model that makes images and videos would appear twice; the first
    // entry wins, so it stands in the image group.
    const once = all.filter(({ value }, index) => all.findIndex(one => one.value === value) === index)
    // The chosen model keeps an option, without a group, while the lists are still empty or when
    // the kind leaves it out.
    const chosen = model && !once.some(({ value }) => value === model) ? [option({ id: model })] : []
    return [{ value: '', label: translateUi('全部模型') }, ...once, ...chosen]
  })
}
