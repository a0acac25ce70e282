/*
 * Turns a parsed video request into an Order: what to render, and how many points to reserve for
 * it. References are resolved to files and measured first, since the model's rules, the frame
 * size, the length and the price can depend on them. Once assertFits and assertTakes have accepted
 * the request, the scenes are laid out and the price is worked out for both the reserved and the
 * billed seconds.
 */
import { z } from 'zod'
import type { ClipPlan, Scene } from '#tools/local-cloud/media/clip'
import { commandsIn } from '#tools/local-cloud/frame/commands'
import { measure, type Measure } from '#tools/local-cloud/media/ffmpeg'
import { videoModels, type VideoModel } from '#tools/local-cloud/models/video-models'
import { assertTakes } from './image-order.ts'
import { captionOf, commonFields, even, findModel, type Order, parseRatio } from './order.ts'
import type { Reference, References } from './references.ts'
import { assertFits, durationsOf } from './video-rules.ts'

/**
 * The empty default lets the code below count and spread these lists without checking for
 * undefined.
 */
const addresses = z.array(z.string()).default([])

/**
 * Checks the shape alone. Whether mode, duration, resolution and the number of references suit the
 * model is decided in assertFits.
 */
export const videoInput = z.object({
  ...commonFields,
  mode: z.string(),
  duration: z.number().optional(),
  resolution: z.string().optional(),
  generateAudio: z.boolean().optional(),
  creativeMode: z.string().optional(),
  seed: z.number().optional(),
  outputFormat: z.enum(['mp4', 'mov']).default('mp4'),
  firstFrame: z.string().optional(),
  lastFrame: z.string().optional(),
  image: z.string().optional(),
  images: addresses,
  videos: addresses,
  audios: addresses,
  referenceVoices: addresses,
  keyframes: z
    .array(z.object({ image: z.object({ url: z.string() }), timestamp_s: z.number().min(0) }))
    .default([]),
})

export type VideoInput = z.infer<typeof videoInput>

export async function orderVideo(input: VideoInput, references: References): Promise<Order> {
  const model = findModel(videoModels, input.model)
  const known = (place: string) => references.resolve(place)
  // A place that doesn't resolve is dropped here, though assertFits still counts it from the
  // input.
  const clips = input.videos.flatMap(place => known(place) ?? [])
  // Promise.all keeps the order, so lengths[0] describes clips[0]; the sound and the length of an
  // edit rely on that.
  const lengths = await Promise.all(clips.map(clip => measure(clip.file)))
  assertFits(model, input, lengths)
  const stills = stillsOf(input).flatMap(({ place, at }) => {
    const reference = known(place)
    return reference ? { ...reference, at } : []
  })
  // Checked one after the other, so the first unsuitable picture in display order decides the
  // error.
  for (const still of stills) await assertTakes(model, still)
  // A clip goes before a picture as the model for the frame's shape; without either, first is
  // undefined.
  const first = lengths[0] ?? (stills[0] ? await measure(stills[0].file) : undefined)

  const inherited = model.parameterRules.inheritByMode?.[input.mode] ?? []
  // An inherited duration follows the first clip up to 30 seconds: 42 become 30, and without a
  // clip it is 5.
  const ordered = inherited.includes('duration')
    ? Math.min(30, lengths[0]?.seconds ?? 5)
    : (input.duration ?? model.defaultDuration)
  // left to the model, a clip is reserved at the longest and paid for as it comes
  const [reserved, billed] =
    ordered < 0 ? [Math.max(...durationsOf(model, input.mode)), model.defaultDuration] : [ordered, ordered]
  // A length command alters the clip but not its price: a billed 5 with a length of 2 runs 7
  // seconds. A missing or unreadable number adds nothing, and the result is at least 1.
  const seconds = Math.max(1, billed + (Number(commandsIn(input.prompt).length) || 0))
  const clipSeconds = lengths.reduce((total, clip) => total + clip.seconds, 0)
  const priceOf = (seconds: number) =>
    price(model, input, { seconds, clipSeconds, pictures: input.images.length })

  // chargedShare is the part of the reservation that the billed seconds cost. At 2 points a second
  // without extras, 15 seconds reserved and 5 billed give 10 / 30, a third.
  const plan: ClipPlan = {
    kind: 'video',
    ...frameSize(model, input, inherited, first),
    seconds,
    scenes: arrangeScenes(input.mode, clips, stills, seconds),
    sound: model.audio === true || (model.audio === 'optional' && input.generateAudio === true),
    soundtrack:
      input.audios.flatMap(place => known(place)?.file ?? [])[0] ??
      (input.mode === 'edit' && lengths[0]?.sound ? clips[0]!.file : null),
    format: input.outputFormat,
    caption: captionOf(input.prompt),
    edited: input.mode === 'edit',
    chargedShare: priceOf(billed) / priceOf(reserved),
  }
  // The points are those of the reserved seconds, the upper figure when the model chooses the
  // length.
  return {
    model: model.modelId,
    modelLabel: model.label,
    prompt: input.prompt,
    points: priceOf(reserved),
    plan,
  }
}

type Still = { place: string; at?: number }

/** All pictures of a request in the order in which the clip shows them, each once. */
function stillsOf({ firstFrame, image, images, keyframes, lastFrame }: VideoInput) {
  // Setting a known address again keeps its position but replaces its entry. An image that is also
  // a keyframe thus stays in its early place and gains the keyframe's time.
  const stills = new Map<string, Still>()
  for (const place of [firstFrame, image, ...images]) if (place) stills.set(place, { place })
  for (const { image: frame, timestamp_s: at } of keyframes) stills.set(frame.url, { place: frame.url, at })
  if (lastFrame) stills.set(lastFrame, { place: lastFrame })
  return [...stills.values()]
}

/** Every piece of material gets its time on screen: keyframes theirs, the others an equal share. */
function arrangeScenes(
  mode: string,
  clips: Reference[],
  stills: (Reference & { at?: number })[],
  seconds: number,
) {
  // Editing and extending use the first clip alone for the whole length; without a resolved clip
  // there are no scenes.
  if (mode === 'edit' || mode === 'extend')
    return clips
      .slice(0, 1)
      .map(({ file }): Scene => ({ file, part: mode === 'edit' ? 'whole' : 'end', seconds }))
  // Pieces without a time start at their index's share: two stills and a clip in 10 seconds start
  // at 0, 3.33 and 6.67. Sorting then weaves in the keyframes.
  const pieces = [
    ...stills.map(({ file, at }) => ({ file, part: 'still' as const, at })),
    ...clips.map(({ file }) => ({ file, part: 'whole' as const, at: undefined })),
  ]
    .map((piece, index, all) => ({ ...piece, at: piece.at ?? (index * seconds) / all.length }))
    .sort((one, other) => one.at - other.at)
  // A scene lasts until the next begins, the last until the end. Scenes under 0.1 seconds fall
  // away, such as a later one that shares its time with its successor.
  return pieces
    .map(({ file, part, at }, index): Scene => {
      // The first scene fills the time before its keyframe: frames at 2 and 6 in a 10 second clip
      // last 6 and 4 seconds.
      const start = index === 0 ? 0 : at
      return { file, part, seconds: (pieces[index + 1]?.at ?? seconds) - start }
    })
    .filter(scene => scene.seconds >= 0.1)
}

/** The resolution names the short side; what isn't chosen follows the first reference. */
function frameSize(model: VideoModel, input: VideoInput, inherited: string[], first: Measure | undefined) {
  const ratio = inherited.includes('ratio') ? null : parseRatio(input.ratio)
  const shape = ratio ?? (first?.height ? first.width / first.height : 16 / 9)
  const named = Number.parseInt(input.resolution ?? model.defaultResolution)
  const shortSide =
    inherited.includes('resolution') && first ? Math.min(first.width, first.height, 1080) : named
  // Dividing or multiplying by the shape stretches just the long side: 720 gives 1280 by 720 at
  // 16:9, and 720 by 1280 at 9:16.
  return { width: even(shortSide * Math.max(1, shape)), height: even(shortSide / Math.min(1, shape)) }
}

type Amounts = { seconds: number; clipSeconds: number; pictures: number }

/**
 * Multiplies the seconds by the rate and adds the pictures beyond the free ones. With 5 seconds, 3
 * billed clip seconds, a rate of 2 and two extra pictures at 0.5, that is 17. Fractions round up
 * to a tenth, so 16.41 becomes 16.5, and the model's minimum applies last.
 */
function price(
  model: VideoModel,
  { resolution = '' }: VideoInput,
  { seconds, clipSeconds, pictures }: Amounts,
) {
  const { creditsPerSecond, inputPricing, minimumCredits } = model
  // A resolution without a rate of its own costs the default rate, or 1 point a second if there is
  // none.
  const perSecond = creditsPerSecond[resolution] ?? creditsPerSecond.default ?? 1
  const billedClips = inputPricing?.billReferenceVideoSeconds ? clipSeconds : 0
  const extraPictures = inputPricing ? Math.max(0, pictures - inputPricing.freeReferenceImages) : 0
  const points = (seconds + billedClips) * perSecond + extraPictures * (inputPricing?.extraImageCredits ?? 0)
  return Math.max(minimumCredits, Math.ceil(points * 10) / 10)
}
