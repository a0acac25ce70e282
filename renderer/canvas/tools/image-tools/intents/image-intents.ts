/*
 * Lists the edits that a model can be asked to make to a picture, and finds the models able to
 * make each. An intent carries its own wording and, where editing alone isn't enough, a test of
 * the model. The lookup by id serves both the model filter here and the code that prepares the
 * node.
 */
import {
  PhEraser,
  PhHighDefinition,
  PhMagicWand,
  PhSelectionBackground,
  PhTShirt,
  PhUserFocus,
} from '@phosphor-icons/vue'
import type { Component } from 'vue'
import type { ImageModel, MediaModel } from '#contracts/models/media-models'
import { referenceModels } from '#renderer/canvas/tools/image-tools/image-models'

/** Something that a model is to do to a picture. Its texts are translation keys. */
export type ImageIntent = {
  id: string
  label: string
  icon: Component
  /** Empty where the user writes it. */
  prompt: string
  /** What a model must be able to do beside editing. */
  needs?: (model: ImageModel) => unknown
}

/**
 * The ids are matched as plain strings elsewhere: prepare-intent.ts treats the redraw and the
 * transparent background specially, so renaming one here means renaming it there.
 */
export const imageIntents: readonly ImageIntent[] = [
  { id: 'image:edit-element', label: '元素编辑', icon: PhMagicWand, prompt: '' },
  {
    id: 'image:erase-object',
    label: '擦除物体',
    icon: PhEraser,
    prompt: '移除选区内的对象，自然补齐背景；尽可能保留选区外的主体、构图和细节。',
    // The prompt speaks of a selected region, which the model has to be able to take.
    needs: ({ regionEdit }) => regionEdit,
  },
  {
    id: 'image:remove-background',
    label: '生成透明背景',
    icon: PhSelectionBackground,
    prompt: '移除参考图背景，仅保留主体，生成透明背景；尽可能保留主体的形状、颜色与细节，不添加新物体。',
    // PNG is required because prepareIntent orders this intent with that format. A model that
    // lists no formats is left out.
    needs: ({ supportsTransparent, transparentInput, formats }) =>
      supportsTransparent && transparentInput === 'any-image' && formats?.includes('png'),
  },
  {
    id: 'image:portrait-texture',
    label: '人像质感',
    icon: PhUserFocus,
    prompt:
      '调整参考人像的皮肤与材质质感，保留自然毛孔和细节，减少过度磨皮；尽可能保持人物特征、年龄、发型、服装与构图。',
  },
  { id: 'image:restyle', label: '造型调整', icon: PhTShirt, prompt: '' },
  {
    id: 'image:ai-redraw',
    label: 'AI高清重绘',
    icon: PhHighDefinition,
    prompt:
      '以参考图为依据进行高质量细节重绘，改善清晰度、纹理和光影；尽可能保持主体、构图、文字和色彩，不添加新物体。',
  },
]

export const imageIntentById = (id: string) => imageIntents.find(intent => intent.id === id)

/** The models that can do it. */
export function imageIntentModels(id: string, models: readonly MediaModel[]) {
  // An unknown id gives an empty list, not an error.
  const intent = imageIntentById(id)
  if (!intent) return []
  // Taking a reference isn't enough: the model must also support editing and list at least one
  // size. The result of needs counts by its truthiness, so a missing capability refuses the model.
  return referenceModels(models).filter(
    model => model.supportsEdit && model.imageSizes?.length && (!intent.needs || intent.needs(model)),
  )
}
