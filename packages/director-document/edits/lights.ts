import { failure } from '#contracts/errors'
import { add, vector } from '#director-document/math/vectors'
import {
  isMannequin,
  MOST_LIGHTS,
  type DirectorScene,
  type SceneLight,
} from '#director-document/schema/scene'
import type { StageLighting } from '#director-document/schema/stage'
import { membersOf } from './assemblies.ts'

type Lights = Pick<SceneLight, 'type'>[]

export type StageLightEdit = Partial<Omit<SceneLight, 'type'>>

/** Lamps fade with the square of their distance: these are as bright as the sun on what stands below them. */
const newLights = {
  directional: { intensity: 2, from: vector(8, 12, 8) },
  point: { intensity: 40, from: vector(2, 4, 2) },
  spot: { intensity: 40, from: vector(2, 4, 2) },
}
export type NewLightType = keyof typeof newLights

/** A lamp hangs over what is selected, or else over an actor or whatever there is. */
export function addLight(scene: DirectorScene, type: NewLightType, selectedId = '') {
  const { objectList: objects, sceneConfig } = scene
  const { lights } = sceneConfig
  if (lights.length >= MOST_LIGHTS) throw failure('场景最多容纳 16 盏灯光')
  const shown = objects.filter(({ hidden }) => !hidden)
  const lit = membersOf(objects, selectedId)[0] ?? shown.find(isMannequin) ?? shown[0]
  const target = (type !== 'directional' && (lit?.assembly ?? lit)?.position) || vector()
  const { intensity, from } = newLights[type]
  const light = { type, color: '#ffffff', intensity, position: add(target, from), target }
  return withLights(scene, [...lights, light])
}

export const updateLight = (scene: DirectorScene, index: number, edit: StageLightEdit) =>
  withLights(scene, scene.sceneConfig.lights.with(index, { ...lightAt(scene, index), ...edit }))

export function removeLight(scene: DirectorScene, index: number) {
  lightAt(scene, index)
  return withLights(scene, scene.sceneConfig.lights.toSpliced(index, 1))
}

/** Once chosen, the stage's lighting shows in place of the sun and of ambient light: it comes and goes with them. */
export function lightingAfter(
  lighting: Partial<StageLighting>,
  before: Lights,
  after: Lights,
): Partial<StageLighting> {
  const has = (lights: Lights) => ({
    sunEnabled: lights.some(({ type }) => type === 'directional'),
    globalEnabled: lights.some(({ type }) => type === 'ambient' || type === 'hemisphere'),
  })
  const [had, now] = [has(before), has(after)]
  return {
    ...lighting,
    ...(had.sunEnabled !== now.sunEnabled && { sunEnabled: now.sunEnabled }),
    ...(had.globalEnabled !== now.globalEnabled && { globalEnabled: now.globalEnabled }),
  }
}

function lightAt(scene: DirectorScene, index: number) {
  const light = scene.sceneConfig.lights[index]
  if (!light) throw failure('灯光已不存在，请重新选择')
  return light
}

function withLights(scene: DirectorScene, lights: SceneLight[]): DirectorScene {
  return { ...scene, sceneConfig: { ...scene.sceneConfig, lights } }
}
