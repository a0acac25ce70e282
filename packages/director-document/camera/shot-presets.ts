/*
 * Turns a named shot and a mannequin into a camera view. `shotSubjectFromScene` reduces scene
 * records to a standing point, height, yaw and perhaps a second head to look at; `frameShotPreset`
 * looks up the preset, derives the field of view from its focal length, and places camera and
 * target. Over-shoulder presets take their place from the two figures, the others from angles and
 * the share of the body to show.
 */
import { failure } from '#contracts/errors'
import { radians } from '#director-document/math/rotations'
import { add, along, dot, normalize, subtract, vector, type Vector } from '#director-document/math/vectors'
import type { CameraView } from '#director-document/schema/camera'
import { mannequinBodyTypes } from '#director-document/schema/mannequin'
import { isMannequin, type DirectorScene, type SceneObject } from '#director-document/schema/scene'
import { focalLengthToFov } from './lens.ts'

export type ShotPreset = {
  id: string
  name: string
  /** Degrees from where the subject faces, towards its left. */
  azimuth: number
  /**
   * Degrees above the target's level; negative values look up from below.
   */
  elevation: number
  /** The share of the subject's height that fills nine tenths of the frame. */
  span: number
  /** The target's height, as a share of the subject's. */
  aim: number
  /**
   * In millimetres, turned into a field of view that depends on the aspect.
   */
  focal: number
  /**
   * Binds both position and target to the subject, if it has an id.
   */
  follow?: boolean
  /** 1 for the subject's left shoulder, −1 for its right. */
  overShoulder?: number
  /**
   * In degrees here, in radians in the view.
   */
  roll?: number
}

export type ShotSubject = {
  id?: string
  /** Where it stands on its floor, and the point from which bindings are measured. */
  root: Vector
  /**
   * Falls back to `root`. The two differ when a pose shifts the figure against its recorded
   * position.
   */
  origin?: Vector
  /**
   * In radians; 0 faces +z and a quarter turn faces +x.
   */
  yaw: number
  height: number
  /** Where a shot over its shoulder looks. */
  other?: Vector
}

// prettier-ignore
export const shotPresets: ShotPreset[] = [
  { id: 'frontMedium', name: '正面中景', azimuth: 0, elevation: 4, span: 0.55, aim: 0.74, focal: 50 },
  { id: 'frontCloseUp', name: '正面特写', azimuth: 0, elevation: 2, span: 0.24, aim: 0.9, focal: 85 },
  { id: 'frontWide', name: '正面全景', azimuth: 0, elevation: 6, span: 1.2, aim: 0.5, focal: 35 },
  { id: 'sideTracking', name: '侧面跟拍', azimuth: 90, elevation: 3, span: 0.95, aim: 0.55, focal: 35, follow: true },
  { id: 'sideClose', name: '侧面近景', azimuth: 90, elevation: 2, span: 0.38, aim: 0.84, focal: 50 },
  { id: 'backMedium', name: '背面中景', azimuth: 180, elevation: 5, span: 0.55, aim: 0.74, focal: 50 },
  { id: 'highWide', name: '俯拍全景', azimuth: 20, elevation: 50, span: 1.4, aim: 0.4, focal: 28 },
  { id: 'high45', name: '45° 俯拍', azimuth: 30, elevation: 45, span: 0.85, aim: 0.6, focal: 35 },
  { id: 'lowAngle', name: '低角度仰拍', azimuth: 15, elevation: -22, span: 0.9, aim: 0.66, focal: 35 },
  { id: 'lowWide', name: '低角度广角', azimuth: 0, elevation: -12, span: 1.15, aim: 0.5, focal: 18 },
  { id: 'overShoulder', name: '过肩镜头', azimuth: 180, elevation: 4, span: 0.6, aim: 0.85, focal: 50, overShoulder: 1 },
  { id: 'overShoulderRight', name: '过肩镜头（右）', azimuth: 180, elevation: 4, span: 0.6, aim: 0.85, focal: 50, overShoulder: -1 },
  { id: 'birdsEye', name: '鸟瞰', azimuth: 0, elevation: 89, span: 1.7, aim: 0.2, focal: 24 },
  { id: 'dutch', name: '荷兰角', azimuth: 20, elevation: 4, span: 0.6, aim: 0.72, focal: 35, roll: 15 },
]

export const shotPresetCatalogText = shotPresets.map(({ id, name }) => `${id}=${name}`).join('，')

export function frameShotPreset(presetId: string, subject: ShotSubject, aspect: number): CameraView {
  const preset = shotPresets.find(({ id }) => id === presetId)
  if (!preset) throw failure(`unknown shot preset ${presetId}`)
  const fov = focalLengthToFov(preset.focal, aspect)
  const place = preset.overShoulder ? overTheShoulder : aroundTheSubject
  // The least height of 0.2 keeps the camera from collapsing onto a flattened subject.
  const { position, target } = place(preset, { ...subject, height: Math.max(0.2, subject.height) }, fov)

  const { id: objectId, origin = subject.root } = subject
  // Called only when there is an id, which is why `objectId!` holds.
  const bound = (point: Vector) => ({
    objectId: objectId!,
    point: 'root' as const,
    offset: subtract(point, origin),
  })
  // A preset without roll leaves the key out instead of storing 0, because `isChosen` takes any
  // stored roll as a sign of a chosen view.
  return {
    camera: {
      position,
      ...(preset.follow && objectId && { tracking: { follow: bound(position), lookAt: bound(target) } }),
      ...(preset.roll && { roll: radians(preset.roll) }),
      fov,
      near: 0.05,
      far: 2000,
    },
    controls: { target },
  }
}

/** A mannequin as its record describes it, where there is no stage to measure. */
export function shotSubjectFromScene(
  scene: DirectorScene,
  subjectId?: string,
  lookAtId?: string,
): ShotSubject {
  const mannequins = scene.objectList.filter(isMannequin)
  const find = (id?: string) => mannequins.find(({ halvixId }) => halvixId === id)
  if (subjectId && !find(subjectId)) throw failure('主体必须是场景中的人偶 objectId')
  const subject = find(subjectId) ?? mannequins[0]
  // Without a `subjectId` the first mannequin is the subject, so naming that one as the thing to
  // look at is refused as well.
  if (lookAtId && (!find(lookAtId) || find(lookAtId) === subject))
    throw failure('看向的对象必须是另一个人偶 objectId')
  if (!subject) throw failure('请先添加人偶')

  const { root, height } = statureOf(subject)
  const away = (other: Vector) => Math.hypot(other.x - root.x, other.z - root.z)
  // Without a `lookAtId` the mannequin nearest on the ground is taken, heights ignored; a lone
  // mannequin gets no `other`.
  const [other] = (lookAtId ? [find(lookAtId)!] : mannequins.filter(one => one !== subject))
    .map(one => headOf(statureOf(one)))
    .sort((a, b) => away(a) - away(b))
  const yaw = subject.rotation?.rotationY ?? 0
  return { id: subject.halvixId, root, origin: subject.position, yaw, height, ...(other && { other }) }
}

export const headOf = ({ root, height }: Pick<ShotSubject, 'root' | 'height'>) => raised(root, 0.9 * height)

const raised = (point: Vector, by: number) => add(point, vector(0, by, 0))
const heading = (angle: number) => vector(Math.sin(angle), 0, Math.cos(angle))

/**
 * The pose height moves the root and the stature in opposite ways, so the top stays put. At y −0.6
 * with a pose height of −0.6, length 1 and scale 1, the root is at 0 and the height is 1.2.
 */
function statureOf({ position, scale, bodyType = 'standard', posePresetHeight = 0 }: SceneObject) {
  const height = 1.8 * mannequinBodyTypes[bodyType].length * (scale?.scaleY ?? 1) + posePresetHeight
  return { root: raised(position, -posePresetHeight), height }
}

/**
 * Of the preset only the side is used here; azimuth, elevation, span and aim have no effect.
 * Without another figure the target lies 3 ahead of the subject.
 */
function overTheShoulder({ overShoulder }: ShotPreset, { root, height, yaw, other }: ShotSubject) {
  const target = other ?? along(raised(root, 0.86 * height), heading(yaw), 3)
  const level = { ...subtract(target, root), y: 0 }
  // Somebody straight above or below gives no level direction, so the subject's own heading steps
  // in before a zero vector is normalized.
  const ahead = dot(level, level) > 1e-6 ? normalize(level) : heading(yaw)
  const behind = along(raised(root, 0.8 * height), ahead, -0.9)
  // For a subject that looks along +z this sideways vector is +x, its left; −1 flips it to the
  // right.
  return { position: along(behind, vector(ahead.z, 0, -ahead.x), 0.45 * overShoulder!), target }
}

function aroundTheSubject(preset: ShotPreset, { root, height, yaw }: ShotSubject, fov: number) {
  const target = raised(root, preset.aim * height)
  // Half the visible height over the tangent of half the angle, then a tenth more room. A height
  // of 1.8, a span of 0.55 and 50 mm at 16:9 give 0.495 / 0.197 / 0.9, about 2.79.
  const far = (height * preset.span) / 2 / Math.tan(radians(fov) / 2) / 0.9
  const elevation = radians(Math.min(89.5, preset.elevation))
  // Keeps a steep view from standing exactly over its target, where the line of sight would run
  // parallel to the up axis.
  const offVertical = preset.elevation >= 89 ? 0.02 : 0
  const position = along(
    target,
    heading(yaw + radians(preset.azimuth)),
    far * Math.cos(elevation) + offVertical,
  )
  // Low shots stay 0.12 above the floor. `lowAngle` on a height of 1.8 at 16:9 would come to about
  // −0.01 and is lifted, which makes its tilt a little flatter.
  position.y = Math.max(root.y + 0.12, target.y + far * Math.sin(elevation))
  return { position, target }
}
