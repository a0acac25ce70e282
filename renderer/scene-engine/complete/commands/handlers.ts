/*
 * Implements the built-in scene commands on top of the loading, editing, export and framing code.
 * Each handler reads its scene or document from the context and answers with plain data or a
 * finished result; most problems are thrown through `refuse`. Loading, exporting, removing and
 * patching the document also write back to the context, so the next command works on what they
 * left. Object and material patches share one path, ending in `mutationOutcome`, which gives edits
 * a common answer.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  jsonCopy,
  kindKey,
  recordOf,
  recordsOf,
  trimmed,
  without,
} from '#renderer/scene-engine/basics/values'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord, SceneDocument } from '#renderer/scene-engine/document/scene-document'
import {
  addObjectFromDescriptorAsync,
  removeObjectById,
} from '#renderer/scene-engine/complete/editing/add-remove'
import { applyJsonPatch } from '#renderer/scene-engine/complete/editing/json-patch'
import { getRecordPathValue } from '#renderer/scene-engine/complete/editing/json-pointer'
import {
  patchObject,
  patchObjectAsync,
  setObjectPath,
  type MutationOptions,
  type MutationResult,
} from '#renderer/scene-engine/complete/editing/patch-object'
import { sceneToStandardJsonSimple } from '#renderer/scene-engine/complete/export/standard-json'
import { computeSceneFitBounds } from '#renderer/scene-engine/complete/framing/fit-bounds'
import { fitCameraToBox, type FitOptions } from '#renderer/scene-engine/complete/framing/fit-camera'
import { createJsonScene, createJsonSceneSimple } from '#renderer/scene-engine/load/create-json-scene'
import { validateSceneContent } from '#renderer/scene-engine/complete/repair/scene-content'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { isObject3D, isScene } from '#renderer/scene-engine/scope/context-binding'
import { getObjectByHalvixId } from '#renderer/scene-engine/scope/live-objects'
import { reconcileTransformToDescriptor } from '#renderer/scene-engine/complete/scope/record-sync'
import { Box3, type Object3D, type Scene } from 'three'
import { commandResult, type CommandContext, type CommandResult } from './command-result.ts'
import { documentOfLoad } from './loaded-document.ts'
import type { CommandHandler } from './registry.ts'

/**
 * A patch may only touch paths under these top-level keys, so `/scene` is refused although it
 * begins like `/sceneConfig`.
 */
const SCENE_PATHS =
  '/halvixId /worldInfo /sceneConfig /controlsConfig /businessInfo /objectList /extensions'.split(' ')

type LiveHandler = (context: CommandContext & { scene: Scene }, args: JsonRecord) => unknown

/** A handler that fails says so by throwing; the executor makes a result of it. */
const refuse = (problem: string): never => {
  throw new Error(problem)
}

/**
 * Wraps a handler so that it can rely on a scene. The check is made here as well as in the
 * executor, so it still holds when a caller skips the executor's guard.
 */
const live =
  (op: string, handler: LiveHandler): CommandHandler =>
  (context, args) =>
    isScene(context.scene)
      ? handler(context as CommandContext & { scene: Scene }, args)
      : refuse(`${op} requires ctx.scene (runtime mode).`)

/**
 * The id is turned into text before the test, so the number 0 is accepted as "0", while null,
 * undefined and blanks are refused.
 */
const requireId = (op: string, { id }: JsonRecord) =>
  String(id ?? '').trim() || refuse(`${op} requires args.id.`)

/**
 * A document in the arguments comes before the one in the context. A `json` that is no record is
 * passed over, not refused.
 */
const documentFor = (op: string, context: CommandContext, { json }: JsonRecord): SceneDocument =>
  [json, context.document].find(isRecord) ?? refuse(`${op} requires args.json or ctx.document.`)

/** The twelve built-in commands. */
export const SCENE_COMMAND_HANDLERS: Record<string, CommandHandler> = {
  async 'scene.load'(context, args) {
    const document = documentFor('scene.load', context, args)
    const load = args.sync === true ? createJsonSceneSimple : createJsonScene
    const options = {
      ...recordOf(args.options),
      // whether a document may run code of the page is for the host to say, not for whoever wrote the command
      enablePageScripts: context.options.enablePageScripts === true,
    }
    // `await` serves both loaders, as it passes a plain value through. The context is written only
    // after the load has succeeded, so a failed one leaves the previous scene in place. The scene
    // is replaced each time, but camera, renderer and controls stay when the load brings none.
    const loaded = await load(document, options)
    context.scene = loaded.scene
    context.camera = loaded.camera ?? context.camera
    context.renderer = loaded.renderer ?? context.renderer
    context.controls = loaded.controls ?? context.controls
    context.document = documentOfLoad(document, loaded.normalizedPayload)
    return { hasScene: isScene(context.scene), objectCount: context.scene.children.length }
  },

  'scene.validate'(context, args) {
    const checked = validateSceneContent(JSON.stringify(documentFor('scene.validate', context, args)))
    if (!checked.ok) return refuse(checked.error || 'validation failed')
    const { boxCount, objectCount, friendlyCount, usage } = checked
    return { boxCount, objectCount, friendlyCount, usage }
  },

  'scene.applyPatch': (context, args) => applyScenePatchCommand(context, args),

  'scene.export': live('scene.export', (context, args) => {
    const format = kindKey(args.format ?? 'standard')
    if (format !== 'standard') return refuse(`unsupported export format "${format}".`)
    const { camera, controls, document } = context
    // The order of the fields matters: the caller's options may replace the runtime target, but
    // `basePayload` comes after them and is always the context's document.
    const json = sceneToStandardJsonSimple(context.scene, {
      runtimeTarget: { ...(camera && { camera }), controls },
      ...recordOf(args.options),
      basePayload: document ?? {},
    })
    // The context keeps a copy, so a caller who edits the returned `json` doesn't change the
    // document behind later commands.
    context.document = jsonCopy(json)
    return { format, json }
  }),

  'scene.list': live('scene.list', ({ scene }) => {
    const items = new Map<string, JsonRecord>()
    // The first object met with an id is the one listed, and further objects with the same id are
    // passed over. Only the direct parent is asked for its id; if it has none, `parentHalvixId` is
    // left out.
    scene.traverse(object => {
      const record = attachedRecordOf(object)
      const halvixId = idOf(record)
      if (!record || !halvixId || items.has(halvixId)) return
      const text = (value: unknown) => (typeof value === 'string' ? value : '')
      const parentHalvixId = idOf(object.parent && attachedRecordOf(object.parent))
      items.set(halvixId, {
        ...{ halvixId, name: text(record.name), objType: text(record.objType) },
        ...(parentHalvixId && { parentHalvixId }),
      })
    })
    return { count: items.size, items: [...items.values()] }
  }),

  'object.add': live('object.add', async ({ scene }, args) => {
    const { descriptor, parent } = args
    if (!isRecord(descriptor)) return refuse('object.add requires args.descriptor object.')
    // A `parent` given as an argument replaces one in the options. Null or undefined leaves the
    // one in the options in force.
    const options = { ...recordOf(args.options), ...(parent != null && { parent }) }
    const added = await addObjectFromDescriptorAsync(scene, descriptor, options)
    return mutationOutcome('object.add', added, descriptor.halvixId)
  }),

  'object.remove': live('object.remove', (context, args) => {
    const id = requireId('object.remove', args)
    const removed = removeObjectById(context.scene, id, recordOf(args.options))
    if (!removed.ok) return refuse(removed.error ?? 'remove failed')
    // or the next export would bring it back
    if (context.document) context.document = withoutObject(context.document, id)
    return { halvixId: id, protected: false, removedDescriptor: removed.removedDescriptor ?? null }
  }),

  'object.patch': live('object.patch', (context, args) => patch('object.patch', context, args)),

  'object.get'(context, args) {
    const id = requireId('object.get', args)
    const object = getObjectByHalvixId(id, context.scene)
    const record = object ? attachedRecordOf(object) : refuse(`Object not found for halvixId "${id}".`)
    if (!record) return refuse(`Object "${id}" has no descriptor.`)
    // Without a path the whole record is returned and `path` is null. A path that leads to
    // undefined gives an answer without `value`, so a missing value can be told from a stored
    // null. The copy keeps the caller from editing the live record through the answer.
    const path = trimmed(args.path) || null
    const value: unknown = path ? getRecordPathValue(record, path) : record
    return { halvixId: id, path, ...(value !== undefined && { value: jsonCopy(value) }) }
  },

  'object.reconcile': live('object.reconcile', ({ scene }, args) => {
    const id = String(args.id ?? '').trim()
    if (!id) {
      // The walk is finished before the first object is reconciled. Objects are gathered by
      // identity, not by id, so two that share an id are both handled and both counted, unlike in
      // `scene.list`.
      const objects = new Set<Object3D>()
      scene.traverse(object => idOf(attachedRecordOf(object)) && objects.add(object))
      for (const object of objects) reconcileTransformToDescriptor(object, { markBindingDirty: false })
      return { count: objects.size, scope: 'scene' }
    }
    const object = getObjectByHalvixId(id, scene) ?? refuse(`Object not found for halvixId "${id}".`)
    const reconciled = reconcileTransformToDescriptor(object, recordOf(args.options))
    // A finished result is returned here because the outcome may be a failure that still carries
    // data; throwing would lose the id and the count.
    return commandResult('object.reconcile', {
      ok: reconciled,
      data: { halvixId: id, reconciled, count: reconciled ? 1 : 0 },
      error: reconciled ? null : 'reconcileTransformToDescriptor returned false.',
    })
  }),

  'material.patch': live('material.patch', (context, args) => {
    const id = requireId('material.patch', args)
    const material = [args.partial, args.material].find(isRecord)
    if (!material) return refuse('material.patch requires args.partial (material fields object).')
    // The fields are put one level deeper before the common path takes over: `{ opacity: 0.5 }`
    // becomes `{ material: { opacity: 0.5 } }`. `partial` wins if both it and `material` are
    // records.
    return patch('material.patch', context, { id, partial: { material }, options: args.options })
  }),

  'camera.fit'(context, args) {
    const { camera, controls } = context
    if (!camera) return refuse('camera.fit requires ctx.camera.')
    if (!isScene(context.scene)) return refuse('camera.fit requires ctx.scene.')
    const { target, halvixId, object } = fitTarget(context.scene, context.options, args)
    const ignoreHelper = isObject3D(args.ignoreHelper) ? args.ignoreHelper : undefined
    // One object is measured directly; `ignoreHelper` plays a part only when the whole scene is
    // framed. An object without any geometry gives an empty box, which is refused below before the
    // camera is touched.
    const box = object
      ? new Box3().setFromObject(object)
      : computeSceneFitBounds(context.scene, { ignoreHelper })
    if (!box || box.isEmpty()) return refuse('camera.fit: unable to compute non-empty bounds.')
    const { aspectHints, viewDirection, controlsMode: mode } = args
    const ok = fitCameraToBox(camera, controls, box, { aspectHints, viewDirection, mode } as FitOptions)
    const error = ok ? null : 'camera.fit failed (missing controls or empty bounds).'
    return commandResult('camera.fit', { ok, data: { target, halvixId }, error })
  },
}

/** Changes a copy; the context's document is replaced only when every operation has succeeded. */
function applyScenePatchCommand(context: CommandContext, args: JsonRecord): CommandResult {
  const result = (fields: Partial<CommandResult>) => commandResult('scene.applyPatch', fields)
  const { patch } = args
  if (!Array.isArray(patch) || patch.length === 0)
    return result({ error: 'scene.applyPatch requires args.patch array.' })
  const written = [args.json, context.document].find(isRecord)
  if (!written) return result({ error: 'scene.applyPatch requires args.json or ctx.document.' })
  const json: SceneDocument = jsonCopy(written)
  // The operations are copied as well, so a value inserted by the patch isn't shared with the
  // caller's arguments.
  const patched = applyJsonPatch(json, jsonCopy(patch), { allowedPathPrefixes: SCENE_PATHS })
  if (!patched.ok) return result({ error: patched.error || 'patch failed' })
  // A second copy separates the document kept in the context from the `json` handed back.
  context.document = jsonCopy(json)
  return result({ ok: true, data: { json, patchCount: patch.length } })
}

/**
 * Serves both patch commands. A record in `partial` takes precedence and any `path` is then
 * ignored. Redeploying is on unless the options turn it off, since a change such as a plane's
 * height needs a new object.
 */
async function patch(op: string, { scene }: { scene: Scene }, args: JsonRecord) {
  const id = requireId(op, args)
  const { partial, value } = args
  const options: MutationOptions & { deferAsync?: unknown; awaitTextures?: unknown } = {
    scene,
    autoRedeploy: true,
    ...recordOf(args.options),
  }
  if (isRecord(partial)) {
    // Either option chooses the variant that isn't awaited, but `awaitTextures` counts only when
    // it is exactly `false`; left out, the patch is awaited. The choice is reported back in the
    // answer.
    const deferAsync = options.deferAsync === true || options.awaitTextures === false
    const mutation = deferAsync
      ? patchObject(id, partial, options)
      : await patchObjectAsync(id, partial, options)
    return mutationOutcome(op, mutation, id, { strategy: 'partial', deferAsync })
  }
  const path = trimmed(args.path)
  if (!path) return refuse(`${op} requires args.partial or args.path.`)
  return mutationOutcome(op, setObjectPath(id, path, value, options), id, { strategy: 'path', path })
}

/**
 * The id passed in is only a fallback for a mutation that reports none. An object added without an
 * id in its descriptor thus answers with the one from the mutation, if there is one. The extra
 * fields come last, after the common three.
 */
function mutationOutcome(op: string, mutation: MutationResult, id: unknown, fields: JsonRecord = {}) {
  if (!mutation.ok) return commandResult(op, { error: mutation.error || 'mutation failed' })
  const { halvixId = trimmed(id), needsRedeploy = false, needsAsync = false } = mutation
  return commandResult(op, { ok: true, data: { halvixId, needsRedeploy, needsAsync, ...fields } })
}

/**
 * An id wins over the target's name, so `id=a target=selection` fits a and reports "id". Without
 * an id, "selection" reads the host's `selectionId`, and any other target, even an unknown one,
 * means the whole scene.
 */
function fitTarget(scene: Scene, { selectionId }: JsonRecord, args: JsonRecord) {
  const id = trimmed(args.id)
  const kind = kindKey(args.target)
  if (id || kind === 'id') {
    if (!id) return refuse('camera.fit target "id" requires args.id.')
    const object = getObjectByHalvixId(id, scene) ?? refuse(`camera.fit: object not found for id "${id}".`)
    return { target: 'id', halvixId: id, object }
  }
  if (kind !== 'selection') return { target: 'scene', halvixId: null, object: null }
  const selected =
    trimmed(selectionId) || refuse('camera.fit target "selection" requires ctx.options.selectionId.')
  const object =
    getObjectByHalvixId(selected, scene) ??
    refuse(`camera.fit: selection object not found for id "${selected}".`)
  return { target: 'selection', halvixId: selected, object }
}

/**
 * Removes the id at every depth of `objectList`, and a removed record takes its `subScene` with
 * it. For the id "inner", a group holding inner and ball is kept with ball alone. Lists and groups
 * are rebuilt instead of edited, so the document passed in keeps its contents; its other fields
 * are shared with the result.
 */
function withoutObject(document: SceneDocument, id: string): SceneDocument {
  const prune = (list: unknown): ObjectRecord[] =>
    recordsOf(list)
      .filter(record => idOf(record) !== id)
      .map(record =>
        Array.isArray(record.subScene) ? { ...record, subScene: prune(record.subScene) } : without(record),
      )
  // A document without an object list has nothing to prune and is returned as the same object.
  return Array.isArray(document.objectList)
    ? { ...document, objectList: prune(document.objectList) }
    : document
}
