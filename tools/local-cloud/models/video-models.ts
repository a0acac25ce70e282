/*
 * Holds a fixed table of video models, each built by one function from a row. A row must state its
 * modes, lengths, sizes, ratios, limits on references and timing; what else it leaves out comes
 * from shared defaults, and the label falls back to the id. The limits by mode, resolution and
 * control are only data here: nothing in the table or the function checks a request, or one field
 * of a row, against another.
 */
import type { MediaKind, ReferenceInput, VideoParameterRules } from '#contracts/models/media-models'

/** A mode is a word, or the list of what the reference mode takes. */
type Mode = string | string[]

/**
 * The types don't tie these fields together, so a new row has to keep defaultResolution among its
 * sizes, and 5 among its durations unless it sets its own defaultDuration. The timing need not
 * cover each length: seedance-2.5 lists ten durations but times only 5, 10, 15 and 30, and an
 * empty byDuration is accepted too.
 */
type Row = {
  modelId: string
  mode: Mode[]
  durations: number[]
  sizes: string[]
  defaultResolution: string
  ratios: string[]
  referenceLimits: { image: number; video: number; audio: number; frames: number }
  typicalTiming: { byDuration: Record<number, number>; measured: boolean }
}

/** What a model has when its row doesn't say otherwise. */
const defaults = {
  providerId: 'quorvex',
  providerLabel: 'Quorvex',
  type: 'video',
  note: '',
  defaultDuration: 5,
  maxDurationByMode: {} as Record<string, number>,
  audio: false as boolean | 'optional',
  keyframes: 0,
  maxReferenceVoices: undefined as number | undefined,
  referenceVoices: undefined as string[] | undefined,
  referenceInputs: {} as { [Kind in MediaKind]?: ReferenceInput },
  parameterRules: {} as VideoParameterRules,
  controls: [] as object[],
  unpricedSizes: [] as string[],
  creditsPerSecond: { default: 1 } as Record<string, number>,
  minimumCredits: 1,
  billingMode: 'parameter_estimate',
  pricingNotice: '',
  inputPricing: null as {
    billReferenceVideoSeconds: boolean
    freeReferenceImages: number
    extraImageCredits: number
  } | null,
}

/**
 * The local model service also hands these rows out as cost policies, so creditsPerSecond,
 * minimumCredits, billingMode, pricingNotice and inputPricing must keep the names that the media
 * list reads. If creditsPerSecond were renamed, the list would fall back to 0.5 a second without
 * an error, instead of the 1 set in the defaults.
 */
export type VideoModel = ReturnType<typeof videoModel>

/**
 * Each entry joins a kind and a count with a colon. The array is put into a row's modes as one
 * element, a single mode that takes all three kinds; spread out, it would become three separate
 * modes. The counts repeat the 9, 3 and 3 in referenceLimits of the rows that use it, so both have
 * to change together.
 */
const everyKind = ['imageReference:9', 'videoReference:3', 'audioReference:3']
const photoMimes = ['image/png', 'image/jpeg', 'image/webp']

/** Models which together have every field that a page reads, and every mode. */
export const videoModels = [
  videoModel({
    modelId: 'seedance-2.0',
    note: '擅长多镜头叙事和参考素材，最长 10 秒',
    mode: ['text', 'singleImage', 'startEndRequired', 'edit', 'extend', everyKind],
    durations: [5, 10],
    sizes: ['480p', '720p'],
    defaultResolution: '480p',
    ratios: ['16:9', '9:16', '1:1'],
    audio: 'optional',
    referenceLimits: { image: 9, video: 3, audio: 3, frames: 2 },
    typicalTiming: { byDuration: { 5: 4, 10: 6 }, measured: true },
  }),
  videoModel({
    modelId: 'seedance-2.5',
    note: '擅长关键帧、音色参考和长视频，最长 30 秒',
    mode: ['text', everyKind, 'singleImage', 'endFrameOptional', 'edit', 'extend'],
    durations: [-1, 4, 5, 6, 8, 10, 12, 15, 20, 30],
    sizes: ['480p', '720p', '1080p'],
    unpricedSizes: ['4k'],
    defaultResolution: '720p',
    ratios: ['adaptive', '16:9', '9:16', '1:1', '4:3', '3:4', '21:9'],
    maxDurationByMode: { extend: 15 },
    audio: 'optional',
    keyframes: 4,
    maxReferenceVoices: 2,
    referenceVoices: ['voice_a', 'voice_b'],
    referenceLimits: { image: 9, video: 3, audio: 3, frames: 2 },
    referenceInputs: {
      image: { maxBytes: 31_457_280, mimes: photoMimes, minEdge: 300, minRatio: 0.4, maxRatio: 2.5 },
      video: {
        maxBytes: 209_715_200,
        formats: ['mp4', 'mov'],
        minFps: 23.8,
        maxFps: 60,
        minDuration: 2,
        maxDuration: 15,
      },
      audio: { maxBytes: 15_728_640, formats: ['mp3', 'wav'], maxDuration: 15, maxTotalDuration: 15 },
    },
    controls: [
      {
        key: 'seed',
        label: '随机种子',
        type: 'number',
        integer: true,
        min: -1,
        max: 2_147_483_647,
        default: -1,
      },
      { key: 'cameraFixed', label: '固定镜头', type: 'boolean', modes: ['text', 'singleImage'] },
      {
        key: 'creativeMode',
        label: '生成模式',
        type: 'select',
        options: ['native', 'super_economy'],
        default: 'native',
      },
    ],
    inputPricing: { billReferenceVideoSeconds: true, freeReferenceImages: 2, extraImageCredits: 0.5 },
    parameterRules: {
      requireVisualInMixed: true,
      framePlusReferences: false,
      pinFramesInMixed: true,
      promptOptionalWithImage: true,
      durationByMode: {
        text: { min: 4, max: 15 },
        image: { min: 4, max: 15 },
        singleImage: { min: 4, max: 15 },
        endFrameOptional: { min: 4, max: 15 },
        edit: { min: 4, max: 30 },
      },
      ratiosByMode: { edit: ['adaptive'] },
      inheritByMode: { edit: ['duration', 'ratio'], extend: ['ratio', 'resolution'] },
      referencesByMode: { edit: { video: [1, 1], image: [0, 4], audio: [0, 1] } },
      referenceInputsByMode: { edit: { video: { minDuration: 4, maxDuration: 30 } } },
      resolutionsByControl: { creativeMode: { super_economy: ['480p', '720p'] } },
      referenceResolutions: ['480p', '720p'],
      maxPromptCharacters: 4000,
    },
    typicalTiming: { byDuration: { 5: 6, 10: 9, 15: 14, 30: 30 }, measured: true },
  }),
  videoModel({
    modelId: 'wan3.0-video',
    label: 'wan-3.0',
    note: '擅长首尾帧过渡，自带声音，最长 10 秒',
    mode: ['text', 'singleImage', 'startFrameOptional', ['imageReference:4']],
    durations: [3, 4, 5, 6, 7, 8, 9, 10],
    sizes: ['720p', '1080p'],
    defaultResolution: '720p',
    ratios: ['16:9', '9:16', '1:1'],
    maxDurationByResolution: { '1080p': 5 },
    audio: true,
    referenceLimits: { image: 4, video: 0, audio: 0, frames: 2 },
    controls: [
      { key: 'outputFormat', label: '输出格式', type: 'select', options: ['mp4', 'mov'], default: 'mp4' },
      { key: 'rawPrompt', label: '保留原始提示词', type: 'boolean', default: false },
      { key: 'webSearch', label: '联网搜索', type: 'boolean', modes: ['text'] },
      { key: 'returnLastFrame', label: '返回尾帧', type: 'boolean' },
    ],
    creditsPerSecond: { default: 0.5, '1080p': 1 },
    minimumCredits: 2,
    pricingNotice: '1080p 按双倍计费',
    parameterRules: {
      promptOptionalWithReferences: true,
      resolutionsByMode: { image: ['720p'] },
      audioByMode: { image: 'hidden' },
      hintsByMode: { image: '参考图越清晰，画面越稳定' },
    },
    typicalTiming: { byDuration: { 5: 5, 10: 9 }, measured: false },
  }),
  videoModel({
    modelId: 'wan3.0-video-prime',
    label: 'wan-3.0-prime',
    note: '首尾帧之外还能带参考图，只编辑高清视频',
    mode: ['text', 'singleImage', 'endFrameOptional', 'edit'],
    durations: [5, 10],
    sizes: ['720p'],
    defaultResolution: '720p',
    ratios: ['16:9', '9:16'],
    referenceLimits: { image: 3, video: 1, audio: 0, frames: 2 },
    referenceInputs: { video: { minPixels: 921_600 } },
    parameterRules: { framePlusReferences: true },
    typicalTiming: { byDuration: { 5: 5, 10: 9 }, measured: false },
  }),
  videoModel({
    modelId: 'seedance-2.0-fast',
    upstreamIncomplete: true,
    mode: ['text'],
    durations: [5],
    sizes: ['480p'],
    defaultResolution: '480p',
    ratios: ['16:9'],
    referenceLimits: { image: 0, video: 0, audio: 0, frames: 0 },
    typicalTiming: { byDuration: {}, measured: false },
  }),
]

/**
 * A row that omits maxDurationByResolution ends up without the field, and durationResolutionMap
 * then gives one entry for all its resolutions. For wan3.0-video, the limit of 5 on 1080p leaves
 * it 3, 4 and 5 seconds, while 720p keeps 3 to 10.
 */
type Options = Partial<typeof defaults> & {
  label?: string
  upstreamIncomplete?: boolean
  maxDurationByResolution?: Record<string, number>
}

/**
 * The sizes are taken out of the row and put back last as objects, so ['480p', '720p'] becomes [{
 * value: '480p' }, { value: '720p' }], while unpricedSizes stays a list of strings. A nested
 * object in the row replaces the default whole, which is why wan3.0-video gives a default rate
 * beside the one for 1080p.
 */
function videoModel({ sizes, ...row }: Row & Options) {
  return { ...defaults, label: row.modelId, ...row, sizes: sizes.map(value => ({ value })) }
}
