/*
 * Turns each change of the scene, its objects, lights, assemblies and mannequins, into a commit on
 * the document. The changes are pure functions from scene to scene, lifted to whole documents by
 * inScene; most go through commitDirectorEdit, while dragging an object and adding mannequins
 * commit to the store directly and handle errors themselves. Undo and redo take a document from
 * the store's stacks and commit it like an edit, one after another in a queue. A new selection is
 * made only after its commit has gone through.
 */
import { ref } from 'vue'
import { createQueue } from '#contracts/in-turn'
import { editAssembly } from '#director-document/edits/assemblies'
import {
  addLight,
  lightingAfter,
  removeLight,
  updateLight,
  type NewLightType,
  type StageLightEdit,
} from '#director-document/edits/lights'
import { addMannequins, type MannequinRequest } from '#director-document/edits/mannequins'
import {
  addObjects,
  duplicateObject,
  removeObjectOrAssembly,
  selectionIdOf,
  updateObject,
  type ObjectEdit,
} from '#director-document/edits/objects'
import type { DirectorScene, SceneLight, SceneObject } from '#director-document/schema/scene'
import type { HistoryDirection, Mutator } from '#renderer/director/document/document-types'
import { translateUi } from '#renderer/i18n'
import type { DirectorState } from './director-state.ts'

type SceneChange = (scene: DirectorScene) => DirectorScene

/**
 * Lifts a change of the scene to one of the document; the other fields are carried over as they
 * are.
 */
export const inScene =
  (change: SceneChange): Mutator =>
  document => ({ ...document, scene: change(document.scene) })

/** Each is one step to undo. Those that answer with a truth value have told the user of a failure themselves. */
export function sceneEdits(state: DirectorState) {
  const { store, selectedObjectId, commitDirectorEdit } = state
  const edit = (change: SceneChange) => commitDirectorEdit(inScene(change))

  // Changes the lights and, where the stage has lighting of its own, that as well in the same
  // commit, so one undo step covers both. The caller passes the list of lights as it will be
  // afterwards, of which only the types count; the list before is read from the store.
  function editLights(change: SceneChange, after: Pick<SceneLight, 'type'>[]) {
    const [{ lighting }, { lights }] = [store.stage.value, store.scene.value.sceneConfig]
    return commitDirectorEdit(
      inScene(change),
      lighting && { stage: { lighting: lightingAfter(lighting, lights, after) } },
    )
  }

  const inTurn = createQueue()
  const isStepping = ref(false)
  async function takeStep(history: HistoryDirection) {
    // Wait for the save before looking at the stack: the step to take is whatever lies on top once
    // that is done.
    await state.saved()
    const step = (history === 'undo' ? store.undoStack : store.redoStack).value.at(-1)
    if (!step) return undefined
    // A step holds a whole document, which replaces the current one; its remaining fields go along
    // as options of the commit.
    const { document, ...rest } = step
    return commitDirectorEdit(() => document, { history, ...rest })
  }

  const choose = (id: string): void => void (selectedObjectId.value = id)

  async function editAndSelect(
    change: (scene: DirectorScene) => { scene: DirectorScene; id: string },
    select = choose,
  ) {
    // The id is known only once change has run inside the commit, so it is caught in this outer
    // variable. The assignment expression yields the whole result of change, from which the scene
    // is then taken.
    let id = ''
    const made = await edit(scene => ({ id } = change(scene)).scene)
    if (made) select(id)
    return made
  }

  return {
    addObjects: (objects: SceneObject[], select = choose) =>
      editAndSelect(scene => ({ scene: addObjects(scene, objects), id: selectionIdOf(objects[0]!) }), select),
    duplicateObject: (id: string) => editAndSelect(scene => duplicateObject(scene, id, translateUi)),
    removeObject: (id: string) => edit(scene => removeObjectOrAssembly(scene, id)),
    ungroupAsset: (assetId: string) =>
      edit(scene => editAssembly(scene, { assetId, action: 'ungroup' }, translateUi).scene),
    // The new light is listed by type alone, which is all that editLights asks for.
    addLight: (type: NewLightType) =>
      editLights(
        scene => addLight(scene, type, selectedObjectId.value),
        [...store.scene.value.sceneConfig.lights, { type }],
      ),
    updateLight: (index: number, fields: StageLightEdit) => edit(scene => updateLight(scene, index, fields)),
    // toSpliced gives a new array, so the lights in the store stay untouched: removing index 1 of
    // three passes on the first and the third.
    removeLight: (index: number) =>
      editLights(
        scene => removeLight(scene, index),
        store.scene.value.sceneConfig.lights.toSpliced(index, 1),
      ),

    /** Leaves the busy flag alone, so that the next drag can begin at once. */
    async updateObject(id: string, values: ObjectEdit) {
      try {
        // A drag can come before the document has loaded. Errors from loading, from the readiness
        // check and from the commit all end in the report below, and the caller sees no rejection.
        await state.loaded()
        state.ensureDirectorReady()
        await store.commit(inScene(scene => updateObject(scene, id, values)))
      } catch (error) {
        state.report(error)
      }
    },

    /** Tells the user of a failure, and fails. */
    async addMannequin(
      request: MannequinRequest = {},
      { signal, select = choose }: { signal?: AbortSignal; select?: typeof choose } = {},
    ) {
      // Filled while the commit runs its change, and read after it has succeeded. The first
      // mannequin is the one selected and returned as object; objectIds names them all.
      let added: SceneObject[] = []
      const add = inScene(scene => ({ added } = addMannequins(scene, request, translateUi)).scene)
      try {
        // The signal goes to both, to the wait for the busy flag's turn and to the commit.
        const { document } = await state.whileBusy(() => store.commit(add, { signal }), signal)
        const objectIds = added.map(({ halvixId }) => halvixId)
        select(objectIds[0]!)
        return { object: added[0]!, objectIds, objectCount: document.scene.objectList.length }
      } catch (error) {
        state.report(error, '人偶添加失败')
        // Thrown again so that a caller who needs the new ids can't carry on without them.
        throw error
      }
    },

    /** Further steps may be asked for meanwhile, and follow. */
    isStepping,
    /** Nothing when there is no step to take. */
    history: (direction: HistoryDirection) =>
      inTurn(() => {
        // Set when the step's turn comes, not when it is asked for, and cleared whether the step
        // succeeds or fails, so a failed undo doesn't leave the flag on.
        isStepping.value = true
        return takeStep(direction).finally(() => (isStepping.value = false))
      }),
  }
}
