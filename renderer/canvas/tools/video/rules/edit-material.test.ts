/*
 * Checks what refuses an edit's source or references, and which length an edit is ordered to have.
 * The cases share one model and one clip that it accepts. Each row changes a fact of that clip or
 * adds references, so a refusal comes from that change alone.
 */
import { expect, test } from 'vitest'
import type { VideoModel } from '#contracts/models/media-models'
import { editDuration, validateEditMaterials, type EditMaterial } from './edit-material.ts'

/**
 * For video, the 4–30 seconds of the edit rule win over the general 15, while audio keeps its 15.
 */
const model: VideoModel = {
  ...{ type: 'video', providerId: '', providerLabel: '', modelId: '', label: '', note: '' },
  mode: ['edit'],
  durationResolutionMap: [{ duration: [-1, 5, 10], resolution: ['720p'] }],
  referenceLimits: { image: 0, video: 1, audio: 2, frames: 0 },
  referenceInputs: {
    video: {
      maxBytes: 100,
      exclusiveMaxBytes: true,
      formats: ['MP4'],
      minPixels: 10_000,
      minFps: 23.8,
      maxDuration: 15,
    },
    audio: { maxDuration: 15 },
  },
  parameterRules: { referenceInputsByMode: { edit: { video: { minDuration: 4, maxDuration: 30 } } } },
}
const clip: EditMaterial = {
  kind: 'video',
  sizeBytes: 99,
  width: 160,
  height: 90,
  duration: 30,
  fps: 24,
  format: 'mov,mp4',
  codec: 'h264',
  mimeType: '',
}
const sound = { ...clip, kind: 'audio', duration: 8 } as const

// A height of 60 leaves 160 × 60 = 9600 pixels, under the 10,000. Two sounds of 8 seconds pass
// singly, but their 16 exceed 15.
test.each<[Partial<EditMaterial>, EditMaterial[], string]>([
  [{}, [sound], ''],
  [{ duration: 3.9 }, [], '原视频 时长需为 4–30 秒'],
  [{ width: NaN }, [], '无法读取 原视频 的有效素材信息'],
  [{ sizeBytes: 100 }, [], '原视频 超过所选模型的文件大小上限'],
  [{ format: 'avi' }, [], '原视频 的格式不符合所选模型要求'],
  [{ height: 60 }, [], '原视频 的尺寸不符合所选模型要求'],
  [{ fps: undefined }, [], '原视频帧率不符合所选模型要求'],
  [{}, [{ ...clip, kind: 'image' }], '所选模型不支持当前附加素材，请保留素材并选择其他模型'],
  [{}, [{ ...sound, duration: 16 }], '参考音频 时长不能超过 15 秒'],
  [{}, [sound, sound], '参考音频总时长超过所选模型上限'],
])('a source with %j and its references', (changes, references, refusal) => {
  expect(validateEditMaterials(model, { source: { ...clip, ...changes }, references })).toBe(refusal)
})

test('an edit takes the nearest duration, or leaves it to a model that follows the source', () => {
  const following = { ...model, parameterRules: { inheritByMode: { edit: ['duration'] } } }
  // 7.5 is 2.5 away from both 5 and 10, and the shorter wins; 8 is nearer to 10.
  expect([editDuration(model, 7.5), editDuration(model, 8), editDuration(following, 8)]).toEqual([5, 10, -1])
})
