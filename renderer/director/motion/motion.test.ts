import { expect, test } from 'vitest'
import { distance, mixVectors, vector } from '#director-document/math/vectors'
import { sampleObjectState } from '#director-document/plans/track-sampling'
import { defaultDirectorScene } from '#director-document/schema/scene'
import { animateStageAsset } from './assembly-motion.ts'
import { cameraPath, type CameraMove } from './camera-path.ts'
import { buildStageAsset } from './prop-templates.ts'

const subject = { centre: vector(0, 1, 0), head: vector(0, 1.7, 0), height: 1.8 }
const view = {
  camera: { position: vector(0, 1, 3), fov: 40, near: 0.1, far: 100 },
  controls: { target: subject.centre },
}
const pathOf = (move: Omit<CameraMove, 'subjectObjectId'>) =>
  cameraPath({ ...move, subjectObjectId: 'a' }, view, subject)

test.for<[Parameters<typeof pathOf>[0], number, number[]]>([
  [{ kind: 'follow' }, 25, [0, 1, 3]],
  [{ kind: 'follow', riseMeters: 1.5 }, 32, [0, 2.5, 3]],
  [{ kind: 'orbit' }, 41, [0, 1, -3]],
  [{ kind: 'orbit', angleDegrees: 360, distance: 8.9 }, 120, [0, 1, 8.9]],
  [{ kind: 'push', distance: 2 }, 25, [0, 1.7, 1]],
  [{ kind: 'pull', distance: 2 }, 25, [0, 1, 5]],
  [{ kind: 'truck', distance: 2 }, 25, [2, 1, 3]],
  [{ kind: 'rise', distance: 2 }, 25, [0, 3, 3]],
  [{ kind: 'pan' }, 25, [0, 1, 3]],
])(
  'the move %j ends where it should, and its straight steps stay within a centimetre',
  ([move, frames, end]) => {
    const { steps, at } = pathOf(move)
    const place = (step: number) => at(subject, step / steps).position
    expect(steps + 1).toBe(frames)
    expect(distance(place(steps), vector(...end))).toBeCloseTo(0)
    for (let step = 0; step < steps; step++)
      expect(distance(mixVectors(place(step), place(step + 1), 0.5), place(step + 0.5))).toBeLessThan(0.01)
  },
)

test('a curve of too many frames and a push through the subject are refused', () => {
  expect(() => pathOf({ kind: 'orbit', angleDegrees: 360, distance: 9 })).toThrow('exceeds 120 frames')
  expect(() => pathOf({ kind: 'push', distance: 3 })).toThrow('would cross')
})

test('a car that turns a full circle keeps its parts within five millimetres', () => {
  const { scene, assetId } = buildStageAsset(defaultDirectorScene(), { kind: 'car' }, String)
  const { plan, framesPerPart } = animateStageAsset(
    scene,
    {},
    { assetId, rotationDegrees: vector(0, 360) },
    view,
    String,
  )
  expect(framesPerPart).toBe(55)
  const {
    halvixId,
    position: { x, y, z },
  } = scene.objectList.at(-1)!
  for (let time = 0; time < 4; time += 0.013) {
    const [sin, cos] = [Math.sin((time * Math.PI) / 2), Math.cos((time * Math.PI) / 2)]
    const { position } = sampleObjectState(scene, plan, halvixId, time)
    expect(distance(position, vector(x * cos + z * sin, y, z * cos - x * sin))).toBeLessThan(0.005)
  }
})
