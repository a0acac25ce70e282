/*
 * Makes mannequins and adds one, or a crowd of nine, to a scene. Their place, colour and names
 * follow from what the scene already holds, and adding them goes through the shared function that
 * enforces the limit on objects. The camera moves only if the scene had no objects at all and its
 * view does not count as chosen.
 */
import { msg } from '#contracts/i18n/message'
import { FIRST_ACTOR, isChosen } from '#director-document/camera/own-view'
import { objectColorPalette } from '#director-document/library/looks'
import { vector } from '#director-document/math/vectors'
import { firstFreeName, type Translate } from '#director-document/records'
import type { BodyType } from '#director-document/schema/mannequin'
import { isMannequin, type DirectorScene, type SceneObject } from '#director-document/schema/scene'
import { addObjects } from './objects.ts'

/** A crowd is three rows of three. */
export type MannequinRequest = { bodyType?: BodyType; crowd?: boolean }

const CROWD_SPACING = 0.9

export const newMannequinRecord = (halvixId: string): SceneObject => ({
  halvixId,
  name: '关节人偶',
  objType: 'mannequin',
  geometry: {},
  position: vector(),
  material: { type: 'standard', color: '#c7a77b', roughness: 0.75 },
})

/** New mannequins stand beside those that are there. The first on a stage brings a camera close that nobody chose. */
export function addMannequins(
  scene: DirectorScene,
  { bodyType, crowd }: MannequinRequest,
  translate: Translate,
) {
  const present = scene.objectList.filter(isMannequin)
  // Starts one metre past the mannequin with the greatest x; other objects are not considered. The
  // length is tested because Math.max of nothing is -Infinity.
  const left = present.length ? Math.max(...present.map(({ position }) => position.x)) + 1 : 0
  // The whole batch shares one colour. The palette has eight, so with eight mannequins present it
  // starts over.
  const color = objectColorPalette[present.length % objectColorPalette.length]!
  const names = scene.objectList.map(({ name }) => name)
  // Counts from 0: 0 gives A, 25 gives Z, and 26 goes on with the number 27.
  const nameOf = (n: number) => translate(msg`角色${n < 26 ? String.fromCharCode(65 + n) : String(n + 1)}`)

  const added = Array.from({ length: crowd ? 9 : 1 }, (_, index): SceneObject => {
    const record = newMannequinRecord(crypto.randomUUID())
    const name = firstFreeName(names, nameOf, present.length)
    // Recorded at once, or all nine of a crowd would get the same name.
    names.push(name)
    // Columns run along x and rows go back along negative z. Subtracting from 0 keeps the first
    // row at 0, where a negated product would give -0.
    return {
      ...record,
      name,
      position: vector(left + (index % 3) * CROWD_SPACING, 0, 0 - Math.floor(index / 3) * CROWD_SPACING),
      ...(bodyType && bodyType !== 'standard' && { bodyType }),
      material: { ...record.material, color },
    }
  })
  const { sceneConfig: config } = scene
  const { position, target } = FIRST_ACTOR
  const close = { camera: { ...config.camera, position }, controls: { target } }
  const sceneConfig = scene.objectList.length || isChosen(config) ? config : { ...config, ...close }
  return { scene: addObjects({ ...scene, sceneConfig }, added), added }
}
