/*
 * Makes a "dynamicBox" grow from flat to its full height within a second, by tweening the y of its
 * scale and position up from zero. The tweens belong to the scope's group and advance only when
 * that group is updated.
 */
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import { Group, Tween } from '@tweenjs/tween.js'
import type { Vector3 } from 'three'
import type { SolidStep } from '#renderer/scene-engine/builders/solids'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    tweenGroup: ReturnType<typeof createTweenGroup>
  }
}

const GROW_MS = 1000

export function createTweenGroup() {
  const group = new Group()
  return Object.assign(group, { dispose: () => group.removeAll() })
}

/** A "dynamicBox" rises out of the ground. */
export const growIn: SolidStep = (mesh, record, context) => {
  if (record.type !== 'dynamicBox') return
  const { tweenGroup } = completeContext(context)
  for (const vector of [mesh.scale, mesh.position]) {
    const tween: Tween<Vector3> = new Tween(vector)
      .to({ y: vector.y }, GROW_MS)
      .onComplete(() => tweenGroup.remove(tween))
    // The target height was read just above, so y may be zeroed now, but it must happen before
    // start, which takes the current y as its starting value.
    vector.y = 0
    tweenGroup.add(tween.start())
  }
}
