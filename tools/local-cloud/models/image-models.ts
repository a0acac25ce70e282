/**
 * Holds a fixed table of image models, each built by one function from a short row. A row names
 * only where it differs from the shared defaults; its label, sizes and ratios are worked out when
 * it doesn't give them. This type is taken from that function's return, so a new default shows up
 * here without a second declaration. The function stands below the table that calls it, which
 * works because function declarations are hoisted, but the defaults it reads must be initialised
 * above the table.
 */
export type ImageModel = ReturnType<typeof imageModel>

/**
 * The pixel bounds are areas, not edges: a maxPixels of 8_294_400 equals 3840 × 2160, so a 3840 ×
 * 3840 square keeps within a maxEdge of 3840 yet is over the area at 14_745_600. A minRatio of
 * 0.33 leaves room for exactly 1:3, which is a little more.
 */
type SizeRule = {
  multipleOf?: number
  maxEdge?: number
  minPixels: number
  maxPixels: number
  minRatio: number
  maxRatio: number
}
/**
 * The value is either a pair of edges such as 1536x1024 or a tier such as 2K. The tiers in the
 * table carry no ratio, so a model listed by tiers has to give imageRatios itself, or its list of
 * ratios comes out empty.
 */
type Size = { value: string; ratio?: string; label?: string }

/**
 * The limit is 20 MiB, or 20_971_520 bytes. Rows that keep the default referenceInputs share this
 * one object, so changing it in place would reach several models; a row with more limits spreads
 * it into a new object.
 */
const photoInputs = { mimes: ['image/png', 'image/jpeg', 'image/webp'], maxBytes: 20 * 1024 * 1024 }

/** What a model has when its row doesn't say otherwise. */
const defaults = {
  providerId: 'quorvex',
  providerLabel: 'Quorvex',
  type: 'image',
  note: '',
  customSize: false,
  fixedResolution: false,
  sizeRule: null as SizeRule | null,
  sizeTierRule: undefined as string | undefined,
  formats: ['png'],
  quality: [] as string[],
  inputFidelity: [] as string[],
  maxCount: 1,
  maxReferences: 1,
  maxCombinedImages: undefined as number | undefined,
  referenceRoles: undefined as string[] | undefined,
  supportsEdit: true,
  regionEdit: null as 'mask' | 'annotation' | null,
  supportsTransparent: false,
  transparentInput: null as 'any-image' | 'alpha-png' | null,
  supportsLayerDecomposition: false,
  layerSizes: [] as string[],
  referenceInputs: { image: photoInputs } as Record<string, object>,
  optimizePromptModes: [] as string[],
  controls: [] as object[],
  creditsPerImage: 1,
  creditsPerImageBySize: {} as Record<string, number>,
  unpricedSizes: [] as string[],
}

/** Four models which together have every field that a page reads. */
export const imageModels = [
  imageModel({
    modelId: 'gpt-image-2',
    note: '擅长精确遵循描述、文字排版和局部重绘',
    sizes: [
      { value: '1024x1024', ratio: '1:1', label: '1K' },
      { value: '1536x1024', ratio: '3:2', label: '1.5K' },
      { value: '1024x1536', ratio: '2:3', label: '1.5K' },
      { value: '2048x1152', ratio: '16:9', label: '2K' },
      { value: '1152x2048', ratio: '9:16', label: '2K' },
      { value: '2048x1024', ratio: '2:1', label: '2K' },
    ],
    sizeTierRule: 'long-edge',
    customSize: true,
    sizeRule: {
      multipleOf: 16,
      maxEdge: 3840,
      minPixels: 65_536,
      maxPixels: 8_294_400,
      minRatio: 0.33,
      maxRatio: 3,
    },
    formats: ['png', 'jpeg', 'webp'],
    quality: ['auto', 'low', 'high'],
    inputFidelity: ['low', 'high'],
    maxCount: 4,
    maxReferences: 8,
    maxCombinedImages: 12,
    regionEdit: 'mask',
    supportsTransparent: true,
    transparentInput: 'any-image',
    creditsPerImage: 2,
    creditsPerImageBySize: { '2048x1152': 3, '1152x2048': 3 },
    typicalTiming: { seconds: 3, measured: true },
  }),
  imageModel({
    modelId: 'doubao-seedream-5-0-pro',
    label: 'seedream-5.0-pro',
    note: '擅长中文画面、框选修改和图层拆分',
    sizes: ['1K', '1.5K', '2K', 'auto'].map(value => ({ value })),
    imageRatios: ['auto', '1:1', '4:3', '3:4', '16:9', '9:16', '21:9'],
    formats: ['png', 'jpeg'],
    maxCount: 4,
    maxReferences: 10,
    maxCombinedImages: 15,
    regionEdit: 'annotation',
    supportsTransparent: true,
    transparentInput: 'alpha-png',
    supportsLayerDecomposition: true,
    layerSizes: ['1K', '1.5K', '2K', 'auto'],
    optimizePromptModes: ['standard', 'fast'],
    referenceInputs: { image: { ...photoInputs, minEdge: 14, minRatio: 0.0625, maxRatio: 16 } },
    creditsPerImage: 3,
    typicalTiming: { seconds: 14, measured: true },
  }),
  imageModel({
    modelId: 'gemini-nano-banana-2.1',
    label: 'nano-banana-2.1',
    note: '擅长多图融合和保持人物一致',
    sizes: ['1K', '2K', '4K', '8K'].map(value => ({ value })),
    imageRatios: ['1:1', '3:2', '2:3', '4:3', '3:4', '16:9', '9:16', '2:1', '4:1'],
    unpricedSizes: ['8K'],
    maxReferences: 14,
    referenceRoles: ['subject', 'style'],
    controls: [
      {
        key: 'style',
        label: '画面风格',
        type: 'select',
        options: ['auto', 'photo', 'illustration'],
        default: 'auto',
      },
      { key: 'webSearch', label: '联网搜索', type: 'boolean', default: false },
      {
        key: 'seed',
        label: '随机种子',
        type: 'number',
        integer: true,
        min: -1,
        max: 2_147_483_647,
        default: -1,
      },
      {
        key: 'compression',
        label: '压缩质量',
        type: 'number',
        min: 10,
        max: 100,
        step: 10,
        default: 90,
        formats: ['jpeg'],
      },
    ],
    formats: ['png', 'jpeg'],
    creditsPerImage: 2,
    creditsPerImageBySize: { '1K': 2, '2K': 3, '4K': 5 },
    typicalTiming: { seconds: 8, measured: true },
  }),
  imageModel({
    modelId: 'doubao-seedream-5-0-flash',
    label: 'seedream-5.0-flash',
    note: '出图快、价格低，适合打草稿',
    sizes: [
      { value: '1024x1024', ratio: '1:1' },
      { value: '1280x720', ratio: '16:9' },
      { value: '720x1280', ratio: '9:16' },
    ],
    fixedResolution: true,
    formats: ['jpeg'],
    maxReferences: 0,
    supportsEdit: false,
    creditsPerImage: 0.5,
    typicalTiming: { seconds: 1, measured: false },
  }),
]

/**
 * The timing is required because the defaults have none, so a row without it doesn't compile. The
 * label and ratios may be left out, as imageModel derives them.
 */
type Options = Partial<typeof defaults> & {
  label?: string
  imageRatios?: string[]
  typicalTiming: { seconds: number; measured: boolean }
}

function imageModel(row: Options & { modelId: string; sizes: Size[] }) {
  // The row goes last, so what it gives replaces both the defaults and the derived fields. Sizes
  // of 1:1, 16:9 and 9:16 yield those three ratios; a size without a ratio adds an empty array,
  // which flatMap drops, and the Set removes repeats. Nested objects are replaced whole, not
  // merged.
  return {
    ...defaults,
    label: row.modelId,
    imageSizes: row.sizes.map(size => size.value),
    imageRatios: [...new Set(row.sizes.flatMap(size => size.ratio ?? []))],
    ...row,
  }
}
