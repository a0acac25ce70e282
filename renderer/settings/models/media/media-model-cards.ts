/*
 * Turns a media model into the rows of its card: sizes, abilities, limits and prices as translated
 * text. mediaModelCard picks the video or the image rows by type, and these are built with spec,
 * or with price for a row about credits. A fact that doesn't apply is passed as a falsy value,
 * which spec drops, and a row left without items is dropped at the end. So the builders can list
 * all rows without a branch for each.
 */
import type { ImageModel, MediaModel, VideoModel } from '#contracts/models/media-models'
import { translateUi } from '#renderer/i18n'
import { mediaSizeLabel, resolutionLabel } from '#renderer/models'
import { dotted } from '#renderer/settings/models/provider-words'

/** One row of a card; `credit` marks a price. */
export type MediaModelSpec = { label: string; items: string[]; credit: boolean; hints: string[] }
export type MediaModelCard = { id: string; label: string; specs: MediaModelSpec[] }

/** Texts, and in their place whatever stands for "doesn't apply". */
type Texts = (string | false | 0 | null | undefined)[]

/** What a model can do and what it costs. */
export function mediaModelCard(model: MediaModel): MediaModelCard {
  const specs = model.type === 'video' ? videoSpecs(model) : imageSpecs(model)
  return {
    id: model.modelId,
    label: model.label || translateUi('模型'),
    specs: specs.filter(({ items }) => items.length),
  }
}

/**
 * Values fill the placeholders by position: 5 and 15 are passed as { 0: 5, 1: 15 }, so "{0}–{1} 秒"
 * reads "5–15 秒".
 */
const say = (text: string, ...values: (string | number)[]) =>
  translateUi(text, Object.fromEntries(values.entries()))
const said = (texts: Texts) => texts.filter((text): text is string => Boolean(text))
/**
 * Hints don't keep a row alive: mediaModelCard looks at the items alone.
 */
const spec = (label: string, items: Texts, hints: Texts = []): MediaModelSpec => ({
  label: translateUi(label),
  items: said(items),
  credit: false,
  hints: said(hints),
})
const price = (...row: Parameters<typeof spec>) => ({ ...spec(...row), credit: true })

/**
 * Zero is a price, so callers ask this instead of testing for truth; NaN, infinity, negative
 * numbers and numeric strings are none.
 */
const isPrice = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0
/** The bare number, with at most four decimals. */
const amountText = (amount: number) => String(Number(amount.toFixed(4)))

/**
 * A size is a bare value or an object with a value. Null and missing values become empty strings,
 * which are filtered out.
 */
const sizeValues = ({ sizes = [] }: MediaModel) =>
  sizes.map(size => String((typeof size === 'object' ? size?.value : size) ?? '')).filter(Boolean)

/**
 * The closing text gives the total, not the rest: 8 labels with most = 6 show six and then "等 8
 * 种".
 */
const firstOf = (labels: string[], most: number) =>
  labels.length > most ? [...labels.slice(0, most), say('等 {0} 种', labels.length)] : labels

const RATIO_WORDS: Record<string, string> = { adaptive: '自适应', auto: '自动' }
const REFERENCE_KINDS = [
  ['image', '图片'],
  ['video', '视频'],
  ['audio', '音频'],
] as const

function videoSpecs(model: VideoModel) {
  const { ratios = [], referenceLimits: limits, maxReferences, minimumCredits = 0 } = model
  // Once limits are given, maxReferences is ignored, even if each limit is 0 and the row
  // disappears.
  const references: Texts = limits
    ? REFERENCE_KINDS.map(([kind, word]) => limits[kind] > 0 && `${translateUi(word)} ${limits[kind]}`)
    : [maxReferences && say('最多 {0} 个', maxReferences)]
  return [
    durationSpec(model),
    spec(
      '清晰度',
      sizeValues(model).map(size => resolutionLabel(size) || size),
    ),
    spec(
      '比例',
      ratios.map(ratio => (Object.hasOwn(RATIO_WORDS, ratio) ? translateUi(RATIO_WORDS[ratio]!) : ratio)),
    ),
    spec('参考素材', references),
    videoPriceSpec(model),
    price('单次最低', [minimumCredits >= 0.01 && say('{0} 积分', amountText(minimumCredits))]),
  ]
}

function durationSpec({ durations = [], durationResolutionMap = [], maxDurationByMode }: VideoModel) {
  // -1 means that the model picks the length itself, so it must not count as the shortest
  // duration.
  const lengths = durations.filter(seconds => Number.isFinite(seconds) && seconds > 0)
  const automatic = durations.includes(-1)
  // Without a length, Math.min and Math.max below would give infinities. Here [-1] leaves just
  // "自动", and an empty list leaves no row.
  if (!lengths.length) return spec('时长', [automatic && translateUi('自动')])

  const [shortest, longest] = [Math.min(...lengths), Math.max(...lengths)]
  // The longest duration for each resolution; if a resolution is listed twice, the later entry
  // counts. Only a cap below the overall longest is shown: 10 against 15 is, 15 against 15 isn't.
  const caps = new Map(
    durationResolutionMap.flatMap(({ duration, resolution }) =>
      resolution.map(name => [name, Math.max(0, ...duration)] as const),
    ),
  )
  // Without a limit of its own the image mode equals the longest duration, which yields no hint.
  const withImage = maxDurationByMode?.image ?? longest
  return spec(
    '时长',
    [
      shortest === longest ? say('{0} 秒', longest) : say('{0}–{1} 秒', shortest, longest),
      automatic && translateUi('可选自动'),
    ],
    [
      ...[...caps].map(([resolution, cap]) => cap < longest && say('{0} 最长 {1} 秒', resolution, cap)),
      withImage < longest && say('参考图模式最长 {0} 秒', withImage),
    ],
  )
}

function videoPriceSpec(model: VideoModel) {
  const { creditsPerSecond: prices, billingUnit, billingMode, pricingNotice, inputPricing } = model
  const items = sizeValues(model).map(size => {
    // A size's own price comes before the default, also when it is 0. With { '4k': 1.23456,
    // default: 2 }, 720p costs 2 and 4k shows 1.2346.
    const amount = prices?.[size] ?? prices?.default
    return (
      isPrice(amount) && say(billingUnit === 'video' ? '{0} {1}/条' : '{0} {1}/秒', size, amountText(amount))
    )
  })
  const notes = dotted(
    pricingNotice && translateUi(pricingNotice),
    inputPricing?.billReferenceVideoSeconds && translateUi('参考视频按时长另计'),
    billingMode === 'upstream_usage' && translateUi('按实际用量结算'),
  )
  return price('积分', items, [notes])
}

const sizeLabel = (size: string, model: ImageModel) => mediaSizeLabel(size, '', translateUi('自动'), model)

function imageSpecs(model: ImageModel) {
  const { maxReferences = 0, maxCount = 1 } = model
  const formats = model.formats?.filter(format => format !== 'auto').join('/')
  // Different sizes can share a label, so duplicates go before the list is cut to six.
  return [
    spec('尺寸', firstOf([...new Set(said(sizeValues(model).map(size => sizeLabel(size, model))))], 6)),
    spec('能力', [
      maxReferences > 0 && say('参考图 {0} 张', maxReferences),
      maxCount > 1 && say('单次出图 {0} 张', maxCount),
      model.regionEdit && translateUi('局部重绘'),
      model.supportsTransparent && translateUi('透明背景'),
      model.supportsLayerDecomposition && translateUi('图层拆分'),
      model.quality?.length && translateUi('可选画质'),
      formats && say('输出 {0}', formats),
    ]),
    price('积分', imageCreditItems(model)),
  ]
}

function imageCreditItems(model: ImageModel): Texts {
  const sizes = sizeValues(model)
  // Prices for sizes that the model doesn't offer are left out.
  const priced = Object.entries(model.creditsPerImageBySize ?? {}).filter(
    ([size, amount]) => sizes.includes(size) && isPrice(amount),
  )
  // Sizes with the same price share one item. Sizes are named only if there are at least two
  // prices to tell apart.
  const byPrice = [...Map.groupBy(priced, ([, amount]) => amount)]
  const perImage = (amount: number) => say('{0} 积分/张', amountText(amount))
  if (byPrice.length > 1)
    return byPrice.map(([amount, entries]) => {
      const labels = firstOf(
        entries.map(([size]) => sizeLabel(size, model)),
        3,
      )
      return `${labels.join(translateUi('、'))} ${perImage(amount)}`
    })
  // A single size price speaks for the whole model only if each distinct size has it; otherwise
  // the general price counts. With two sizes, one priced at 1, and creditsPerImage 3, the card
  // says 3.
  const amount =
    priced.length && priced.length === new Set(sizes).size ? priced[0]![1] : model.creditsPerImage
  return [isPrice(amount) && perImage(amount)]
}
