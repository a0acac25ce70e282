/*
 * Turns a model's abilities and the current settings into the choices of the settings panel. Each
 * section function takes the same three arguments and returns its options, the value shown and a
 * `choose` function. `choose` changes nothing itself: it returns the settings that follow, for the
 * caller to merge. A section that doesn't apply returns no options and is dropped by
 * `settingSections`, which puts the model's own controls last.
 */
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import type { ImageModel, ModelControl } from '#contracts/models/media-models'
import {
  effectiveRatio,
  hasFreeRatio,
  orderedRatios,
  orderedTiers,
  qualityLabels,
  sizeRows,
  withRatio,
} from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { controlsForMode } from '#renderer/canvas/node-kit/generation/settings/model-controls'
import type { SettingOption } from '#renderer/canvas/node-kit/generation/settings/setting-options.vue'
import { translateUi } from '#renderer/i18n'
import type { ImageSettings } from './image-settings.ts'
import { formatIssue, mostResults, transparencyIssue, type SourceContext } from './settings-issue.ts'

/** One choice of the settings panel. */
export type SettingSection = {
  key: string
  title: string
  options: SettingOption<string | number>[]
  value: string | number
  /**
   * Set by the ratio section alone.
   */
  ratio?: boolean
  /** Said below it. */
  note?: string
  /** The settings that follow from a choice. */
  choose: (value: never) => Partial<ImageSettings>
}

const fidelityLabels: Record<string, string> = { low: '低', high: '高' }
const backgrounds = [
  { value: 'opaque', label: '保留背景' },
  { value: 'transparent', label: '透明背景' },
]
/**
 * The empty value is the unset setting, which leaves the choice to the model.
 */
const automatic = () => ({ value: '', label: translateUi('自动') })
const autoOr = (value: string, label = value) => (value === 'auto' ? translateUi('自动') : label)

/** The choices that a model offers, in the order in which the panel shows them. */
export function settingSections(
  settings: ImageSettings,
  model: ImageModel,
  context: SourceContext,
): SettingSection[] {
  // Splitting into layers replaces tier and ratio by the layer sizes and drops the count.
  const layered = settings.layerDecomposition
  const sections = [
    ...(layered ? [layerSizeSection] : [tierSection, ratioSection]),
    qualitySection,
    backgroundSection,
    ...(layered ? [] : [countSection]),
    formatSection,
    fidelitySection,
    optimizeSection,
  ].map(section => section(settings, model, context))
  // The filter is what hides a choice that the model doesn't offer.
  return [...sections.filter(({ options }) => options.length > 0), ...controlSections(settings, model)]
}

type Section = (settings: ImageSettings, model: ImageModel, context: SourceContext) => SettingSection

const tierSection: Section = (settings, model) => {
  const rows = sizeRows(model)
  const ratio = effectiveRatio(model, settings)
  // With a free ratio every row fits; otherwise only those of the ratio in effect do.
  const fitting = hasFreeRatio(model) ? rows : rows.filter(row => row.ratio === ratio)
  const tiers = orderedTiers(rows)
  const available = tiers.filter(tier => fitting.some(row => row.tier === tier))
  // The note is needed only when some tiers fit and others don't. With 1K and 2K available out of
  // 1K, 2K and 4K it names "1K / 2K"; with none or all available it stays empty.
  const isPartial = available.length > 0 && available.length < tiers.length
  return {
    key: 'tier',
    title: translateUi('分辨率'),
    options: tiers.map(tier => ({
      value: tier,
      label: tier,
      ...(!available.includes(tier) && { disabled: true, title: translateUi('该比例暂无此清晰度预设') }),
    })),
    value: rows.find(({ value }) => value === settings.size)?.tier ?? '',
    note: isPartial ? translateUi(msg`当前比例可选：${available.join(' / ')}`) : '',
    // Looks only among the fitting rows, so that choosing a tier keeps the ratio. At 16:9 a 2K row
    // of 2048x1152 is taken rather than a square one of the same tier. Without a match the size
    // stays as it was.
    choose: (tier: string) => ({ size: fitting.find(row => row.tier === tier)?.value ?? settings.size }),
  }
}

const ratioSection: Section = (settings, model) => ({
  key: 'ratio',
  title: translateUi('比例'),
  ratio: true,
  options: orderedRatios(model.imageRatios ?? []).map(value => ({ value, label: autoOr(value) })),
  value: effectiveRatio(model, settings),
  // May return a new size along with the ratio, since a size in pixels has a shape of its own.
  choose: (ratio: string) => withRatio(model, settings, ratio),
})

const qualitySection: Section = ({ quality }, model) => {
  const { quality: values = [] } = model
  // The first option is the model's own 'auto' if it lists one, else the empty value; both are
  // labelled alike. So ['low', 'auto'] shows auto, low, and ['low', 'high'] shows the empty value,
  // low, high.
  const auto = values.includes('auto') ? 'auto' : ''
  const others = values.filter(value => value !== 'auto')
  return {
    key: 'quality',
    title: translateUi('画质'),
    options: values.length
      ? [auto, ...others].map(value => ({
          value,
          label: translateUi(qualityLabels[value || 'auto'] ?? value),
        }))
      : [],
    value: shownQuality(quality, model),
    choose: (quality: string) => ({ quality }),
  }
}

/** What the model does when nothing was chosen. */
function shownQuality(quality: string, { modelId, quality: values = [] }: ImageModel) {
  // This affects the display only: an unset quality may show as 'medium' while the setting itself
  // stays empty.
  if (quality || !values.length) return quality
  if (modelId.startsWith('gpt-image-2') && values.includes('medium')) return 'medium'
  return values.includes('auto') ? 'auto' : ''
}

const backgroundSection: Section = ({ background, format }, model, context) => {
  const issue = transparencyIssue(model, format, context)
  // A transparent background that is already set keeps the section visible even if the model can't
  // make one, so that the user can switch back.
  const offered = model.supportsTransparent || background === 'transparent'
  return {
    key: 'background',
    title: translateUi('背景'),
    options: (offered ? backgrounds : []).map(({ value, label }) => ({
      value,
      label: translateUi(label),
      disabled: value === 'transparent' && issue !== '',
    })),
    value: background,
    note: translateUi(issue),
    // Opaque is never disabled; transparent is, for as long as there is an issue, which the note
    // explains.
    choose: (background: ImageSettings['background']) => ({ background }),
  }
}

/**
 * Writes to `size`, the same field that the tiers use, so `value` may match none of the layer
 * sizes after a switch.
 */
const layerSizeSection: Section = ({ size }, { layerSizes = [] }) => ({
  key: 'layerSize',
  title: translateUi('分辨率'),
  options: layerSizes.map(value => ({ value, label: autoOr(value) })),
  value: size,
  choose: (size: string) => ({ size }),
})

const countSection: Section = ({ count }, model, { referenceCount }) => {
  // The limit depends on the number of references too, so the options can shrink as pictures are
  // connected.
  const most = mostResults(model, referenceCount)
  // The current count joins the usual ones and the set removes a duplicate. With a limit of 5, a
  // count of 3 gives 1, 2, 3, 4; a count of 9 is dropped and leaves 1, 2, 4.
  const counts = [...new Set([1, 2, 4, count])].filter(value => value >= 1 && value <= most)
  return {
    key: 'count',
    title: translateUi('生成数量'),
    options: counts.toSorted((a, b) => a - b).map(value => ({ value, label: translateUi(msg`${value}张`) })),
    value: count,
    choose: (count: number) => ({ count }),
  }
}

const formatSection: Section = ({ format, background }, model) => {
  const formats = model.formats ?? []
  // A single format is no choice, so the section then has no options.
  return {
    key: 'format',
    title: translateUi('输出格式'),
    options: (formats.length > 1 ? formats : []).map(value => {
      // Only a transparent background restricts formats; those that can't carry it stay visible
      // but disabled, with the reason as their title.
      const issue = background === 'transparent' ? formatIssue(model, value) : ''
      return {
        value,
        label: autoOr(value, value.toUpperCase()),
        ...(issue && { disabled: true, title: translateUi(issue) }),
      }
    }),
    value: format,
    choose: (format: string) => ({ format }),
  }
}

/**
 * A value without a label of its own is shown as the model names it.
 */
const fidelitySection: Section = ({ inputFidelity }, { inputFidelity: values = [] }) => ({
  key: 'inputFidelity',
  title: translateUi('输入保真度'),
  options: values.length
    ? [automatic(), ...values.map(value => ({ value, label: translateUi(fidelityLabels[value] ?? value) }))]
    : [],
  value: inputFidelity,
  choose: (inputFidelity: string) => ({ inputFidelity }),
})

/**
 * The empty value is the standard mode. Of the listed modes only 'fast' becomes an option; a list
 * without it leaves the standard mode alone.
 */
const optimizeSection: Section = ({ optimizePrompt }, { optimizePromptModes = [] }) => ({
  key: 'optimizePrompt',
  title: translateUi('提示词优化'),
  options: optimizePromptModes.length
    ? [
        { value: '', label: translateUi('标准') },
        ...(optimizePromptModes.includes('fast') ? [{ value: 'fast', label: translateUi('极速') }] : []),
      ]
    : [],
  value: optimizePrompt,
  choose: (optimizePrompt: string) => ({ optimizePrompt }),
})

type ImageControl = ModelControl & { formats?: string[] }

/** The model's own controls; some belong to certain formats only. */
export const imageControls = (model: ImageModel, format: string) =>
  controlsForMode(model, 'text').filter(({ key, type, options = [], formats }: ImageControl) => {
    // A control without a `formats` list applies to all formats.
    if (key === 'moderation' || (formats && !formats.includes(format))) return false
    // A select with fewer than two options offers no choice. Controls of other types pass.
    return type !== 'select' || options.length > 1
  })

/**
 * A parameter without a stored value shows the control's default, or an empty text if it has none.
 */
const controlSections = ({ parameters, format }: ImageSettings, model: ImageModel): SettingSection[] =>
  imageControls(model, format)
    .filter(({ type }) => type === 'select')
    .map(({ key, label, options = [], default: usual = '' }) => ({
      key,
      title: translateUi(label),
      options: options.map(value => ({ value, label: autoOr(value) })),
      value: String(parameters[key] ?? usual),
      // `parameters` is replaced as a whole when merged, so the other controls' values are copied
      // along.
      choose: (value: string) => ({ parameters: { ...parameters, [key]: value } as JsonRecord }),
    }))
