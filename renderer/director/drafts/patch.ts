// i18n-ignore-file: models read this
import { z } from 'zod'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { copyJson } from '#director-document/records'
import type { DirectorMode } from '#director-document/schema/activity'
import { animationPlanSchema, planTrackSchema, type AnimationPlan } from '#director-document/schema/plan'
import { directorSceneSchema, isMannequin, type DirectorScene } from '#director-document/schema/scene'
import { textSchema } from '#director-document/schema/values'

/** The plan may be unfinished. */
export type Draft = { scene: DirectorScene; plan: Partial<AnimationPlan> }
export type DocumentPatchOperation = z.infer<typeof patchOperationSchema>
type DocumentPath = z.infer<typeof pathSchema>
type Target = Pick<DocumentPatchOperation, 'section' | 'objectId' | 'joint'>

/**
 * In bytes of UTF-8 JSON, not characters: a Chinese character takes three.
 */
const LARGEST_DRAFT = 500_000

/**
 * These keys could lead a patch from the draft's data to the prototypes that objects share.
 */
const keySchema = z
  .string()
  .max(100)
  .refine(key => !['__proto__', 'constructor', 'prototype'].includes(key), '路径不允许访问原型')
const pathSchema = z.array(z.union([keySchema, z.int().min(0).max(2000)])).max(24)
const target = {
  objectId: textSchema(100)
    .optional()
    .describe(
      '稳定ID；提供后，scene的path从该物体开始，plan的path从该动作轨道开始，不再重复objectList/tracks前缀',
    ),
  joint: planTrackSchema.shape.joint,
}

export const patchOperationSchema = z.strictObject({
  section: z.enum(['scene', 'plan']),
  ...target,
  path: pathSchema.describe(
    '相对所选物体/轨道的路径。传了objectId时不要重复objectList/tracks前缀；未传objectId才从section根节点开始',
  ),
  op: z.enum(['add', 'replace', 'remove']),
  value: z.unknown().optional(),
})
export const patchBatchSchema = z.strictObject({ operations: z.array(patchOperationSchema).min(1).max(100) })

/**
 * Unlike a patch, a read may leave out `path`, which then is empty and gives the whole section or
 * the chosen item.
 */
export const readDocumentSchema = z.strictObject({
  section: z
    .enum(['scene', 'plan', 'history', 'schema'])
    .describe('plan是当前私有动画草稿，不传planId；history是按planId读取的历史方案；schema读取工具结构'),
  ...target,
  planId: textSchema(100)
    .optional()
    .describe('仅section=history时提供；读取当前草稿用section=plan，不传此字段'),
  path: pathSchema
    .default([])
    .describe(
      "相对路径数组。已传objectId时，plan读取帧用['frames']；未传objectId时可用['tracks',0,'frames']。空数组读取已选物体/轨道，省略objectId且path为空则读整个section",
    ),
})

export function assertDraftSize(value: unknown) {
  if (new TextEncoder().encode(JSON.stringify(value)).length > LARGEST_DRAFT)
    throw failure('草稿或工具参数超过 500 KB，请精简场景或关键帧')
}

/**
 * Gives the value itself and not a copy; `applyDocumentPatch` depends on this to change the parent
 * it finds. An empty path gives the root.
 */
export const readDocumentPath = (root: unknown, path: DocumentPath) =>
  path.reduce((holder, key) => {
    // Own fields only, so inherited ones count as missing. An array also has `length` as an own
    // field, hence the extra index check.
    if (!holdsValues(holder) || !Object.hasOwn(holder, key) || (Array.isArray(holder) && !isIndex(key)))
      throw failure(`路径不存在：${path.join('.')}`)
    return holder[key]
  }, root)

/** The path that an id stands for. */
export function resolvePatchTarget(root: unknown, { section, objectId, joint }: Target): DocumentPath {
  if (joint && (!objectId || section !== 'plan')) throw failure('joint 只能与 plan 的 objectId 一同使用')
  if (!objectId) return []
  const [field, idField, kind] =
    section === 'scene' ? ['objectList', 'halvixId', '物体'] : ['tracks', 'objectId', '轨道']
  const list = readDocumentPath(root, [field])
  // The joint must match even when it is left out: an `objectId` alone finds the object's track
  // without a joint, not one of its joint tracks.
  const isMeant = (item?: JsonRecord) => item?.[idField] === objectId && item.joint === joint
  // A list that isn't an array ends in the same failure as an unknown ID.
  const index = Array.isArray(list) ? list.findIndex(isMeant) : -1
  if (index < 0) throw failure(`找不到${kind}：${objectId}${joint ? ` / ${joint}` : ''}`)
  return [field, index]
}

/** Changes the draft in place. */
export function applyDocumentPatch(draft: Draft, operation: DocumentPatchOperation) {
  const { section, op } = operation
  if (op !== 'remove' && operation.value === undefined) throw failure(`${op} 必须提供 value`)
  // Empty for a removal, so that the `splice` below takes an item out and puts nothing in.
  const values = op === 'remove' ? [] : [copyJson(operation.value)]
  // IDs are looked up in the draft as it is now, so they still hold after an earlier operation has
  // shifted the indexes.
  const path = [...resolvePatchTarget(draft[section], operation), ...operation.path]
  const [key, above, where] = [path.at(-1), path.slice(0, -1), path.join('.')]
  // Reached only without an `objectId`. With one, an empty `path` still leaves the item's own
  // index as the key, so the whole object or track can be replaced or removed.
  if (key === undefined) {
    if (op !== 'replace') throw failure('整个 scene 或 plan 只允许 replace；请用相对路径添加或删除字段')
    return void Object.assign(draft, { [section]: values[0] })
  }

  const parent = readDocumentPath(draft[section], above)
  if (!holdsValues(parent)) throw failure(`路径不是对象或数组：${above.join('.')}`)
  if (Array.isArray(parent)) {
    const removed = op === 'add' ? 0 : 1
    const index = key === '-' ? parent.length : isIndex(key) ? Number(key) : Infinity
    // In an array of 3, `add` may use index 3 to append (3 + 0), but `replace` may not (3 + 1 >
    // 3). The key `-` means the end, so it works for `add` alone, and a key that is no index
    // becomes Infinity and fails.
    if (index + removed > parent.length) throw failure(`数组位置不存在：${where}`)
    return void parent.splice(index, removed, ...values)
  }
  // Stricter than JSON Patch, where `add` overwrites an existing field.
  if (op === 'add' && Object.hasOwn(parent, key)) throw failure(`字段已存在，请使用 replace：${where}`)
  if (op !== 'add' && !Object.hasOwn(parent, key)) throw failure(`字段不存在：${where}`)
  if (op === 'remove') delete parent[key]
  else parent[key] = values[0]
}

/** Gives the draft as the schemas keep it, or fails. A plan that is merely unfinished is kept, and isn't `valid`. */
export function validateDocumentDraft(draft: Draft, mode: DirectorMode = 'animation', strict = false) {
  assertDraftSize(draft)
  const scene = directorSceneSchema.parse(draft.scene)
  const { data, error, success: planReady } = animationPlanSchema.safeParse(draft.plan)
  // In scene mode faults in the plan block nothing. The plan is returned unparsed, and `planReady`
  // alone tells its condition.
  if (mode === 'scene')
    return { draft: { scene, plan: draft.plan }, report: { valid: true, planReady, issues: [] as string[] } }

  const issues = error?.issues ?? []
  // With `strict`, an unfinished plan fails like a faulty one.
  const faults = issues.filter(issue => strict || !marksUnfinished(issue, draft.plan))
  if (faults.length) throw failure(faults.slice(0, 8).map(issueText).join('\n'))
  // Parsed data exists only for a complete plan; an unfinished one goes on as it was given.
  const plan = data ?? draft.plan
  const objects = new Map(scene.objectList.map(object => [object.halvixId, object]))
  // The schema sees the plan without the scene, so references between the two are checked here,
  // for unfinished plans too.
  for (const { objectId, joint } of plan.tracks ?? []) {
    if (!objects.has(objectId))
      throw failure(`tracks 引用了不存在的物体：${objectId}，删除物体时需同时删除其轨道`)
    if (joint && !isMannequin(objects.get(objectId)))
      throw failure(`只有人偶支持关节轨道：${objectId} / ${joint}`)
  }
  return { draft: { scene, plan }, report: { valid: planReady, planReady, issues: issues.map(issueText) } }
}

const holdsValues = (value: unknown): value is JsonRecord => typeof value === 'object' && value !== null
/**
 * Leading zeros and signs are refused: `1` passes, `01` and `-1` don't.
 */
const isIndex = (key: string | number) => /^(0|[1-9]\d*)$/.test(String(key))
const issueText = ({ path, message }: z.core.$ZodIssue) => `plan.${path.join('.')}：${message}`

/**
 * Unfinished means a top-level field that is absent, or an empty `cameraFrames`. A field that is
 * present with the wrong type is a fault, and so is anything wrong deeper in the plan.
 */
function marksUnfinished({ code, path }: z.core.$ZodIssue, plan: Draft['plan']) {
  if (path.length !== 1) return false
  if (code === 'invalid_type') return !Object.hasOwn(plan, path[0]!)
  return path[0] === 'cameraFrames' && plan.cameraFrames?.length === 0
}
