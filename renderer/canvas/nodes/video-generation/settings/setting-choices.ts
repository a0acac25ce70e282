/*
 * Turns a video setup into what the settings panel shows: the button's summary, the choices with
 * their options and current values, and a hint on the price. Nothing is stored here; each choice
 * has a `choose` that returns a patch of the settings for the caller to apply. What the setup
 * lists as `inherited` comes from the input, so those choices lose their options or keep a single
 * fixed one. `settingChoices` then filters out the empty ones, so the builders needn't decide
 * whether they are shown.
 */
import { msg } from '#contracts/i18n/message'
import type { ModelControl } from '#contracts/models/media-models'
import { controlLabel, controlsForMode } from '#renderer/canvas/node-kit/generation/settings/model-controls'
import { parameterHelp } from '#renderer/canvas/node-kit/generation/settings/parameter-help'
import type { SettingOption } from '#renderer/canvas/node-kit/generation/settings/setting-options.vue'
import { formatSeconds, translateUi } from '#renderer/i18n'
import { resolutionLabel } from '#renderer/models'
import type { VideoSettings } from './video-settings.ts'
import type { VideoSetup } from './video-setup.ts'

/** One choice of the panel. Without options it isn't shown. */
export type SettingChoice = {
  key: string
  title: string
  /** The group's accessible name, if not the title. */
  name?: string
  help?: string
  options: SettingOption[]
  value: string | number
  ratio?: boolean
  columns?: number
  /** A slider takes the place of the options. */
  range?: { min: number; max: number }
  /**
   * `never` lets choices over strings and over numbers share one type. The caller must pass a
   * value of the same choice, since the compiler can't check it.
   */
  choose: (value: never) => Partial<VideoSettings>
}

const RATIO_ORDER = ['auto', 'adaptive', '16:9', '4:3', '1:1', '3:4', '9:16', '21:9']
const creativeModes: Record<string, string> = { native: '标准', super_economy: '节省模式' }

const ratioLabel = (ratio: string) => (ratio === 'adaptive' || ratio === 'auto' ? 'Auto' : ratio)
/**
 * Below zero means automatic. Zero or a missing duration gives an empty label, which the summary
 * drops.
 */
const durationLabel = (seconds = 0) =>
  seconds < 0 ? translateUi('自动') : seconds ? formatSeconds(seconds) : ''
export const countLabel = (count: number) => translateUi(msg`${count}个`)
export const ratioFollows = ({ inherited }: VideoSetup) =>
  inherited.includes('ratio') || inherited.includes('resolution')
export const offersSound = ({ model, kind }: VideoSetup) =>
  model.audio === 'optional' && model.parameterRules?.audioByMode?.[kind] !== 'hidden'

/** What the panel's button says. */
export function settingsSummary(setup: VideoSetup, count: number) {
  const { ratio, resolution, duration } = setup.settings
  // Tested before the resolution: a setup that inherits both must get the text for editing, not
  // the one for extending.
  if (setup.inherited.includes('duration'))
    return [translateUi('编辑 · 跟随输入'), resolutionLabel(resolution)].filter(Boolean)
  if (setup.inherited.includes('resolution'))
    return [translateUi(msg`延长 ${durationLabel(duration)} · 跟随输入`)]
  const shape = ratioFollows(setup) ? 'Auto' : ratioLabel(ratio)
  return [shape, resolutionLabel(resolution), durationLabel(duration), countLabel(count)].filter(Boolean)
}

/** What the model offers in the mode: the main choices, those below the frames, and its switches and numbers. */
export function settingChoices(setup: VideoSetup, count: number | undefined) {
  const controls = controlsForMode(setup.model, setup.kind)
  const tied = setup.model.parameterRules?.resolutionsByControl ?? {}
  // Such a control determines which resolutions there are, so a select of this sort stands before
  // the resolution in the main group.
  const decidesResolution = ({ key, type }: ModelControl) => key in tied && type !== 'number'
  const first = controls.filter(decidesResolution)
  const others = controls.filter(control => !decidesResolution(control))
  const isSelect = ({ type }: ModelControl) => type === 'select'
  const main = [
    ratioChoice(setup),
    ...first.filter(isSelect).map(control => controlChoice(setup, control)),
    resolutionChoice(setup),
    durationChoice(setup),
    soundChoice(setup),
    ...(count ? [countChoice(count)] : []),
  ]
  // A main choice is shown even with a single option, which tells what applies. Further down, a
  // select with only one option is left out. Controls that aren't selects become rows, with those
  // tied to the resolution first.
  return {
    main: main.filter(({ options }) => options.length > 0),
    more: others
      .filter(isSelect)
      .map(control => controlChoice(setup, control))
      .filter(({ options }) => options.length > 1),
    rows: [...first, ...others].filter(control => !isSelect(control)),
  }
}

function ratioChoice(setup: VideoSetup): SettingChoice {
  const { ratios, kind, settings } = setup
  const choice = {
    key: 'ratio',
    title: translateUi('比例'),
    name: translateUi('视频比例'),
    value: settings.ratio,
    // Clearing `ratioOpen` marks the ratio as settled; otherwise the next fitting could let the
    // source decide it again.
    choose: (ratio: string) => ({ ratio, ratioOpen: undefined }),
  }
  // When editing, the followed ratio appears as one fixed option; in other kinds the choice has no
  // options and disappears. A ratio that isn't offered falls through to the normal list.
  if (ratioFollows(setup) && ratios.includes(settings.ratio)) {
    const fixed = {
      value: settings.ratio,
      label: translateUi('跟随原视频'),
      title: translateUi('输出比例跟随输入素材'),
    }
    return { ...choice, options: kind === 'edit' ? [fixed] : [] }
  }
  // Unknown ratios share the last place and keep the model's order among themselves, as the sort
  // is stable.
  const place = (ratio: string) =>
    RATIO_ORDER.includes(ratio) ? RATIO_ORDER.indexOf(ratio) : RATIO_ORDER.length
  const ordered = ratios.toSorted((one, other) => place(one) - place(other))
  return { ...choice, ratio: true, options: ordered.map(value => ({ value, label: ratioLabel(value) })) }
}

function resolutionChoice({ resolutions, inherited, settings }: VideoSetup): SettingChoice {
  // Makes names comparable: `1080p` counts as 1080 and `4k` as 4000, so 4k comes last although its
  // number is smaller.
  const lines = (name: string) => parseFloat(name) * (/k$/i.test(name) ? 1000 : 1)
  const offered = inherited.includes('resolution')
    ? []
    : resolutions.toSorted((one, other) => lines(one) - lines(other))
  return {
    key: 'resolution',
    title: translateUi('清晰度'),
    name: translateUi('视频清晰度'),
    options: offered.map(value => ({ value, label: resolutionLabel(value) || value })),
    value: settings.resolution,
    choose: (resolution: string) => ({ resolution }),
  }
}

function durationChoice({ durations, inherited, settings }: VideoSetup): SettingChoice {
  // A slider needs at least five durations in unbroken steps of one second: 4, 5, 6, 7, 8 qualify,
  // while 4, 6, 8, 10, 12 don't. An automatic -1 in the list also rules it out, as a slider has no
  // place for it.
  const [min = 0] = durations
  const isRange =
    durations.length >= 5 && durations.every((seconds, index) => seconds > 0 && seconds === min + index)
  return {
    key: 'duration',
    title: translateUi('视频时长'),
    options: (inherited.includes('duration') ? [] : durations).map(value => ({
      value,
      label: durationLabel(value),
    })),
    value: settings.duration ?? min,
    columns: Math.min(5, durations.length),
    range: isRange ? { min, max: durations.at(-1)! } : undefined,
    choose: (duration: number) => ({ duration }),
  }
}

const soundChoice = (setup: VideoSetup): SettingChoice => ({
  key: 'sound',
  title: translateUi('生成音频'),
  options: offersSound(setup)
    ? [
        { value: 'on', label: translateUi('开启') },
        { value: 'off', label: translateUi('不生成音频') },
      ]
    : [],
  value: setup.generateAudio ? 'on' : 'off',
  choose: (value: string) => ({ generateAudio: value === 'on' }),
})

/**
 * The present count is always among the options: 3 gives 1, 2, 3 and 4, while 2 adds nothing.
 */
const countChoice = (count: number): SettingChoice => ({
  key: 'count',
  title: translateUi('生成数量'),
  options: [...new Set([1, 2, 4, count])].sort().map(value => ({ value, label: countLabel(value) })),
  value: count,
  choose: (videoCount: number) => ({ videoCount }),
})

function controlChoice({ settings: { parameters } }: VideoSetup, control: ModelControl): SettingChoice {
  const { key, options = [], default: usual = '' } = control
  const label = (option: string) =>
    key === 'outputFormat'
      ? option.toUpperCase()
      : translateUi((key === 'creativeMode' && creativeModes[option]) || option)
  return {
    key,
    title: translateUi(controlLabel(control)),
    help: parameterHelp(key),
    options: options.map(value => ({ value, label: label(value) })),
    value: String(parameters[key] ?? usual),
    // A patch replaces `parameters` as a whole, so the other controls' values have to be copied
    // along.
    choose: (value: string) => ({ parameters: { ...parameters, [key]: value } }),
  }
}

/** How the input bears on the price, and the model's own word on the mode. */
export function inputHint({ model, settings, kind, inputs, images }: VideoSetup) {
  const {
    billReferenceVideoSeconds,
    extraImageCredits,
    freeReferenceImages: free = 0,
  } = model.inputPricing ?? {}
  // Conditions that don't hold leave a falsy entry, which `flatMap` removes before joining. With 3
  // free pictures, the note on extra ones appears from the fourth, and only if the model charges
  // for them.
  return [
    settings.duration === -1 && '自动时长先按最长秒数预扣，结束后按实际结算',
    model.parameterRules?.hintsByMode?.[kind],
    billReferenceVideoSeconds && inputs.counts.video > 0 && '参考视频按输入时长计积分',
    Boolean(extraImageCredits) && images.length > free && msg`超出 ${free} 张的图片已计入预估`,
  ]
    .flatMap(note => (note ? translateUi(note) : []))
    .join(translateUi('；'))
}
