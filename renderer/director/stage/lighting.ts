/*
 * Sets a stage's lights from its lighting record and keeps the sun's shadow map fitted to the
 * objects. `applyStageLighting` finds or adds the lights and gives the sun its direction;
 * `fitSunShadow` then moves sun and target together, so that direction survives and later calls
 * need no lighting record.
 */
import { AmbientLight, Box3, DirectionalLight, HemisphereLight, Sphere, Vector3, type Object3D } from 'three'
import { radians } from '#director-document/math/rotations'
import type { StageLighting } from '#director-document/schema/stage'
import { limitShadows } from '#renderer/scene-engine'
import { boxOf } from './boxes.ts'
import type { DirectorStage } from './stage-types.ts'

/**
 * The share of the global intensity that reflections get: 0.5 gives 0.3.
 */
const REFLECTED = 0.6

const isGlobal = (light: Object3D) => light instanceof AmbientLight || light instanceof HemisphereLight
const sunOf = ({ scene }: DirectorStage) => scene.children.find(child => child instanceof DirectionalLight)

/** The first directional light is the sun. Lights that the scene lacks are added. */
export function applyStageLighting(stage: DirectorStage, lighting: StageLighting) {
  const { scene } = stage
  if (lighting.globalEnabled && !scene.children.some(isGlobal)) scene.add(new AmbientLight('#ffffff'))
  for (const light of scene.children.filter(isGlobal))
    Object.assign(light, { visible: lighting.globalEnabled, intensity: lighting.globalIntensity })

  // what is mirrored is lit by the same light, and must not light the stage by itself
  scene.environmentIntensity = lighting.globalEnabled ? REFLECTED * lighting.globalIntensity : 0

  const sun = sunOf(stage) ?? new DirectionalLight()
  for (const part of [sun, sun.target]) if (!part.parent) scene.add(part)
  // A sun that sits on its target has distance 0, and so no direction to read back later.
  const far = sun.position.distanceTo(sun.target.position) || 20
  // The polar angle is measured from straight up, so an elevation of 90 is overhead and 0 is on
  // the horizon. Azimuth 0 lies towards +Z, 90 towards +X.
  sun.position
    .setFromSphericalCoords(far, radians(90 - lighting.elevation), radians(lighting.azimuth))
    .add(sun.target.position)
  sun.color.set(lighting.color)
  sun.intensity = lighting.intensity
  sun.visible = sun.castShadow = lighting.sunEnabled
  sun.shadow.mapSize.set(2048, 2048)
  Object.assign(sun.shadow, { normalBias: 0.04, bias: -0.0001 })
  limitShadows(scene, stage.renderer)
  fitSunShadow(stage)
  stage.invalidate()
}

/** Spends the sun's shadow map on where the objects are. Called whenever one has moved. */
export function fitSunShadow(stage: DirectorStage) {
  stage.renderer.shadowMap.needsUpdate = true
  const sun = sunOf(stage)
  if (!sun?.castShadow) return
  const box = new Box3()
  for (const { halvixId } of stage.source.objectList) {
    const object = stage.objectOf(halvixId)
    if (object) box.union(boxOf(object))
  }
  const { center, radius } = box.isEmpty()
    ? new Sphere(new Vector3(), 10)
    : box.getBoundingSphere(new Sphere())

  // A radius of 10 gives 15, while a radius of 2 would give 3 and is raised to 5.
  const half = Math.max(5, 1.5 * radius)
  // Must come before the target moves, as the old pair holds the direction. The sun stands `2 *
  // half` from the centre and sees twice as far, so there is equal depth on both sides.
  sun.position
    .sub(sun.target.position)
    .setLength(2 * half)
    .add(center)
  sun.target.position.copy(center)
  Object.assign(sun.shadow.camera, {
    left: -half,
    right: half,
    top: half,
    bottom: -half,
    near: 0.1,
    far: 4 * half,
  })
  sun.shadow.camera.updateProjectionMatrix()
}
