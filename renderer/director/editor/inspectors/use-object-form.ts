import { computed, shallowRef, watch } from 'vue'
import { membersOf } from '#director-document/edits/assemblies'
import { objectEditOf, type ObjectEdit } from '#director-document/edits/objects'
import { applyPosePreset, poseHeightOf } from '#director-document/library/poses'
import { isMannequin } from '#director-document/schema/scene'
import { stableJson } from '#renderer/director/document/stable-json'
import type { EditorStore } from '#renderer/director/editor/store/editor-store'

export type ObjectForm = ReturnType<typeof useObjectForm>

/** The values of one object or prop while they are being changed. */
export function useObjectForm({ recording, selection }: EditorStore, id: string) {
  const members = computed(() => membersOf(recording.inspectedObjects, id))
  const mannequin = computed(() => members.value.find(isMannequin))
  const isProp = computed(() => members.value[0]?.halvixId !== id)
  const stored = stableJson(() => ({
    ...objectEditOf(recording.inspectedObjects, id)!,
    ...(mannequin.value && {
      pose: mannequin.value.pose ?? {},
      posePresetHeight: poseHeightOf(mannequin.value),
    }),
  }))
  const values = shallowRef<ObjectEdit>(stored.value)
  /** Until the last edit has been saved, the document is behind what was entered. */
  let pending = 0
  const showStored = () => void (!pending && members.value.length && (values.value = stored.value))
  watch(stored, showStored)

  function preview(fields: Partial<ObjectEdit>) {
    values.value = { ...values.value, ...fields }
    selection.preview(id, values.value)
  }

  async function commit(fields: Partial<ObjectEdit>) {
    preview(fields)
    pending++
    await selection.commit(id, values.value).finally(() => pending--)
    showStored()
  }

  return {
    ...{ values, members, mannequin, isProp, preview, commit },
    /** Nothing while the parts of a prop differ. */
    color: computed(() => {
      const mixed =
        !values.value.assemblyColor && new Set(members.value.map(({ material }) => material.color)).size > 1
      return mixed ? '' : values.value.color
    }),

    takePose(presetId: string) {
      const { position, pose, posePresetHeight } = values.value
      const posed = applyPosePreset({ ...mannequin.value!, position, pose, posePresetHeight }, presetId)
      return commit({ position: posed.position, pose: posed.pose, posePresetHeight: posed.posePresetHeight })
    },
  }
}
