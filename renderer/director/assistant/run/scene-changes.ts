/*
 * Compares the scene before and after a turn by object id and puts the result in lines for the
 * user. Tracks and camera bindings are counted in the state before the turn, because those of
 * deleted objects are what the deletion takes along.
 */
import { msg } from '#contracts/i18n/message'
import { sameJson } from '#contracts/json'
import { bindingsOf } from '#director-document/camera/tracking'
import type { CameraView } from '#director-document/schema/camera'
import type { AnimationPlan } from '#director-document/schema/plan'
import { findObject, type DirectorScene, type SceneObject } from '#director-document/schema/scene'
import { translateUi } from '#renderer/i18n'

/** What a deletion has taken along, which a model tends to leave unsaid. Nothing when no object is gone. */
export function describeSceneChanges(
  before: DirectorScene,
  after: DirectorScene,
  anchors: CameraView[],
  plans: AnimationPlan[],
  keptAnchors: number,
) {
  const deleted = before.objectList.filter(({ halvixId }) => !findObject(after, halvixId))
  if (!deleted.length) return undefined
  const added = after.objectList.filter(({ halvixId }) => !findObject(before, halvixId))
  // An added object has no earlier form and is compared with itself, so it isn't listed as updated
  // too.
  const updated = after.objectList.filter(
    object => !sameJson(object, findObject(before, object.halvixId) ?? object),
  )
  // Counts entries, not objects: two tracks of one deleted object give 2.
  const lost = (list: { objectId: string }[]) =>
    list.filter(({ objectId }) => deleted.some(({ halvixId }) => halvixId === objectId)).length
  const tracks = lost(plans.flatMap(plan => plan.tracks))
  const bindings = lost(
    [
      before.sceneConfig,
      ...anchors,
      ...plans.flatMap(({ cameraFrames }) => cameraFrames.map(({ view }) => view)),
    ].flatMap(bindingsOf),
  )
  const lines = [
    msg`已删除：${namesOf(deleted)}`,
    added.length > 0 && msg`已添加：${namesOf(added)}`,
    updated.length > 0 && msg`已更新：${namesOf(updated)}`,
    msg`保留 ${keptAnchors} 个机位和 ${plans.length} 个已有方案`,
    tracks > 0 && msg`已清理 ${tracks} 条相关动作轨道`,
    bindings > 0 && msg`已解除 ${bindings} 个失效机位绑定`,
    bindings > 0 && '相关机位已按原记录时间保留取景',
  ]
  // Lines whose count is 0 are false and drop out here.
  return lines.flatMap(line => (line ? translateUi(line) : [])).join('\n')
}

/**
 * Equal names appear once and at most six are listed, so three deleted chairs of one name read as
 * one.
 */
const namesOf = (objects: SceneObject[]) =>
  [...new Set(objects.map(({ name }) => name || translateUi('物体')))].slice(0, 6).join(' / ')
