/*
 * Turns a tool call into the step that the user sees. describeToolStep builds it from the
 * arguments when the call starts, and completeToolStep adds the outcome from the result. Each
 * looks up the tool's name in its own table, beginnings or endings, whose functions return only
 * what they can word; gaps are filled by defaults or by what the step already holds. Arguments and
 * results are untyped, so each value is tested before it is shown.
 */
import { type Message, msg } from '#contracts/i18n/message'
import { isRecord, listOf, recordOf, recordsOf, type JsonRecord } from '#contracts/json'
import { shotPresets } from '#director-document/camera/shot-presets'
import { anchorNames } from '#director-document/edits/anchors'
import { listAssemblies } from '#director-document/edits/assemblies'
import { posePresets } from '#director-document/library/poses'
import { AXES } from '#director-document/math/vectors'
import type { DirectorToolTrace } from '#director-document/schema/activity'
import { findObject } from '#director-document/schema/scene'
import { toolCallLabel } from '#renderer/agent-chat'
import { stageLibrary } from '#renderer/director/drafts/library-objects'
import type { DirectorToolEvent } from '#renderer/director/assistant/turn/turn-types'
import { localizeDirectorError } from '#renderer/director/errors'
import { translateUi } from '#renderer/i18n'
import { documentFieldLabels } from './field-labels.ts'

/** A detail that doesn't apply is anything but a text. */
type Wording = { label?: string; target?: string; details?: unknown[]; outcome?: string | Message }

const FAILED = '操作失败，请重试'
const UNCHANGED = '没有需要应用的修改'

/** A step as it begins. A model's arguments may be anything; what doesn't fit is left out. */
export function describeToolStep(
  event: DirectorToolEvent,
  selectedObjectIds: string[] = [],
): DirectorToolTrace {
  const { id, name, args, startedAt } = event
  // A pose without an object id is taken to mean the selected object, but only if exactly one is
  // selected; with none or several no target is implied.
  const implied =
    name === 'applyActorPose' && selectedObjectIds.length === 1 ? selectedObjectIds[0] : undefined
  const own = objectName(event, args.objectId ?? implied)
  // A tool without an entry is read as a list of operations on objects. A target left undefined
  // falls back to the object's name.
  const { target = own, details = [] } = (beginnings.get(name) ?? operationsOnObjects)(event, own)
  return {
    id,
    name,
    label: toolCallLabel({ id, name, args, status: 'running' }),
    status: 'running',
    startedAt,
    target,
    details: shown(details),
  }
}

/**
 * Returns a new step and leaves the given one as it was. Label and target from the beginning stay
 * unless the ending has better ones.
 */
export function completeToolStep(trace: DirectorToolTrace, event: DirectorToolEvent): DirectorToolTrace {
  const { durationMs, error, interrupted } = event
  const result = recordOf(event.result)
  // The checks may lie in the result itself or in its summary.
  const { passed, issues } = recordOf(result.checks ?? recordOf(result.summary).checks)
  // A call can return without an error and still count as failed when its checks didn't pass. An
  // empty error text is an error too, since only undefined means none.
  if (error !== undefined || passed === false) {
    // The first issue of severity error explains more than the general text, so it goes first;
    // warnings are passed over.
    const issue = textIn(recordsOf(issues).find(({ severity }) => severity === 'error')?.message)
    const outcome = interrupted ? translateUi('已中断') : (issue ?? localizeDirectorError(error, FAILED))
    return {
      ...trace,
      status: interrupted ? 'interrupted' : 'error',
      outcome,
      details: shown([...trace.details, outcome]),
      durationMs,
    }
  }

  const {
    label = trace.label,
    target = trace.target,
    details = [],
    outcome,
  } = endings.get(event.name)?.(result, event) ?? {}
  const { detachedCameraBindings: detached, frames, valid } = result
  // The number of samples is preferred to the length of the list: a sampleCount of 12 with 4
  // frames returned reads as 12 frames checked.
  const checked =
    Array.isArray(frames) &&
    msg`已检查 ${Number(recordOf(result.summary).sampleCount ?? frames.length)} 个画面`
  // A missing count becomes NaN, which isn't above 0, so no note appears.
  const notes = [
    Number(detached) > 0 && translateUi(msg`已解除 ${Number(detached)} 个失效机位绑定`),
    valid === false && translateUi('草稿尚待补齐'),
  ]
  // A count of checked frames takes the place of the tool's own outcome.
  const said = checked || outcome
  // Details from the beginning come first, so the later ones are cut when there are more than
  // eight.
  return {
    ...trace,
    status: 'success',
    label,
    target,
    details: shown([...trace.details, ...details, ...notes]),
    outcome: said && translateUi(said),
    durationMs,
  }
}

const textIn = (value: unknown) => (typeof value === 'string' ? value : undefined)
/**
 * Lets callers write conditions inside their lists: false, undefined, 0 and empty texts all drop
 * out.
 */
const shown = (details: unknown[]) =>
  details.filter((detail): detail is string => typeof detail === 'string' && detail !== '').slice(0, 8)
/**
 * Repeats and missing names go before the cut: 3 of Mia, Mia, undefined, Box gives 'Mia / Box'.
 * With no name left the result is undefined, not an empty text, so that defaults apply.
 */
const firstOf = (count: number, names: (string | undefined)[]) =>
  [...new Set(names.filter(Boolean))].slice(0, count).join(' / ') || undefined
const objectName = ({ scene }: DirectorToolEvent, id: unknown) => findObject(scene, textIn(id))?.name
/**
 * A missing value is handed back as it is, without the prefix, and is then filtered out by shown.
 */
const prefixed = (key: string, value?: string | false) =>
  value && translateUi(msg`${translateUi(key)}：${value}`)
/**
 * The test is for a number, not for truth, so a roll of 0 still reads '0°'.
 */
const measure = (value: unknown, unit: string) => typeof value === 'number' && `${value}${unit}`
const counted = (list: unknown, words: (count: number) => Message) =>
  Array.isArray(list) ? translateUi(words(list.length)) : undefined
const changeCount = (operations: unknown) => counted(operations, count => msg`${count} 项修改`)
/**
 * A point that lacks a number on one axis is left out whole. Values get two decimals, so 1.5
 * becomes 1.50.
 */
const coordinates = (point: unknown) =>
  isRecord(point) &&
  AXES.every(axis => typeof point[axis] === 'number') &&
  AXES.map(axis => `${axis.toUpperCase()} ${Number(point[axis]).toFixed(2)}`).join(' · ')

function nameIn(catalog: { id: string; name: string }[], wanted: unknown) {
  const entry = catalog.find(({ id }) => id === wanted)
  return entry && translateUi(entry.name)
}

function operationsOnObjects(event: DirectorToolEvent): Wording {
  const operations = recordsOf(event.args.operations)
  // Paths are flattened into single keys, and those without a label, such as list indexes, vanish.
  // For ['objectList', 0, 'position'] two labels remain.
  const fields = operations
    .flatMap(({ path }) => path)
    .flatMap(key => documentFieldLabels.get(String(key)) ?? [])
  return {
    target: firstOf(
      3,
      operations.map(({ objectId }) => objectName(event, objectId)),
    ),
    details: [
      prefixed(
        '修改项',
        firstOf(
          5,
          fields.map(key => translateUi(key)),
        ),
      ),
      changeCount(event.args.operations),
    ],
  }
}

function operationsOnCameras(event: DirectorToolEvent): Wording {
  const operations = recordsOf(event.args.operations)
  // An operation that names no anchor is taken to mean the selected one.
  const meant = operations.map(({ anchorId }) => anchorId ?? event.selectedAnchorId)
  // Undefined means that the binding isn't touched and says nothing; null removes it and is worded
  // as none. An id not found in the scene gets the general word for an object.
  const bound = (id: unknown) =>
    id !== undefined && (id === null ? translateUi('无') : (objectName(event, id) ?? translateUi('物体')))
  const details = operations.flatMap(operation => [
    prefixed('景别', nameIn(shotPresets, operation.shotPresetId)),
    prefixed('主体', objectName(event, operation.subjectObjectId)),
    prefixed('看向', objectName(event, operation.shotTargetObjectId)),
    prefixed('跟随目标', bound(operation.followObjectId)),
    prefixed('注视目标', bound(operation.lookAtObjectId)),
    prefixed('焦距', measure(operation.focalLengthMm, ' mm')),
    prefixed('视野角度', measure(operation.fov, '°')),
    prefixed('倾斜角', measure(operation.rollDegrees, '°')),
    prefixed('机位位置', coordinates(operation.position)),
    prefixed('看向位置', coordinates(operation.target)),
  ])
  // Names are made for the whole list and filtered afterwards, because the index ties each name to
  // its anchor.
  const names = anchorNames(event.anchors, translateUi).filter((_, index) =>
    meant.includes(event.anchors[index]!.id),
  )
  // The count of changes goes first, so the limit of eight details can't cut it off.
  return { target: firstOf(3, names), details: [changeCount(event.args.operations), ...details] }
}

const sectionNames = new Map(Object.entries({ plan: '动画方案', history: '历史方案', schema: '可编辑参数' }))

/**
 * Wordings for a call that has just started, from its arguments and the scene. A Map has no
 * inherited keys, so a tool name like 'constructor' finds nothing.
 */
const beginnings = new Map(
  Object.entries<(event: DirectorToolEvent, target?: string) => Wording>({
    updateStageAsset: ({ scene, args }) => ({
      target: listAssemblies(scene.objectList).find(({ id }) => id === args.assetId)?.name,
    }),
    // A given name wins over the preset's. Any kind other than actor or set is looked up among the
    // props.
    addStageAsset: ({ args: { kind, name, presetId, bodyType } }) => ({
      target:
        textIn(name) ??
        (kind === 'actor'
          ? translateUi('人偶')
          : nameIn(stageLibrary[kind === 'set' ? 'sets' : 'props'], presetId)),
      details: [kind === 'actor' && prefixed('体型', nameIn(stageLibrary.bodyTypes, bodyType))],
    }),
    applyActorPose: ({ args }) => ({ details: [prefixed('姿势', nameIn(posePresets, args.presetId))] }),
    readStage: () => ({ target: translateUi('灯光与环境') }),
    editStage({ args: { lightingPreset, aspectRatio, lighting, settings } }) {
      // Counts distinct keys: two of lighting and one of settings give 3, but a key in both counts
      // once.
      const count = Object.keys({ ...recordOf(lighting), ...recordOf(settings) }).length
      const preset = typeof lightingPreset === 'string' && translateUi(lightingPreset)
      return {
        target: translateUi('灯光与环境'),
        details: [
          prefixed('灯光', preset),
          prefixed('画面比例', textIn(aspectRatio)),
          count && translateUi(msg`${count} 项设置`),
        ],
      }
    },
    readCameras: () => ({ target: translateUi('机位') }),
    editCameras: operationsOnCameras,
    // The name of a single object, if the call asks for one, goes before the section's; an unknown
    // section reads as the base scene.
    readDocument: ({ args }, target) => ({
      target: target ?? translateUi(sectionNames.get(String(args.section)) ?? '基础场景'),
    }),
    inspectDocument: ({ args: { timestamps } }) => ({
      details: [Array.isArray(timestamps) && translateUi(msg`检查时间：${timestamps.join(' / ')} 秒`)],
    }),
    // A number with a fraction or a text gives no target.
    inspectReference: ({ args: { referenceIndex } }) => ({
      target: Number.isInteger(referenceIndex)
        ? translateUi(msg`参考素材 ${Number(referenceIndex)}`)
        : undefined,
    }),
  }),
)

/**
 * Without a list of ids there is no outcome, and the step just ends as successful.
 */
const added = ({ objectIds }: JsonRecord): Wording =>
  Array.isArray(objectIds) ? { outcome: msg`已加入草稿：${objectIds.length} 个物体` } : {}

/**
 * Wordings for a successful call, from its result. A tool without an entry keeps the words of its
 * beginning.
 */
const endings = new Map(
  Object.entries<(result: JsonRecord, event: DirectorToolEvent) => Wording>({
    buildStageAsset: added,
    createStageAssembly: added,
    addStageAsset(result, event) {
      const ids = [result.objectIds].flat()
      // With several objects the target is undefined, which leaves the one from the beginning in
      // place.
      return { ...added(result), target: ids.length === 1 ? objectName(event, ids[0]) : undefined }
    },
    editDocument({ applied }, { args, scene }) {
      const operations = recordsOf(args.operations)
      const ids = [...new Set(operations.flatMap(({ objectId }) => textIn(objectId) ?? []))]
      // The position is shown only when all named operations concern one object and a path
      // contains position; with two objects it would be unclear whose it is.
      const moved = ids.length === 1 && operations.flatMap(({ path }) => path).includes('position')
      return {
        details: [moved && prefixed('位置', coordinates(findObject(scene, ids[0])?.position))],
        outcome: typeof applied === 'number' ? msg`已更新草稿：${applied} 项修改` : undefined,
      }
    },
    readCameras: ({ anchors }) =>
      Array.isArray(anchors) ? { outcome: msg`读取 ${anchors.length} 个机位` } : {},
    // Only an explicit false means unchanged; a result without the field counts as written.
    editStage: ({ changed }) => ({ outcome: changed === false ? UNCHANGED : '已写入草稿' }),
    editCameras: ({ changed }) => ({ outcome: changed === false ? UNCHANGED : '机位已写入草稿' }),
    getStageLibrary: ({ sets, props, poses }) => ({
      details: [
        counted(sets, count => msg`${count} 个场景预设`),
        counted(props, count => msg`${count} 类道具`),
        counted(poses, count => msg`${count} 种姿势`),
      ],
    }),
    // An action outside this table is worded as an update: 3 ids with remove read as 3 parts
    // removed, with an unlisted action as 3 parts updated.
    updateStageAsset({ changed, objectIds }, { args }) {
      const count = listOf(objectIds).length
      const done = new Map(
        Object.entries({
          remove: msg`已移除 ${count} 个零件`,
          copy: msg`已复制 ${count} 个零件`,
          ungroup: msg`已拆开为 ${count} 个零件`,
        }),
      )
      return {
        outcome:
          changed === false ? UNCHANGED : (done.get(String(args.action)) ?? msg`已更新 ${count} 个零件`),
      }
    },
    // In animation mode the pose becomes a keyframe, so the label changes too and the time is
    // added; a time of 0 is shown as well.
    applyActorPose: ({ changed, mode, time }) => ({
      outcome:
        changed === false ? UNCHANGED : mode === 'animation' ? '姿势已写入动画关键帧' : '姿势已写入草稿',
      ...(mode === 'animation' && {
        label: '录入姿势关键帧',
        details: [typeof time === 'number' && translateUi(msg`关键帧时间：${time} 秒`)],
      }),
    }),
    // The value read may be a scene with objects or a single named record; whichever parts it has
    // are shown.
    readDocument: ({ value }) => ({
      details: [
        counted(recordOf(value).objectList, count => msg`读取 ${count} 个物体`),
        prefixed('名称', textIn(recordOf(value).name)),
      ],
    }),
  }),
)
