import { isRecord, type JsonRecord } from '#contracts/json'
import { finite, kindKey, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import { readPosition } from '#renderer/scene-engine/basics/vectors'
import { resolveLightIntensity } from '#renderer/scene-engine/defaults/revision'
import { idOf } from '#renderer/scene-engine/document/identities'
import { attachRecordToObject, keepInUserData } from '#renderer/scene-engine/scope/attached-record'
import { getRuntimeContext, type Scope } from '#renderer/scene-engine/scope/runtime-context'
import {
  AmbientLight,
  DirectionalLight,
  HemisphereLight,
  PointLight,
  SpotLight,
  type ColorRepresentation,
  type Light,
  type Object3D,
  type WebGLRenderer,
} from 'three'
import { readColor } from './colors.ts'

type LightMaker = (color: ColorRepresentation, intensity: number, entry: JsonRecord) => Light

const WHITE = '#ffffff'
const ABOVE = { x: 0, y: 1, z: 0 }

const LIGHTS = new Map<string, LightMaker>([
  ['ambient', (color, intensity) => new AmbientLight(color, intensity)],
  [
    'hemisphere',
    (color, intensity, { skyColor, groundColor }) =>
      new HemisphereLight(readColor(skyColor) ?? color, readColor(groundColor) ?? '#444444', intensity),
  ],
  ['directional', (color, intensity) => new DirectionalLight(color, intensity)],
  [
    'point',
    (color, intensity, { distance, decay }) =>
      new PointLight(color, intensity, finite(distance) ?? 0, finite(decay) ?? 2),
  ],
  [
    'spot',
    (color, intensity, { distance, angle, penumbra, decay }) =>
      new SpotLight(
        color,
        intensity,
        finite(distance) ?? 0,
        finite(angle) ?? Math.PI / 3,
        finite(penumbra) ?? 0,
        finite(decay) ?? 2,
      ),
  ],
])

/** Null for a type that is none of the five. */
export function createRuntimeLight(entry: JsonRecord) {
  const make = LIGHTS.get(kindKey(entry.type))
  const light = make?.(readColor(entry.color) ?? WHITE, finite(entry.intensity) ?? 1, entry)
  if (!light) return null
  if (castsShadows(light)) light.position.copy(readPosition(entry.position, ABOVE))
  if ((light instanceof SpotLight || light instanceof DirectionalLight) && isRecord(entry.target)) {
    light.target.position.copy(readPosition(entry.target))
    keepInUserData(light, '__halvixSpotTarget', light.target)
  }
  return light
}

/** The light, then its target: a light follows only a target that is in the scene. */
export const withTarget = (light: Light): Object3D[] =>
  [light, light.userData.__halvixSpotTarget].filter(Boolean)

/** A light of the document: it has a record, and casts shadows unless told not to. */
export function createConfigLight(entry: JsonRecord, scope: Scope) {
  if (!LIGHTS.has(kindKey(entry.type))) return []
  const intensity = resolveLightIntensity(entry, getRuntimeContext(scope).compat.get())
  const light = createRuntimeLight({ ...entry, intensity })!
  // a hemisphere's position is the direction of its sky, which stays above
  if (!(light instanceof HemisphereLight)) light.position.copy(readPosition(entry.position))
  if (castsShadows(light) && entry.shadow !== false) {
    const { camera } = light.shadow
    const { cameraNear, cameraFar } = recordOf(entry.shadow)
    light.castShadow = true
    camera.near = finite(cameraNear) ?? finite(entry.shadowCameraNear) ?? camera.near
    camera.far = finite(cameraFar) ?? finite(entry.shadowCameraFar) ?? camera.far
    camera.updateProjectionMatrix()
  }
  const halvixId = idOf(entry) || trimmed(entry.id) || `sys-light-${light.uuid}`
  attachRecordToObject(light, {
    ...entry,
    objType: 'light',
    halvixId,
    color: entry.color ?? WHITE,
    intensity,
  })
  return withTarget(light)
}

/** What the materials of a model may need for themselves. */
const MATERIAL_TEXTURES = 8

/**
 * Each shadow takes one of the textures that a card can use for an object, often 16. Beyond them nothing of the object
 * would be drawn, so lesser lights go without: the sun comes first, then the brightest.
 */
export function limitShadows({ children }: Object3D, { capabilities }: Pick<WebGLRenderer, 'capabilities'>) {
  const casting = children.filter(light => (light as Light).isLight && light.castShadow) as Light[]
  const rank = (light: Light) => (light instanceof DirectionalLight ? Infinity : light.intensity)
  const room = Math.max(1, capabilities.maxTextures - MATERIAL_TEXTURES)
  for (const light of casting
    .sort((a, b) => (rank(a) < rank(b) ? 1 : rank(a) > rank(b) ? -1 : 0))
    .slice(room))
    light.castShadow = false
}

function castsShadows(light: Light): light is DirectionalLight | PointLight | SpotLight {
  return light instanceof DirectionalLight || light instanceof PointLight || light instanceof SpotLight
}
