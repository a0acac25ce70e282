/*
 * Makes new stage objects from the library's presets or, for an actor, from a fresh mannequin
 * record. Both ways end in `offsetObjects`, which applies the requested position. Nothing here
 * changes a scene; callers add the returned objects themselves.
 */
import { msg } from '#contracts/i18n/message'
import { offsetObjects } from '#director-document/edits/assemblies'
import { newMannequinRecord } from '#director-document/edits/mannequins'
import { objectColorPalette } from '#director-document/library/looks'
import {
  buildPropTemplate,
  buildScenePreset,
  localizeTemplateNames,
  scenePresets,
  stagePropCatalog,
} from '#director-document/library/templates'
import { vector } from '#director-document/math/vectors'
import { mannequinBodyTypes, type BodyType } from '#director-document/schema/mannequin'
import { isMannequin, type DirectorScene, type SceneObject } from '#director-document/schema/scene'
import { translateUi } from '#renderer/i18n'

export const stageLibrary = {
  props: stagePropCatalog,
  sets: scenePresets,
  bodyTypes: Object.entries(mannequinBodyTypes).map(([id, { name }]) => ({ id, name })),
}

/** Nothing for an id that the library lacks. */
export function libraryObjects(kind: 'prop' | 'set', presetId: string | undefined, offset = vector()) {
  // Catalog and builder are chosen as a pair, so the ID checked below belongs to the builder that
  // receives it.
  const [catalog, build] =
    kind === 'prop' ? [stagePropCatalog, buildPropTemplate] : [scenePresets, buildScenePreset]
  // This check also covers a missing `presetId`, which is why the `!` below holds.
  if (!catalog.some(({ id }) => id === presetId)) return undefined
  return offsetObjects(localizeTemplateNames(build(presetId!), translateUi), offset)
}

/** A model says where it wants one, so name and place follow from the count alone. */
export function countedActor(
  { objectList }: DirectorScene,
  bodyType?: BodyType,
  offset = vector(),
): SceneObject[] {
  // Counts mannequins alone. With 0 the name ends in A, with 25 in Z, and with 26 in the number
  // 27. The same count gives the starting place and the colour, which starts over at the end of
  // the palette.
  const count = objectList.filter(isMannequin).length
  const record = newMannequinRecord(crypto.randomUUID())
  const actor = {
    ...record,
    name: translateUi(msg`角色${count < 26 ? String.fromCharCode(65 + count) : String(count + 1)}`),
    position: vector(count),
    ...(bodyType && bodyType !== 'standard' && { bodyType }),
    material: { ...record.material, color: objectColorPalette[count % objectColorPalette.length]! },
  }
  return offsetObjects([actor], offset)
}
