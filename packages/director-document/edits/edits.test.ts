/*
 * Runs the scene edits, together with the library builders and the asset index, on small scenes
 * and compares the results. Each scene is the default one with a given list of objects, and texts
 * are filled in untranslated, so the Chinese names can be compared directly. Edits return new
 * scenes, which lets several expectations start from the same one.
 */
import { expect, test } from 'vitest'
import { fillPlain } from '#contracts/i18n/message'
import { buildDirectorAssetIndex } from '#director-document/contract/asset-indexes'
import { applyPosePreset } from '#director-document/library/poses'
import { buildChair, buildScenePreset, libraryBox } from '#director-document/library/templates'
import { vector } from '#director-document/math/vectors'
import type { Translate } from '#director-document/records'
import { asRotation, defaultDirectorScene, type SceneObject } from '#director-document/schema/scene'
import { editAssembly, groupIntoAssembly, groupObjects, listAssemblies } from './assemblies.ts'
import { addLight, lightingAfter } from './lights.ts'
import { addMannequins, newMannequinRecord } from './mannequins.ts'
import { addObjects, duplicateObject, objectEditOf, updateObject } from './objects.ts'

const plain: Translate = message => (typeof message === 'string' ? message : fillPlain(message))
const sceneOf = (...objectList: SceneObject[]) => ({ ...defaultDirectorScene(), objectList })
const box = (x = 0, color?: string) => libraryBox('box', [x, 0, 0], [1, 1, 1], color)
/**
 * Turning through quaternions leaves small rounding errors, so positions are compared
 * approximately.
 */
const near = (x: number, y: number, z: number) => ({
  x: expect.closeTo(x),
  y: expect.closeTo(y),
  z: expect.closeTo(z),
})

test('a prop turns and grows about its pivot, and keeps its colours unless one is chosen', () => {
  const scene = sceneOf(...groupIntoAssembly([box(1, '#111111'), box(0, '#222222')], 'A'))
  const { id } = scene.objectList[0]!.assembly!
  const edit = { ...objectEditOf(scene.objectList, id)!, rotation: asRotation(vector(0, Math.PI / 2, 0)) }
  // A prop grows evenly and reads only scaleX. The other two stay at 1 in this edit, yet the
  // part's scaleZ is expected to be 2.
  edit.scale.scaleX = 2
  const [outer, inner] = updateObject(scene, id, edit).objectList
  // The box one metre out on x swings round to negative z, and the growth doubles its distance
  // from the pivot.
  expect(outer).toMatchObject({
    position: near(0, 0, -2),
    rotation: { rotationY: expect.closeTo(Math.PI / 2) },
    scale: { scaleZ: 2 },
  })
  // The edit does carry a colour, that of the first part, but without the flag it is not applied.
  expect(inner!.material.color).toBe('#222222')
  expect(updateObject(scene, id, { ...edit, assemblyColor: true }).objectList[1]!.material.color).toBe(
    '#111111',
  )
})

test('copies of a prop get free names, and a full scene takes none', () => {
  const scene = sceneOf(...buildChair())
  const { id } = scene.objectList[0]!.assembly!
  // Both copies are made from the original, so both pivots stand at x 1 and only the names differ.
  const twice = duplicateObject(duplicateObject(scene, id, plain).scene, id, plain).scene
  expect(listAssemblies(twice.objectList).map(({ name, position }) => [name, position.x])).toEqual([
    ['椅子', 0],
    ['椅子 · 副本', 1],
    ['椅子 · 副本 2', 1],
  ])
  // The chair's 6 parts and 190 boxes make 196, which fits; another 6 would make 202, over the
  // limit of 200.
  expect(() =>
    duplicateObject(
      addObjects(
        scene,
        Array.from({ length: 190 }, () => box()),
      ),
      id,
      plain,
    ),
  ).toThrow('200')
  expect(() => editAssembly(scene, { assetId: id, action: 'remove', hidden: true }, plain)).toThrow(
    '不能同时修改',
  )
})

test('a whole prop can be grouped with more, a part of one cannot', () => {
  const scene = sceneOf(...buildChair(), box(7))
  // The chair fills the first six places, so index 6 is the loose box.
  const [seat, loose] = [scene.objectList[0]!, scene.objectList[6]!]
  // The prop's id brings in all six parts, which with the box makes 7.
  expect(
    groupObjects(scene, { name: 'G', objectIds: [seat.assembly!.id, loose.halvixId] }).objectIds,
  ).toHaveLength(7)
  // The seat's own id covers one part of six, and the five left out cause the refusal.
  expect(() => groupObjects(scene, { name: 'G', objectIds: [seat.halvixId, loose.halvixId] })).toThrow(
    '请先拆开',
  )
})

test('the index of a set lists its props, then what is loose', () => {
  const { assets } = buildDirectorAssetIndex(sceneOf(...buildScenePreset('interview')), 'new')
  expect(assets.map(({ name, objectIds }) => `${name} ${objectIds.length}`)).toEqual([
    '椅子 6',
    '椅子 6',
    '桌子 5',
    '访谈背景 1',
  ])
})

test('mannequins stand beside each other, under names that are free', () => {
  const first = addMannequins(sceneOf(), {}, plain).scene
  // The stage was empty and its view not chosen, so the first mannequin brings the camera close.
  expect(first.sceneConfig.camera.position).toEqual(vector(3, 2.2, 4))
  // One mannequin is present, so naming starts at B. C is held by a box, since names are compared
  // across all objects, and nine names therefore run to K.
  const { added } = addMannequins(addObjects(first, [{ ...box(), name: '角色C' }]), { crowd: true }, plain)
  expect(added.map(({ name }) => name!.at(-1)).join('')).toBe('BDEFGHIJK')
  // The first mannequin stands at x 0, so the crowd starts at 1. The ninth is in the third column
  // and third row: 1 + 2 × 0.9 is 2.8, and -2 × 0.9 is -1.8. Its colour is the palette's second,
  // as one mannequin was there before.
  expect(added.at(-1)).toMatchObject({ position: near(2.8, 0, -1.8), material: { color: '#e8ab83' } })
})

test('poses lower a body by its own length, and give it back', () => {
  const seated = applyPosePreset({ ...newMannequinRecord('a'), bodyType: 'child' }, 'sit')
  expect(seated.position.y).toBeCloseTo(-0.2838)
  // The stored preset height is cleared first, so the body must come back up without reading it.
  expect(applyPosePreset({ ...seated, posePresetHeight: undefined }, 'stand').position.y).toBeCloseTo(0)
})

test('a new lamp hangs over what is selected, or over an actor', () => {
  const actor = { ...newMannequinRecord('actor'), position: vector(5) }
  const scene = sceneOf({ ...box(9), halvixId: 'box' }, actor)
  const targetOf = (selected?: string) =>
    addLight(scene, 'spot', selected).sceneConfig.lights.at(-1)!.target!.x
  // With nothing selected the actor at 5 wins, although the box comes first in the list. The id of
  // a light matches no object and ends the same way.
  expect([targetOf(), targetOf('box'), targetOf('light:1')]).toEqual([5, 9, 5])
})

test('the chosen lighting goes and comes with the lights that it stands for', () => {
  const [ambient, sun] = [{ type: 'ambient' as const }, { type: 'directional' as const }]
  const chosen = { sunEnabled: true, globalEnabled: true, color: '#fff5e8' }
  // Removing the only directional light switches the sun off and leaves the global flag alone.
  const dark = lightingAfter(chosen, [ambient, sun], [ambient])
  expect(dark).toEqual({ ...chosen, sunEnabled: false })
  expect(lightingAfter(dark, [ambient], [ambient, sun])).toEqual(chosen)
  // What counts is whether a kind of light is present, not how many: going from two suns to one
  // leaves the flag as it was.
  expect(lightingAfter(dark, [ambient, sun, sun], [ambient, sun])).toEqual(dark)
})
