/*
 * Turns clicks on the stage canvas into a selection, and carries edits from the live stage to the
 * host. The press is remembered so that the click can be told from a drag; a real click casts a
 * ray and runs the action stored for the object it meets. An edit is first painted by `preview`,
 * which sends nothing to the host, and then handed over by `commit`. The selected id lives in the
 * host and the active anchor in the editor state, so watchers here keep the two from contradicting
 * each other.
 */
import { useEventListener } from '@vueuse/core'
import { Mesh, Raycaster, Vector2, type Object3D } from 'three'
import { watch } from 'vue'
import { membersOf } from '#director-document/edits/assemblies'
import { editedMembers, objectEditOf, selectionIdOf, type ObjectEdit } from '#director-document/edits/objects'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { applyObjectTransforms, paintObject } from '#renderer/director/stage/live-objects'
import { pointerPlace } from '#renderer/kit'
import type { Anchors } from './anchors.ts'
import type { EditorState } from './editor-state.ts'
import type { Recording } from './recording.ts'
import type { StageLoading } from './stage-loading.ts'

export type Selection = ReturnType<typeof useSelection>

/** A press that has travelled further was a drag. */
const CLICK_PIXELS = 4

/** A light is selected by its place in the scene's list. */
export const lightId = (index: number) => `light:${index}`
/**
 * The whole id has to match, so `light:2` gives 2 and an object's id gives -1, a place where the
 * list of lights holds nothing.
 */
export const lightIndexOf = (id: string) => (/^light:\d+$/.test(id) ? Number(id.slice('light:'.length)) : -1)

/** What is selected, and how an edit of it shows at once and reaches the document. */
export function useSelection(
  host: EditorHost,
  state: EditorState,
  anchors: Anchors,
  recording: Recording,
  loading: StageLoading,
) {
  // Runs synchronously, so that no code after the assignment sees an object and an anchor active
  // together. Emptying the object id leaves the anchor alone.
  watch(
    () => host.selectedObjectId,
    id => id && (state.activeAnchorId = ''),
    { flush: 'sync' },
  )
  const isObjectChosen = () => {
    const { scene, selectedObjectId: id } = host
    return (
      membersOf(scene.objectList, id).length > 0 || scene.sceneConfig.lights[lightIndexOf(id)] !== undefined
    )
  }
  // A new scene may lack the selected object or light; its id is then emptied instead of pointing
  // at nothing.
  watch(
    () => host.scene,
    () => isObjectChosen() || (host.selectedObjectId = ''),
    { immediate: true },
  )

  let press = { x: 0, y: 0, onGizmo: false }
  const canvas = () => state.live?.canvas
  // The gizmo's state is kept from the press, because a click arrives after the pointer is up and
  // the drag may have ended by then.
  useEventListener(
    canvas,
    'pointerdown',
    ({ clientX: x, clientY: y }) => (press = { x, y, onGizmo: state.live!.gizmo.dragging }),
  )
  useEventListener(canvas, 'click', event => {
    // A move by 2 and 3 pixels measures about 3.6 and is still a click; 3 and 3 measure about 4.2
    // and make a drag.
    const dragged =
      press.onGizmo || Math.hypot(event.clientX - press.x, event.clientY - press.y) > CLICK_PIXELS
    if (state.viewMode === 'stage' && !state.editLocked && !dragged && !state.live!.gizmo.axis) pick(event)
  })

  function pick(event: MouseEvent) {
    const { stage, canvas, bodies } = state.live!
    const { x, y } = pointerPlace(canvas, event)
    const ray = new Raycaster()
    // Fractions of the canvas become the range from -1 to 1 that the ray needs, with y turned
    // upwards: the top left corner (0, 0) becomes (-1, 1).
    ray.setFromCamera(new Vector2(2 * x - 1, 1 - 2 * y), stage.camera)

    const choices = new Map<Object3D, () => void>()
    for (const [id, { group }] of bodies) choices.set(group, () => anchors.select(id))
    // The raycaster doesn't heed `visible`, so hidden objects must be left out here or they would
    // catch clicks.
    for (const object of host.scene.objectList.filter(({ hidden }) => !hidden))
      choices.set(
        stage.objectOf(object.halvixId)!,
        () => (host.selectedObjectId = event.altKey ? object.halvixId : selectionIdOf(object)),
      )

    // Hits come nearest first and include descendants. Lines and invisible meshes are passed over,
    // so that what lies behind them can be picked.
    let hit =
      ray.intersectObjects([...choices.keys()]).find(({ object }) => object instanceof Mesh && object.visible)
        ?.object ?? null
    // The hit is usually a mesh deep inside a model; climbing the parents finds the root that has
    // an action.
    while (hit && !choices.has(hit)) hit = hit.parent
    if (hit) choices.get(hit)!()
    else host.selectedObjectId = state.activeAnchorId = ''
  }

  return {
    isSomethingChosen: () => isObjectChosen() || state.selectedAnchor !== undefined,

    /** Shows an edit that isn't saved yet. */
    preview(id: string, edit: ObjectEdit) {
      if (!state.inSync) return
      const { stage } = state.live!
      const objectList = editedMembers(host.scene.objectList, id, edit)
      for (const object of objectList) paintObject(stage.objectOf(object.halvixId)!, object)
      applyObjectTransforms(stage, { objectList })
    },

    /** A keyframe while an actor is being recorded. What was refused is taken back on the stage. */
    async commit(id: string, edit: ObjectEdit) {
      // Both references are kept because an accepted edit shows as a new scene or a new result.
      const before = [host.scene, host.result]
      if (state.actorRecording) await recording.recordPose(id, edit)
      else if (!state.editLocked) await host.updateObject(id, edit)
      // If neither has changed, no watcher will redraw the stage, and the preview would stay on
      // it.
      if (host.scene === before[0] && host.result === before[1]) loading.showDocument()
    },

    toggleVisibility(id: string) {
      const { objectList } = host.scene
      const edit = objectEditOf(objectList, id)
      // Members that are partly hidden are all hidden first; they are shown again once each of
      // them is hidden.
      if (edit)
        void host.updateObject(id, {
          ...edit,
          hidden: !membersOf(objectList, id).every(({ hidden }) => hidden),
        })
    },
  }
}
