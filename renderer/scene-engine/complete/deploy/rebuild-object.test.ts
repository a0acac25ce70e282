/*
 * Rebuilds one record's object twice at the same time, with different delays, and checks that a
 * single object remains in the scene and is found under its id.
 */
import { box, outline } from '#renderer/scene-engine/basics/test-scenes'
import { createBoxObject } from '#renderer/scene-engine/builders/solids'
import { createJsonSceneSimple, getObjectByHalvixId } from '#renderer/scene-engine/complete/index'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { addRecordBuilders } from '#renderer/scene-engine/deploy/record-builders'
import { redeployObjectFromRecord } from './rebuild-object.ts'

addRecordBuilders({
  late: async (record, parent) => {
    await sleep(Number(record.name))
    return createBoxObject(record, parent)
  },
})

test.each([
  [20, 0],
  [0, 20],
  [0, 0],
])('of two objects that are built anew at once, after %i and %i ms, the last stays', async (...delays) => {
  const { scene } = createJsonSceneSimple({ objectList: [box('a')] })
  const record = attachedRecordOf(getObjectByHalvixId('a', scene)!)!
  // The box is first loaded as its normal kind, so that there is an old object to replace, and
  // then switched to the builder that waits.
  record.objType = 'late'
  await Promise.all(
    delays.map(delay => {
      // Both calls share this record, whose name tells the builder how long to wait.
      record.name = String(delay)
      return redeployObjectFromRecord(scene, record)
    }),
  )
  expect(outline(scene)).toBe('a')
  expect(getObjectByHalvixId('a', scene)?.parent).toBe(scene)
})
