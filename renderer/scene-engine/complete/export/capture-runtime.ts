// The camera, its controls and the lights as they are now, in the form in which `sceneConfig` holds them.
import { isRecord, type JsonRecord } from '#contracts/json'
import { toPlainJson } from '#renderer/scene-engine/complete/basics/plain-json'
import { overlay, recordOf, without, withoutUndefined } from '#renderer/scene-engine/basics/values'
import type { Vector } from '#renderer/scene-engine/basics/vectors'
import type { SceneCamera } from '#renderer/scene-engine/runtime/cameras'
import type { SceneControls } from '#renderer/scene-engine/runtime/controls'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import {
  AmbientLight,
  DirectionalLight,
  HemisphereLight,
  Light,
  OrthographicCamera,
  PointLight,
  SpotLight,
  Vector3,
  type Object3D,
  type Scene,
} from 'three'

const LIGHT_TYPES = [
  ['ambient', AmbientLight],
  ['hemisphere', HemisphereLight],
  ['directional', DirectionalLight],
  ['point', PointLight],
  ['spot', SpotLight],
] as const

const plain = ({ x, y, z }: Vector) => ({ x, y, z })
const worldPositionOf = (object: Object3D) => plain(object.getWorldPosition(new Vector3()))
const fromConfig = (fields: JsonRecord): JsonRecord => ({ ...withoutUndefined(fields), jsonOrigin: 'config' })

/** Every light but those that a record builds again by itself. */
export function captureSceneLights(scene: Scene) {
  const lights: Light[] = []
  for (const child of scene.children) {
    if (child instanceof Light) lights.push(child)
    // where a document has lights of its own, those of its embedded scene are left out
    if (child.userData.__halvixNativeEmbed)
      child.traverse(object => object instanceof Light && lights.push(object))
  }
  return lights.flatMap(light => captureLight(light) ?? [])
}

export function captureCamera(camera: SceneCamera, base: unknown) {
  const { near, far, position, rotation } = camera
  const lens =
    camera instanceof OrthographicCamera ? { type: 'orthographic', ...lensOf(camera) } : { fov: camera.fov }
  return fromConfig({
    ...without(base, 'objType', 'lookAt', 'cameraPosition'),
    ...lens,
    ...{ near, far, position: plain(position), rotation: plain(rotation) },
  })
}

export const captureControls = ({ target }: SceneControls, base: unknown) =>
  fromConfig({ ...without(base, 'objType'), target: plain(target ?? { x: 0, y: 0, z: 0 }) })

const lensOf = ({ left, right, top, bottom, zoom }: OrthographicCamera) => ({
  left,
  right,
  top,
  bottom,
  zoom,
})

function captureLight(light: Light) {
  const type = LIGHT_TYPES.find(([, LightType]) => light instanceof LightType)?.[0]
  if (!type) return undefined
  const { intensity, castShadow } = light
  const color = `#${light.color.getHexString()}`
  // the unit has been converted, and the shadow's own settings are only in the record
  const record = without(
    toPlainJson(attachedRecordOf(light) ?? {}),
    'objType',
    'unit',
    'intensityUnit',
    'physical',
    'legacy',
  )
  return fromConfig({
    ...overlay(record),
    ...{ type, color, intensity, position: worldPositionOf(light) },
    ...(light instanceof HemisphereLight && {
      skyColor: color,
      groundColor: `#${light.groundColor.getHexString()}`,
    }),
    ...((light instanceof PointLight || light instanceof SpotLight) && {
      distance: light.distance,
      decay: light.decay,
    }),
    ...(light instanceof SpotLight && { angle: light.angle, penumbra: light.penumbra }),
    ...((light instanceof SpotLight || light instanceof DirectionalLight) && {
      target: worldPositionOf(light.target),
    }),
    ...(type !== 'ambient' && type !== 'hemisphere' && !castShadow && { shadow: false }),
  })
}

/** The last of the list's records of a kind, or the section of that name. */
export const baseSectionOf = (list: JsonRecord[], kind: string, section: unknown) =>
  list.findLast(record => String(record.objType).toLowerCase() === kind) ??
  (isRecord(section) ? section : recordOf(undefined))
