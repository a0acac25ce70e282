/*
 * Checks how cameras are placed, blended, bound to objects, framed and picked for a still. The
 * helpers build small views and two-keyframe moves with round coordinates, so that expected values
 * can be worked out by hand. Object positions come from a stub resolver or from a scene of a few
 * mannequins.
 */
import { expect, test } from 'vitest'
import { addMannequins, newMannequinRecord } from '#director-document/edits/mannequins'
import { degrees, radians, rollFromOrientation } from '#director-document/math/rotations'
import { add, vector } from '#director-document/math/vectors'
import type { CameraFrame, CameraView, Easing } from '#director-document/schema/camera'
import { emptyDirectorDocument } from '#director-document/schema/document'
import { defaultDirectorScene } from '#director-document/schema/scene'
import { cameraPoseAt } from './camera-pose.ts'
import { settleDocument } from './document-views.ts'
import { frameBoxInViewport } from './frame-box.ts'
import { asChosen, isChosen, ownView } from './own-view.ts'
import { interpolatedCameraView, rebindViewTracking, sameCameraView } from './recording-views.ts'
import { frameShotPreset, shotSubjectFromScene } from './shot-presets.ts'
import { chooseStill, type Screen } from './still.ts'
import { resolveViewTracking, type TrackingResolver } from './tracking.ts'

/**
 * The camera stands 5 in front of its target at the same height, and `x` shifts both, so the
 * direction and distance stay the same.
 */
const viewAt = (x: number, camera: Partial<CameraView['camera']> = {}): CameraView => ({
  camera: { position: vector(x, 1, 5), fov: 50, near: 0.1, far: 100, ...camera },
  controls: { target: vector(x, 1, 0) },
})
/**
 * The easing of the keyframe being approached decides the transition; both carry it here.
 */
const move = (from: CameraView, to: CameraView, easing: Easing): CameraFrame[] => [
  { time: 0, view: from, easing },
  { time: 2, view: to, easing },
]
const bound = (objectId: string) => ({ objectId, point: 'root' as const, offset: vector(0, 1, 0) })
/**
 * Whatever object is asked for is at x 7, so a binding with the offset of `bound` resolves to (7,
 * 1, 0).
 */
const resolve: TrackingResolver = ({ offset }) => add(vector(7, 0, 0), offset)
const sceneOf = (...ids: string[]) => ({ ...defaultDirectorScene(), objectList: ids.map(newMannequinRecord) })

// The move takes 2 seconds and goes from x 0 to x 1, so the position is the eased share itself.
// Smooth at 0.5 s has a share of 0.25, and 0.25 × 0.25 × (3 − 0.5) is 0.15625. A cut stays at 0
// until the second keyframe is reached, and a time past the end holds the last one.
test.each([
  ['cut', 1.999, 0],
  ['cut', 2, 1],
  ['smooth', 0.5, 0.15625],
  ['linear', 0.5, 0.25],
  ['linear', 9, 1],
] as const)('%s at %d s has come %d of the way', (easing, time, share) =>
  expect(cameraPoseAt(move(viewAt(0), viewAt(1), easing), time).position.x).toBeCloseTo(share, 6),
)

test('a camera that watches something rolls the shorter way', () => {
  // A bound lookAt together with a resolver makes the pose blend target and roll instead of the
  // quaternions.
  const rolled = (angle: number) => viewAt(0, { roll: radians(angle), tracking: { lookAt: bound('a') } })
  const { quaternion } = cameraPoseAt(move(rolled(170), rolled(-170), 'linear'), 1, resolve)
  // From 170 to −170 is −340 degrees, wrapped to 20, so halfway is 180. Plain averaging would give
  // 0, an upright picture. The sign is dropped because 180 and −180 are the same roll.
  expect(Math.abs(degrees(rollFromOrientation(quaternion)))).toBeCloseTo(180)
})

test('the view between keyframes keeps its distance, and there is none between different targets', () => {
  const plan = (...views: [CameraView, CameraView]) => ({
    name: 'p',
    duration: 2,
    tracks: [],
    cameraFrames: move(...views, 'linear'),
  })
  // Halfway between x 0 and x 2 the camera is at x 1, still 5 away from its target.
  expect(
    sameCameraView(
      interpolatedCameraView(plan(viewAt(0), viewAt(2)), 1),
      viewAt(1, { roll: 0, tracking: {} }),
    ),
  ).toBe(true)
  // Only the first keyframe follows an object, so nothing between the two could say what the
  // camera is bound to.
  const differing = plan(viewAt(0, { tracking: { follow: bound('a') } }), viewAt(2))
  expect(() => interpolatedCameraView(differing, 1, resolve)).toThrow('绑定目标不同')
  // Exactly on a keyframe there is nothing to blend, and its view comes back as it is.
  expect(interpolatedCameraView(differing, 2, resolve)).toEqual(viewAt(2))
})

test('a new framing stays bound, and resolves to itself', () => {
  // The framing is that of the first view and the binding that of the second.
  const rebound = rebindViewTracking(viewAt(3), viewAt(0, { tracking: { follow: bound('a') } }), resolve)
  expect(rebound.camera.tracking?.follow?.objectId).toBe('a')
  // The offset must have been worked out anew from the new position; with the old one the camera
  // would jump away from x 3.
  expect(resolveViewTracking(rebound, resolve).camera.position).toEqual(vector(3, 1, 5))
})

test('when an object goes, its tracks go and the cameras that followed it stay where they were', async () => {
  // Follows the object that goes and watches the one that stays, so the two bindings have to be
  // treated apart.
  const view = viewAt(0, { tracking: { follow: bound('gone'), lookAt: bound('kept') } })
  const frames = [0, 1].map(time => ({ time, rotation: vector() }))
  const tracks = ['gone', 'kept'].map(objectId => ({ objectId, frames }))
  const plans = [{ id: 'p', name: 'p', duration: 2, tracks, cameraFrames: move(viewAt(4), view, 'cut') }]
  const previous = { ...emptyDirectorDocument(), scene: sceneOf('gone', 'kept'), plans }
  const {
    anchors,
    plans: [plan],
  } = await settleDocument(
    { ...previous, scene: sceneOf('kept') },
    {
      previous,
      anchors: [{ ...view, id: 'c', time: 1 }],
      // The x tells which request was answered: 11 for the anchor at 1 s, 12 for the keyframe at 2
      // s.
      resolve: async requests => requests.map(({ time }) => viewAt(10 + time)),
    },
  )
  // Only the position is taken from the resolved view. The target remains at x 0, and lookAt
  // remains bound because its object is still there.
  const frozen = (x: number) => ({
    ...viewAt(0),
    camera: viewAt(x, { tracking: { lookAt: bound('kept') } }).camera,
  })
  expect(anchors).toEqual([{ ...frozen(11), id: 'c', time: 1 }])
  // The first keyframe was bound to nothing and keeps its view.
  expect(plan!.cameraFrames.map(frame => frame.view)).toEqual([viewAt(4), frozen(12)])
  expect(plan!.tracks).toEqual([tracks[1]])
})

test('shots stand where their names say', () => {
  const scene = sceneOf('a', 'near', 'far')
  // One neighbour is 2 away along z and the other 5 along x, so a shot that needs a second figure
  // has a clear nearest one.
  scene.objectList[1]!.position = vector(0, 0, 2)
  scene.objectList[2]!.position = vector(5, 0, 0)
  const shot = (id: string) => frameShotPreset(id, shotSubjectFromScene(scene), 16 / 9)
  expect(shot('sideTracking').camera).toMatchObject({
    position: { z: expect.closeTo(0) },
    tracking: { follow: { objectId: 'a' } },
  })
  expect(shot('sideTracking').camera.position.x).toBeGreaterThan(2)
  // The camera is behind the first figure and a little to the side, and its target at z 2 is the
  // near neighbour, not the far one.
  expect(shot('overShoulder')).toMatchObject({
    camera: { position: { x: 0.45, z: -0.9 } },
    controls: { target: { y: 1.62, z: 2 } },
  })
  expect(shot('frontMedium').camera.fov).toBeCloseTo(22.3, 1)
})

test('a box is framed into the middle of the free area', () => {
  const cube = { min: vector(-1, -1, -1), max: vector(1, 1, 1) }
  const area = { left: 0, right: 100, top: 0, bottom: 100, width: 100, height: 100 }
  const frame = (free = {}) =>
    frameBoxInViewport({ fov: 90, aspect: 1, near: 0.1 }, cube, vector(0, 0, 1), { ...area, ...free })
  // At 90 degrees half the picture is as high as the distance. The cube's front face, at z 1 and
  // with a half size of 1, fills 0.82 of that from 1 / 0.82 away.
  expect(frame().position.z).toBeCloseTo(1 + 1 / 0.82)
  // The free half has its middle at 75 of 100, halfway from the centre to the right edge. Aiming
  // left by half the distance moves the cube there.
  expect(frame({ left: 50 }).target.x).toBeCloseTo(-0.5 * frame({ left: 50 }).distance)
  // Left meets right, so the area has no width.
  expect(() => frame({ left: 100 })).toThrow('区域无效')
})

test('a scene keeps the camera that somebody has chosen, and only that one', () => {
  const first = defaultDirectorScene().sceneConfig
  const { scene } = addMannequins(defaultDirectorScene(), {}, String)
  // A box far from the origin and an upright picture: the scene's own framing must be recognised
  // wherever it stands.
  const framed = ownView(first, { min: vector(90, 0, -7), max: vector(93, 2, -3) }, 9 / 16)
  expect([first, scene.sceneConfig, framed].map(isChosen)).toEqual([false, false, false])
  const { camera, controls } = framed
  const moved = { camera: { ...camera, position: add(camera.position, vector(0, 0.1)) }, controls }
  const zoomed = { camera: { ...camera, fov: 40 }, controls }
  // Position and target change places, so the camera is on the same line but looks back.
  const turnedRound = {
    camera: { ...camera, position: controls.target },
    controls: { target: camera.position },
  }
  // The first is an untouched default that counts as chosen only because it was marked; the others
  // count because they differ from the scene's own framing, if only by 0.1 in height.
  expect([asChosen(first), moved, zoomed, turnedRound].map(isChosen)).toEqual([true, true, true, true])

  // The stage is empty, yet adding figures may not reframe it, since its camera was moved.
  const empty = { ...defaultDirectorScene(), sceneConfig: { ...first, ...moved } }
  expect(addMannequins(empty, {}, String).scene.sceneConfig).toEqual(empty.sceneConfig)
})

const saved = (id: string, time?: number) => ({ ...viewAt(0), id, time })
/**
 * Their times differ from each other and from the playhead at 7, so a result shows which time was
 * used.
 */
const [selected, filming, shown] = [saved('selected', 1), saved('filming', 2), viewAt(9)]
// A camera's own button takes the still at that camera's time, 3; the other rows use the playhead,
// even where the camera was saved at 1 or 2. For 'camera' the selected one goes before the one
// that films. For 'shot' it counts only beside the stage: through the camera, the picture shown is
// what matters.
test.for<[string, Parameters<typeof chooseStill>[0], Partial<Screen>, object]>([
  ['a camera by its own button', saved('own', 3), { selected, shown }, { anchor: { id: 'own' }, time: 3 }],
  ['the selected camera', 'camera', { selected, filming }, { anchor: selected, time: 7 }],
  ['else the one that films', 'camera', { filming, shown }, { anchor: filming, time: 7 }],
  ["else the plan's", 'camera', { shown }, { time: 7 }],
  ['a view that nobody has saved', 'camera', { throughCamera: true, shown }, { view: shown, time: 7 }],
  ['the selected camera beside the stage', 'shot', { selected, shown }, { anchor: selected, time: 7 }],
  ['the stage as it is seen', 'shot', { filming, shown }, { view: shown, time: 7 }],
  ['the picture', 'shot', { throughCamera: true, filming, shown }, { anchor: filming, view: shown, time: 7 }],
  ["the plan's picture", 'shot', { throughCamera: true, selected }, { time: 7 }],
])('a still takes %s', ([, wanted, screen, still]) =>
  expect(chooseStill(wanted, { playhead: 7, ...screen })).toMatchObject(still),
)
