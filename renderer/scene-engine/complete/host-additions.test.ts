import { box, outline } from '#renderer/scene-engine/basics/test-scenes'
import { createControls, type SceneControls } from '#renderer/scene-engine/runtime/controls'
import { Mesh, MeshBasicMaterial, Object3D, PerspectiveCamera, ShaderMaterial, Texture } from 'three'
import { expect, test } from 'vitest'
import { parentQualifiedId, isTopLevelDomainKey, qualifiedIdLeaf } from './domains/qualified-ids.ts'
import {
  addObjectFromDescriptor,
  completeContext,
  createJsonScene,
  registerControlsBuilder,
  registerGroupChildInterceptor,
  registerParticleEmitterProvider,
  registerShaderMotionPreset,
  setupPlaneScrollMotion,
  wrapNativeSceneJson,
} from './index.ts'

test('a host can build the children of groups, emitters and controls', async () => {
  registerGroupChildInterceptor((group, { halvixId }) => halvixId === 'own' && !!group.add(new Object3D()))
  registerParticleEmitterProvider('Smoke', (_record, parent) => parent.add(new PerspectiveCamera()))
  const { scene } = await createJsonScene({
    objectList: [
      { halvixId: 'g', subScene: [box('own'), box('a')] },
      { objType: 'particleEmitter', provider: ' smoke ' },
    ],
  })
  expect(outline(scene)).toBe('g(Object3D a) PerspectiveCamera')
  expect(addObjectFromDescriptor(scene, box('b'), { parent: 'a' })).toMatchObject({ ok: true, halvixId: 'b' })
  expect(outline(scene)).toBe('g(Object3D a(b)) PerspectiveCamera')

  const rail: SceneControls = { enabled: true, update() {} }
  registerControlsBuilder('rail', () => rail)
  expect(createControls(new PerspectiveCamera(), {} as HTMLElement, { type: ' rail ' }, {})).toBe(rail)
})

test('a host can move its own shaders and planes', async () => {
  const { scene } = await createJsonScene({})
  const { shaderMotion, planeScrollMotion } = completeContext(scene)
  const seen: unknown[] = []
  registerShaderMotionPreset('waves', {
    updateUniforms: (_material, { elapsed }) => seen.push(elapsed),
    dispose: () => seen.push('gone'),
  })
  const water = new Mesh(undefined, new ShaderMaterial())
  scene.add(water)
  shaderMotion.trackShaderMaterial(water.material, 'waves', water)
  shaderMotion.updateShaderMotion(0.5)
  water.removeFromParent()
  expect(seen).toEqual([0.5, 'gone'])

  const belt = new Mesh(undefined, new MeshBasicMaterial({ map: new Texture() }))
  scene.add(belt)
  setupPlaneScrollMotion(belt, { motion: 'scroll', speed: -2 })
  planeScrollMotion.updatePlaneScrollMotion(1)
  expect(belt.material.map!.offset.x).toBeCloseTo(0.8)
})

test("an object in the library's own format is wrapped for its domain, and anything else stays", () => {
  const json = new Object3D().toJSON()
  expect(wrapNativeSceneJson(json, { label: 'Chair.json' })).toMatchObject({
    label: 'Chair',
    worldInfo: { domainModelList: [{ domain: 'nativeThree', json }] },
  })
  const other = [json]
  expect(wrapNativeSceneJson(other)).toBe(other)
})

test("a domain's id names its ancestors", () => {
  expect([
    qualifiedIdLeaf(' plant.belt '),
    parentQualifiedId('plant.belt'),
    parentQualifiedId('plant'),
  ]).toEqual(['belt', 'plant', null])
  expect(['plant', ' ', 'plant.belt'].map(isTopLevelDomainKey)).toEqual([true, false, false])
  expect(() => qualifiedIdLeaf('Plant')).toThrow('[domain] invalid qualified id: Plant')
})
