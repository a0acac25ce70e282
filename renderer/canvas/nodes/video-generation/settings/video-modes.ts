/*
 * Describes the generation modes to the user and answers what each of them takes. A mode is either
 * a plain name or, for reference modes, a list of quotas such as imageReference:2. Names are
 * looked up in a table of rows, while list modes get their row and placeholder from the kinds
 * their quotas allow. The quotas thus decide the label, the menu position and the accepted inputs
 * alike.
 */
import {
  PhArrowLineRight,
  PhFilmStrip,
  PhImage,
  PhImages,
  PhMagicWand,
  PhStack,
  PhTextT,
} from '@phosphor-icons/vue'
import type { Component } from 'vue'
import { msg } from '#contracts/i18n/message'
import type { MediaKind, VideoModel } from '#contracts/models/media-models'
import { generationModeOf, type VideoMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { translateUi } from '#renderer/i18n'

/** Its texts are translation keys. */
type ModeRow = { label: string; position: number; icon: Component; placeholder: string }

/**
 * The order here is also the order in which kinds are returned and named further down.
 */
export const mediaKinds: readonly MediaKind[] = ['image', 'video', 'audio']
export const kindNames = { image: '图片', video: '视频', audio: '音频' }

/**
 * The three frame modes share one position, so a model's own order decides between them.
 */
const framed = { position: 3, icon: PhFilmStrip }
const named: Record<string, ModeRow> = {
  text: { label: '文生视频', position: 0, icon: PhTextT, placeholder: '描述你想要生成的画面内容' },
  singleImage: { label: '图生视频', position: 2, icon: PhImage, placeholder: '上传一张图片，作为视频的首帧' },
  startEndRequired: { ...framed, label: '首尾帧', placeholder: '上传首帧和尾帧图片，控制视频的开始与结束' },
  endFrameOptional: {
    ...framed,
    label: '首尾帧（尾帧可选）',
    placeholder: '上传首帧图片，可添加尾帧控制结束画面',
  },
  startFrameOptional: {
    ...framed,
    label: '首尾帧（首帧可选）',
    placeholder: '仅一张图片时作为尾帧；两张图片按顺序作为首帧、尾帧',
  },
  edit: {
    label: '视频编辑',
    position: 5,
    icon: PhMagicWand,
    placeholder: '上传一个 4–30 秒的视频，在原视频基础上进行编辑',
  },
  extend: {
    label: '视频续写',
    position: 6,
    icon: PhArrowLineRight,
    placeholder: '上传一个视频，生成它的延长片段',
  },
}
/**
 * The placeholder stays empty in both reference rows because videoModePlaceholder writes one from
 * the kinds.
 */
const anyReference: ModeRow = { label: '全能参考', position: 1, icon: PhStack, placeholder: '' }
const pictureReference: ModeRow = { label: '图片参考', position: 4, icon: PhImages, placeholder: '' }

export function videoModeRow(mode: VideoMode, model: VideoModel): ModeRow {
  // An unknown name is shown as it is and sorts behind all others.
  if (typeof mode === 'string')
    return named[mode] ?? { label: mode, position: 7, icon: PhTextT, placeholder: '' }
  // One kind besides pictures is enough for 全能参考, even if pictures are taken too.
  return referenceKindsOfMode(mode, model).some(kind => kind !== 'image') ? anyReference : pictureReference
}

/** The modes that go from a first to a last frame. */
export const frameModes = ['startEndRequired', 'endFrameOptional', 'startFrameOptional']
/**
 * Callers pass a node's stored mode as well as a set-up's kind, hence the conversion first.
 */
export const isFrameMode = (mode: unknown) => frameModes.includes(generationModeOf(mode))

export const referenceModeOf = ({ mode }: VideoModel) => mode.find(entry => Array.isArray(entry))

/** What a reference mode's own list says; nothing where it is silent. */
export function listedQuota(mode: VideoMode | undefined, kind: MediaKind) {
  // For imageReference:2 this yields 2. A listed 0 stays 0 and differs from undefined, which lets
  // referenceQuota fall back further.
  const entry = Array.isArray(mode) && mode.find(quota => quota.startsWith(`${kind}Reference:`))
  return entry ? Number(entry.split(':')[1]) : undefined
}

/** The most references of a kind that a mode takes beside its frames. */
export const referenceQuota = (model: VideoModel, mode: VideoMode | undefined, kind: MediaKind) =>
  model.parameterRules?.referencesByMode?.[generationModeOf(mode)]?.[kind]?.[1] ??
  listedQuota(mode, kind) ??
  0

/**
 * The model's rules outrank the mode's own list, so a rule of 0 removes a kind that the list
 * names.
 */
export const referenceKindsOfMode = (mode: VideoMode, model: VideoModel) =>
  Array.isArray(mode) ? mediaKinds.filter(kind => referenceQuota(model, mode, kind) > 0) : []

/** What any mode of the model takes. */
export function referenceKindsOfModel(model: VideoModel) {
  const taken = model.mode.flatMap((mode): MediaKind[] => {
    if (mode === 'edit' || mode === 'extend') return ['video']
    return mode === 'singleImage' || isFrameMode(mode) ? ['image'] : referenceKindsOfMode(mode, model)
  })
  // Filtering the fixed list removes duplicates and keeps the order independent of the model's
  // modes.
  return mediaKinds.filter(kind => taken.includes(kind))
}

export const videoModeLabel = (mode: VideoMode, model: VideoModel) =>
  translateUi(videoModeRow(mode, model).label)

export function videoModePlaceholder(mode: VideoMode, model: VideoModel) {
  if (typeof mode === 'string') return translateUi(videoModeRow(mode, model).placeholder)
  const kinds = referenceKindsOfMode(mode, model).map(kind => translateUi(kindNames[kind]))
  return translateUi(msg`使用${kinds.join(translateUi('、'))}作为参考，输入 @ 引用素材`)
}

/**
 * toSorted leaves the model's list untouched and keeps modes of equal position in their order.
 */
export const videoModeMenuOrder = (model: VideoModel) =>
  model.mode.toSorted((one, other) => videoModeRow(one, model).position - videoModeRow(other, model).position)
