// i18n-ignore-file: models read this
import { CHANGING_STAGE_TOOLS } from '#contracts/agent/director-tools'
import { VIDEO_REVIEW_CONTENT } from '#contracts/agent/tool-definition'
import { parseJson, recordOf, type JsonRecord } from '#contracts/json'

/** Follows a turn's tool calls, to know whether the model has checked what it changed on a stage. */
export function createCompletionCheck({ canInspect }: { canInspect: boolean }) {
  let edited = false
  let validated = false
  let inspected = false
  let abandoned = false

  return {
    note(name: string, args: JsonRecord, answer: unknown) {
      const result = recordIn(answer)
      const changes = CHANGING_STAGE_TOOLS.some(known => known === name) && hasChanged(result)
      edited ||= changes
      // A change or new requirements void earlier checks, so only those made after the last edit
      // count. `edited` stays set.
      if (changes || name === 'setDirectorRequirements') validated = inspected = false
      if (
        name === 'readDocument' &&
        ['scene', 'plan'].includes(String(args.section)) &&
        result.valid === true
      )
        validated = true
      // An inspection whose answer lacks this key changes nothing here.
      if ((name === 'inspectDocument' || name === 'inspectTrajectory') && VIDEO_REVIEW_CONTENT in result) {
        const { view, checks, pendingSceneCameraCheck, framesReturned } = recordIn(result.summary)
        const { passed } = recordIn(checks)
        // The latest look decides: one from above after a good one turns this false again. A
        // missing `framesReturned` is accepted, an explicit 0 is not.
        inspected =
          framesReturned !== 0 && (!view || view === 'camera') && passed !== false && !pendingSceneCameraCheck
        // Passed checks stand in for a `readDocument`. A later failed look leaves this set but
        // clears `inspected`.
        validated ||= inspected && passed === true
      }
      if (
        name === 'reportDirectorLimitation' &&
        result.abandoned === true &&
        result.originalScenePreserved === true
      )
        abandoned = true
    },

    /** What the model is asked to do before the turn may end. */
    followUp() {
      // A turn without changes owes no check. `abandoned` is not reset by later edits.
      if (abandoned || !edited || (validated && (inspected || !canInspect))) return undefined
      return [
        '本轮修改尚未完成检查：请调用 readDocument 读取刚才修改的 scene 或 plan，确认 valid=true。',
        canInspect ? '最后一次修改后用 inspectDocument 回看实际姿态与构图，比较参考画面并修正明显差异。' : '',
        '只读问答无需修改草稿；工具报错时按错误修正，禁止声称未完成的修改已成功。',
      ].join('')
    },
  }
}

function hasChanged({ changed, applied, objectIds, presetId, cameraFrames }: JsonRecord) {
  const signs = [
    changed === true,
    Number(applied) > 0,
    Array.isArray(objectIds) && objectIds.length,
    presetId,
    Number(cameraFrames) > 0,
  ]
  // An explicit `changed: false` outweighs every sign, so `{ changed: false, applied: 1 }` is no
  // change. Without it one sign is enough, such as a non-empty `objectIds`.
  return changed !== false && signs.some(Boolean)
}

/** Of plain words, an empty one. */
const recordIn = (value: unknown) => recordOf(typeof value === 'string' ? parseJson(value) : value)
