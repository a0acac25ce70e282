import { failure } from '#contracts/errors'
import { vector } from '#director-document/math/vectors'
import { MOST_LIGHTS, type DirectorScene, type SceneLight } from '#director-document/schema/scene'
import type { StageLighting } from '#director-document/schema/stage'

type Lights = Pick<SceneLight, 'type'>[]

export type StageLightEdit = Partial<Omit<SceneLight, 'type'>>

const newLights = {
  directional: { intensity: 2, position: vector(8, 12, 8) },
  point: { intensity: 1, position: vector(2, 4, 2) },
  spot: { intensity: 1, position: vector(8, 12, 8) },
}
export type NewLightType = keyof typeof newLights

export function addLight(scene: DirectorScene, type: NewLightType) {
  const { lights } = scene.sceneConfig
  if (lights.length >= MOST_LIGHTS) throw failure('场景最多容纳 16 盏灯光')
  return withLights(scene, [...lights, { type, color: '#ffffff', ...newLights[type], target: vector() }])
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
