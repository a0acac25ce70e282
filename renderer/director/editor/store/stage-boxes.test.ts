/*
 * Checks with two boxes of known width that `framingBox` leaves hidden objects out of the whole
 * scene but measures one that is asked for by id.
 */
import { BoxGeometry, Mesh } from 'three'
import { expect, test } from 'vitest'
import { buildChair } from '#director-document/library/templates'
import type { LiveStage } from './live-stage.ts'
import { framingBox } from './stage-boxes.ts'

test('what is hidden takes no room in the whole scene, and can still be framed itself', () => {
  const [seen, hidden] = buildChair().map(({ assembly, ...part }) => part)
  const parts = new Map([
    [seen!.halvixId, new Mesh(new BoxGeometry(1, 1, 1))],
    [hidden!.halvixId, new Mesh(new BoxGeometry(50, 50, 50))],
  ])
  // Holds just the two things that `framingBox` reads from a live stage, hence the cast below.
  const live = { bodies: new Map(), stage: { objectOf: (id: string) => parts.get(id) } }
  const objects = [seen!, { ...hidden!, hidden: true }]
  const widthOf = (id: string) => {
    const { min, max } = framingBox(live as unknown as LiveStage, objects, id, false)
    return max.x - min.x
  }
  // Were the hidden part counted for the empty id, the first width would be 50 as well.
  expect(['', hidden!.halvixId].map(widthOf)).toEqual([1, 50])
})
