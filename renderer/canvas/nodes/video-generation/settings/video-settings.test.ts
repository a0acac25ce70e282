/*
 * Runs a small made-up model through the whole life of a node's settings: fitting, notices,
 * choices, wishes and the finished order. Most tests begin with the same fresh settings, change a
 * few fields and compare the outcome. The model is built so that its rules collide, for instance
 * 1080p with long durations, which makes the order in which settings give way visible. The last
 * test stands apart and covers the start mark on batch copies.
 */
import { expect, test } from 'vitest'
import type { VideoModel } from '#contracts/models/media-models'
import { videoDefaults } from '#contracts/models/model-defaults'
import { storedMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { takeBatchStart } from '#renderer/canvas/nodes/video-generation/batch-copies'
import { fitSettings } from './fit-settings.ts'
import { settingChoices } from './setting-choices.ts'
import { referenceLabels, setupNotices } from './setup-notices.ts'
import { videoOrder } from './video-order.ts'
import { videoGenerationData, type VideoInputs, type VideoSettings } from './video-settings.ts'
import { videoSetup } from './video-setup.ts'
import { wishedSettings, type SettingsWish } from './wished-settings.ts'

const mixed = ['imageReference:2', 'videoReference:1']
/**
 * 1080p goes only up to 5 s and 720p up to 8 s. The super_economy control leaves 720p alone,
 * whatever the duration.
 */
const model: VideoModel = {
  ...{ type: 'video', providerId: 'own', providerLabel: '', modelId: 'film', label: '', note: '' },
  mode: ['text', 'singleImage', 'startFrameOptional', 'edit', mixed],
  audio: true,
  defaultDuration: 5,
  durationResolutionMap: [
    { duration: [-1, 4, 5], resolution: ['720p', '1080p'] },
    { duration: [6, 7, 8], resolution: ['720p'] },
  ],
  ratios: ['9:16', '2:1', '16:9'],
  keyframes: 2,
  maxReferenceVoices: 1,
  controls: [{ key: 'creativeMode', label: '', type: 'select', options: ['native', 'super_economy'] }],
  parameterRules: {
    pinFramesInMixed: true,
    resolutionsByControl: { creativeMode: { super_economy: ['720p'] } },
  },
}

/** Pictures are called i0, i1 …, clips v0 …. */
function wired(image = 0, video = 0, audio = 0): VideoInputs {
  // Places count from 1 but names from 0, so i0 has place 1. The path equals the reference, which
  // lets the order test recognise files by path.
  const files = (kind: string, length: number) =>
    Array.from({ length }, (_, at) => ({
      reference: kind + at,
      place: at + 1,
      path: kind + at,
      mimeType: '',
    }))
  return {
    image: files('i', image),
    video: files('v', video),
    audio: files('a', audio),
    counts: { image, video, audio },
  }
}
/**
 * The shot's own picture is i0, so at least one picture has to be wired.
 */
const ofShot = (image: number): VideoInputs => ({ ...wired(image), shot: { firstFrame: 'i0' } })
/**
 * Fitted without any input, this is the base over which the other tests lay their changes.
 */
const fresh = fitSettings(model, videoGenerationData({}), wired(), 'loaded')
const fitted = (changes: Partial<VideoSettings>, inputs = wired()) =>
  fitSettings(model, { ...fresh, ...changes }, inputs, 'changed')
const chosen = (mode: VideoModel['mode'][number]) => ({ mode: storedMode(mode), modeChosen: true })

test('a new node starts with what agents are quoted', () => {
  expect(fresh).toMatchObject({ ...videoDefaults(model), mode: '"text"' })
})

// Each row gives the changed fields, the wired files and what must differ afterwards. At 1080p, 8
// s falls to 5, the longest that resolution has. For a shot, 5.5 s rises to 6 although 5 is as
// near, and 30 s falls to 8, the longest of all.
test.each<[string, Partial<VideoSettings>, VideoInputs, Partial<VideoSettings>]>([
  ['a picture leads to the reference mode', {}, wired(1), { mode: storedMode(mixed), modeChosen: false }],
  ['a chosen mode stays though it does not fit', chosen('singleImage'), wired(2), chosen('singleImage')],
  ['an automatic mode returns to text', { mode: '"singleImage"' }, wired(), { mode: '"text"' }],
  ['a mode that the model lacks gives way', chosen('extend'), wired(), { mode: '"text"', modeChosen: false }],
  [
    'a duration gives way to its resolution',
    { duration: 8, resolution: '1080p' },
    wired(),
    { duration: 5, resolution: '1080p' },
  ],
  [
    'a resolution that is gone takes no duration along',
    { duration: 4, resolution: '1080p', parameters: { creativeMode: 'super_economy', other: 1 } },
    wired(),
    { duration: 4, resolution: '720p', parameters: { creativeMode: 'super_economy' } },
  ],
  [
    'frames go with their mode',
    { mode: storedMode(mixed), pinnedFrames: { firstFrame: 'i0' } },
    wired(),
    { mode: '"text"', pinnedFrames: {} },
  ],
  [
    'a shot begins with its own picture, and is rather longer than too short',
    { mode: '', duration: 5.5 },
    ofShot(1),
    { mode: '"singleImage"', duration: 6 },
  ],
  [
    'beside other pictures it is pinned',
    { mode: '', duration: 30 },
    ofShot(2),
    { mode: storedMode(mixed), duration: 8, pinnedFrames: { firstFrame: 'i0' } },
  ],
  [
    'once these are gone, it is the first frame again',
    { mode: storedMode(mixed), pinnedFrames: { firstFrame: 'i0' } },
    ofShot(1),
    { mode: '"singleImage"', pinnedFrames: undefined },
  ],
])('%s', (_name, changes, inputs, expected) => {
  const settings = fitted(changes, inputs)
  // Fields that a row doesn't expect to change must come out as they went in. toEqual treats an
  // undefined field as missing, so undefined pins mean none.
  expect(settings).toEqual({ ...fresh, ...changes, ...expected })
  // A second fit must change nothing, because the node's watcher runs again on what it has stored
  // itself.
  expect(fitSettings(model, settings, inputs, 'changed')).toEqual(settings)
})

test('opening a canvas leaves a stored ratio alone, and says what is wrong with it', () => {
  const stored = { ...fresh, ratio: '7:1' }
  // The ratio is one the model lacks; on loading it must be kept and reported, not replaced.
  expect(fitSettings(model, stored, wired(), 'loaded')).toEqual(stored)
  expect(setupNotices(videoSetup(model, stored, wired())).ratio).toContain('7:1')
})

test('one optional frame is the last; pinned pictures and keyframes are sent once, in their places', () => {
  const order = (settings: VideoSettings, inputs: VideoInputs) =>
    videoOrder(videoSetup(model, settings, inputs), '')
  // A single picture in this mode is the last frame. The mode sends no further images, since the
  // model doesn't allow references beside frames.
  const ending = order(fitted(chosen('startFrameOptional'), wired(1)), wired(1))
  expect(ending).toMatchObject({ firstFrame: undefined, lastFrame: { path: 'i0' }, images: undefined })

  const keyframes = [{ reference: 'i1', timestamp_s: 1.3333333 }]
  // Of three pictures, i0 is pinned as last frame and i1 is a keyframe, so only i2 may remain
  // among the images. The time 1.3333333 must be sent as exactly 4 / 3.
  const placed = fitted({ ...chosen(mixed), keyframes, pinnedFrames: { lastFrame: 'i0' } }, wired(3))
  expect(order(placed, wired(3))).toMatchObject({
    lastFrame: { path: 'i0' },
    keyframes: [{ image: { url: 'i1' }, timestamp_s: 4 / 3 }],
    images: [{ path: 'i2' }],
  })
  expect(referenceLabels(videoSetup(model, placed, wired(3)))).toEqual({ i0: '尾帧', i1: '关键帧 1.333s' })
})

test('the panel orders its ratios, and has a slider only for seconds in a row', () => {
  const choice = (key: string, of = model) =>
    settingChoices(videoSetup(of, fresh, wired()), 3).main.find(one => one.key === key)!
  // The model lists 9:16, 2:1, 16:9, so this order is the panel's own.
  expect(choice('ratio').options.map(({ value }) => value)).toEqual(['16:9', '9:16', '2:1'])
  expect(choice('count').options.map(({ value }) => value)).toEqual([1, 2, 3, 4])
  // The durations include -1 beside 4 to 8, which breaks the row and rules out a slider; without
  // it the range is 4 to 8.
  expect(choice('duration').range).toBeUndefined()
  const inRow = { ...model, durationResolutionMap: [{ duration: [4, 5, 6, 7, 8], resolution: ['720p'] }] }
  expect(choice('duration', inRow).range).toEqual({ min: 4, max: 8 })
})

test.each<[SettingsWish, string]>([
  [{ mode: 'extend' }, '不支持这个模式'],
  [{ parameters: { cameraFixed: true } }, 'cameraFixed=true'],
  [{ referenceVoices: ['a b'] }, '标识无效'],
  [{ referenceVoices: ['a'] }, '文生视频模式'],
  [{ duration: 9 }, '不支持时长 9'],
  [{ mode: mixed, keyframes: [{ reference: 'i0', timestamp_s: 1.333 }] }, '1/3 秒网格'],
  [{ mode: mixed, pinnedFrames: { firstFrame: 'gone' } }, '参考素材已更新'],
  [{ resolution: '4k' }, '不支持分辨率 4k'],
  [{ ratio: '7:1' }, '不支持比例 7:1'],
  [{ generateAudio: false }, '不支持切换声音'],
])('an agent is refused %j', (wish, reason) => {
  // The base is in text mode with i0 wired, which is why a well-formed voice is refused for the
  // mode and the pin gone for its missing reference.
  expect(() => wishedSettings(model, fresh, wish, wired(1))).toThrow(reason)
})

// Now is passed as 0, so the marks are relative to it: one second old starts, two minutes old is
// too late, and one in the future doesn't start either.
test.each([
  [-1000, true],
  [-120_000, false],
  [1000, false],
])('a copy marked %i ms from now starts: %s', (at, starts) => {
  const data = videoGenerationData({ batchStart: { at } })
  // The mark is removed in all three cases, so it can't start a copy on a later look.
  expect([takeBatchStart(data, 0) !== undefined, 'batchStart' in data]).toEqual([starts, false])
})
