/*
 * Remembers the deployed passes by id, each with its record and type, so that their targets can
 * change between frames. Every change of targets runs through one function, which also switches
 * the pass on or off. Clearing disposes the passes but doesn't touch the composer, so they have to
 * be taken out of it beforehand.
 */
import { listOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'
import type { Pass } from 'three/addons/postprocessing/Pass.js'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    scenePassRegistry: ReturnType<typeof createScenePassRegistry>
  }
}

/** A pass that treats some objects differently. */
export type ScenePass = Pass & { selectedObjects?: Object3D[] }

/** A scene's passes by id, so that what they highlight can be changed while it runs. */
export function createScenePassRegistry() {
  const passes = new Map<string, { pass: ScenePass; record: ObjectRecord; passType: string }>()

  function select(id: string, choose: (selected: Object3D[]) => Object3D[]) {
    const pass = passes.get(trimmed(id))?.pass
    // Unknown ids and passes without a selection, such as a render pass, are left as they are.
    if (!pass?.selectedObjects) return
    pass.selectedObjects = choose(pass.selectedObjects)
    // An empty selection turns the pass off and the next target turns it on again, whatever the
    // record's `enabled` said.
    pass.enabled = pass.selectedObjects.length > 0
  }
  function clearPassRuntimeRegistry() {
    for (const { pass } of passes.values()) pass.dispose()
    passes.clear()
  }
  return {
    registerDeployedPass: (id: string, pass: ScenePass, record: ObjectRecord = {}, passType = '') =>
      void passes.set(id, { pass, record, passType }),
    getDeployedPass: (id: string) => passes.get(trimmed(id)) ?? null,
    // The list is copied, so later changes to the caller's array don't reach the pass.
    setPassTargets: (id: string, objects: Object3D[]) => select(id, () => [...listOf(objects)] as Object3D[]),
    // Adding [b, c] to [a, b] gives [a, b, c]: nothing is selected twice.
    addPassTargets: (id: string, objects: Object3D[]) =>
      select(id, selected => [...new Set([...selected, ...(listOf(objects) as Object3D[]).filter(Boolean)])]),
    removePassTarget: (id: string, object: Object3D) =>
      select(id, selected => selected.filter(target => target !== object)),
    clearPassTargets: (id: string) => select(id, () => []),
    clearPassRuntimeRegistry,
    listDeployedPassIds: () => [...passes.keys()],
    dispose: clearPassRuntimeRegistry,
  }
}
