/*
 * Checks that whatever is made from a picture or a film keeps its shape as closely as the model's
 * ratios allow. The tests run over the real model lists and a fixed set of source sizes, so a new
 * model is covered as soon as it is listed. Video settings go through fitSettings on each of its
 * occasions (loaded, switched, changed), while picture tools are asked directly for their output.
 * Both end in the same measure of how far a shape is bent.
 */
import { expect, test } from 'vitest'
import type { ImageModel, VideoModel } from '#contracts/models/media-models'
import type { Size } from '#renderer/canvas/core/graph/box'
import {
  parseSizeDimensions,
  ratioValue,
  type OutputChoice,
} from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { nearestRatio } from '#renderer/canvas/node-kit/generation/models/nearest-ratio'
import { orderedOutput } from '#renderer/canvas/node-kit/generation/models/ordered-output'
import { imageIntents } from '#renderer/canvas/tools/image-tools/intents/image-intents'
import { intentOutput } from '#renderer/canvas/tools/image-tools/intents/prepare-intent'
import { presetOutput } from '#renderer/canvas/tools/image-tools/presets/apply-preset'
import { buildVideoEditNodeData } from '#renderer/canvas/tools/video/intents/edit-node-data'
import { ratiosForMode, storedMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { imageModels } from '#tools/local-cloud/models/image-models'
import { durationResolutionMap } from '#tools/local-cloud/models/compat/model-lists'
import { videoModels } from '#tools/local-cloud/models/video-models'
import { fitSettings } from './fit-settings.ts'
import { videoGenerationData, type VideoInputs, type VideoSettings } from './video-settings.ts'
import { wishedSettings } from './wished-settings.ts'

const films = videoModels.map(model => ({
  ...model,
  durationResolutionMap: durationResolutionMap(model as never),
})) as unknown as VideoModel[]
/**
 * The list must hold at least one model with an adaptive ratio. Its copy says auto wherever the
 * original says adaptive, so both spellings run through the same tests.
 */
const [adaptive] = films.filter(({ ratios }) => ratios?.includes('adaptive'))
films.push({ ...JSON.parse(JSON.stringify(adaptive).replaceAll('adaptive', 'auto')), modelId: 'auto' })
const pictures = imageModels as unknown as ImageModel[]
/**
 * Upright, square, wide and very narrow shapes, among them 853 × 481, which is only nearly 16:9.
 */
const sources: Size[] = [
  { width: 720, height: 1280 },
  { width: 1080, height: 1920 },
  { width: 1080, height: 1350 },
  { width: 960, height: 1280 },
  { width: 640, height: 640 },
  { width: 1280, height: 720 },
  { width: 853, height: 481 },
  { width: 2560, height: 1080 },
  { width: 300, height: 1300 },
]
const shapeOf = ({ width, height }: Size) => width / height
/**
 * The logarithm makes both directions count alike: twice as wide and half as wide are each 0.69
 * away, where a plain difference would give 1 and 0.5.
 */
const bend = (one: number, other: number) => Math.abs(Math.log(one / other))

/** Nobody sees that a picture is bent by less. */
const UNSEEN = 0.02

function expectNearest(source: Size, { size, ratio }: Partial<OutputChoice>, listed: string[], said: string) {
  const sides = parseSizeDimensions(size ?? '')
  // An explicit size outranks the ratio. Without one, auto and adaptive take the source's own
  // shape, so their bend is 0.
  const follows = !sides && (ratio === 'auto' || ratio === 'adaptive')
  const shape = follows ? shapeOf(source) : sides ? sides[0] / sides[1] : ratioValue(ratio ?? '')!
  // Ratios without a number, such as adaptive, drop out here. If none is left, the minimum is
  // Infinity and any shape passes.
  const least = Math.min(
    ...listed.flatMap(one => ratioValue(one) ?? []).map(one => bend(one, shapeOf(source))),
  )
  // With 1:1, 16:9 and 9:16 listed, a source of 1080 × 1350 (0.8) is 0.22 from 1:1 and 0.35 from
  // 9:16, so only 1:1 passes.
  expect(bend(shape, shapeOf(source)), said).toBeLessThanOrEqual(least + UNSEEN)
  if (!sides && listed.length) expect(listed, said).toContain(ratio)
}

/**
 * The computed key comes after the defaults, so it replaces the empty list and the zero count of
 * its kind.
 */
const wired = (kind: 'image' | 'video', size: Size): VideoInputs => ({
  ...{ image: [], video: [], audio: [] },
  [kind]: [{ reference: 'a', place: 1, path: 'a', mimeType: '', size }],
  counts: { image: 0, video: 0, audio: 0, [kind]: 1 },
})

test.each(films)(
  'what is made of a film or a picture with $modelId has its shape, also by the next model',
  model => {
    // One start for each pair of source and mode. Text is left out because it has no source whose
    // shape could be kept.
    const started: [string, Partial<VideoSettings>, VideoInputs][] = sources.flatMap(source => {
      const [film, picture] = [wired('video', source), wired('image', source)]
      // An edit starts from the data that the edit tool builds, not from a bare mode, so the ratio
      // which that tool picks is tested too.
      const edit = () =>
        buildVideoEditNodeData({ model }, { ...source, duration: 8 }, '') as Partial<VideoSettings>
      return model.mode.flatMap((mode): typeof started => {
        if (mode === 'text') return []
        if (mode === 'edit') return [['edit', edit(), film]]
        return [
          [String(mode), { mode: storedMode(mode), modeChosen: true }, mode === 'extend' ? film : picture],
        ]
      })
    })
    for (const [name, data, inputs] of started) {
      const settings = fitSettings(model, videoGenerationData({ ...data }), inputs, 'loaded')
      // Exactly one file is wired, so the first of both lists together is the source.
      const { size } = [...inputs.video, ...inputs.image][0]!
      const said = `${name} of ${size!.width} × ${size!.height}`
      expectNearest(size!, settings, ratiosForMode(model, settings.mode), said)
      // Only models that know the same mode are tried, as another one would have to leave it and
      // so change what is compared.
      for (const next of films.filter(({ mode }) => mode.some(one => storedMode(one) === settings.mode))) {
        const fitted = fitSettings(next, settings, inputs, 'switched')
        // An adaptive ratio names no shape itself, so the next model has to find the nearest one
        // from the source again.
        if (settings.ratio === 'adaptive')
          expectNearest(size!, fitted, ratiosForMode(next, settings.mode), `${said}, then by ${next.modelId}`)
      }
    }
  },
)

test.each(films)(
  'a film that comes later shapes what continues it with $modelId, unless somebody has',
  model => {
    const fit = (settings: VideoSettings, inputs: VideoInputs) =>
      fitSettings(model, settings, inputs, 'changed')
    const none = { image: [], video: [], audio: [], counts: { image: 0, video: 0, audio: 0 } }
    const modes = model.mode.filter(mode => typeof mode === 'string' && mode !== 'text')
    for (const mode of modes)
      for (const source of sources) {
        const given = wired(mode === 'edit' || mode === 'extend' ? 'video' : 'image', source)
        const chosen = { mode: storedMode(mode), modeChosen: true }
        // Three ways to the same place: the source is there from the start, nothing is wired yet,
        // and the source joins settings that were already fitted without it.
        const first = fit(videoGenerationData({ ...chosen }), given)
        const waiting = fit(videoGenerationData({ ...chosen }), none)
        const late = fit(waiting, given)
        expect(late.ratio, `${mode} of ${source.width} × ${source.height}`).toBe(first.ratio)
        // Fitting what is already fitted must change nothing.
        expect(fit(late, given)).toEqual(late)
        for (const ratio of ratiosForMode(model, mode)) {
          // A ratio that was asked for, even before any source was wired, must survive the
          // source's arrival.
          const own = wishedSettings(model, waiting, { ratio }, none)
          expect(fit(own, given).ratio).toBe(ratio)
        }
      }
  },
)

test('between two ratios that are equally near, a picture stays upright or wide', () => {
  const ratios = ['1:1', '16:9', '9:16']
  // 3:4 lies 0.288 from both 1:1 and 9:16, and 4:3 likewise from 1:1 and 16:9. Taking the first of
  // equals would give 1:1 for both. 4:5 is no tie: 0.22 from 1:1 against 0.35 from 9:16.
  const near = [3 / 4, 4 / 3, 4 / 5].map(width => nearestRatio(ratios, { width, height: 1 }))
  expect(near).toEqual(['9:16', '16:9', '1:1'])
})

// Seconds go to the nearer length, 6 to 5 and 9 to 10; 7.5 is midway between those two and goes to
// the shorter. The expected values belong to the first model in the list, so reordering the list
// can break them.
test.each<[number, Size, Partial<VideoSettings>]>([
  [6, { width: 720, height: 1280 }, { duration: 5, resolution: '720p', ratio: '9:16' }],
  [9, { width: 640, height: 360 }, { duration: 10, resolution: '480p', ratio: '16:9' }],
  [7.5, { width: 3840, height: 2160 }, { duration: 5, resolution: '720p', ratio: '16:9' }],
])('an edit of %d seconds, %o, starts as near to them as the model comes', (duration, size, wanted) => {
  expect(buildVideoEditNodeData({ model: films[0]! }, { ...size, duration }, '')).toMatchObject(wanted)
})

test.each(pictures)('what is made of a picture with $modelId has its shape, whichever tool it is', model => {
  for (const source of sources) {
    // Each entry is one tool's answer for the same source, keyed by the name that a failure will
    // show.
    const tools: Record<string, OutputChoice> = {
      preset: presetOutput(undefined, source, { offers: model }),
      variation: orderedOutput(model, { picture: source }),
      ...Object.fromEntries(imageIntents.map(({ id }) => [id, intentOutput(id, model, { picture: source })])),
    }
    for (const [tool, output] of Object.entries(tools))
      expectNearest(source, output, model.imageRatios!, `${tool} of ${source.width} × ${source.height}`)
  }
})
