// What is done to the picture after the scene is drawn, where the host has brought a composer.
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { JsonRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { windowSize } from '#renderer/scene-engine/basics/platform'
import {
  finite,
  kindKey,
  listOf,
  numeric,
  recordOf,
  trimmed,
  without,
} from '#renderer/scene-engine/basics/values'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { SceneDeploy } from '#renderer/scene-engine/load/deploy-scene'
import {
  getObjectByHalvixId,
  rebuildObjectRegistryFromScene,
} from '#renderer/scene-engine/scope/live-objects'
import { Vector2, type Camera, type Object3D, type Scene, type WebGLRenderer } from 'three'
import { OutlinePass } from 'three/addons/postprocessing/OutlinePass.js'
import { OutputPass } from 'three/addons/postprocessing/OutputPass.js'
import type { Pass } from 'three/addons/postprocessing/Pass.js'
import { RenderPass } from 'three/addons/postprocessing/RenderPass.js'
import type { ScenePass } from './pass-registry.ts'

type PassContext = { scene: Scene; camera?: Camera | null; renderer?: WebGLRenderer | null }
/**
 * Undefined means that the pass is left out; the factory has given the reason in a warning.
 */
type PassFactory = (record: ObjectRecord, context: PassContext) => ScenePass | undefined
/** The library's composer can take passes; a host's own may not. */
type PassComposer = { addPass?(pass: Pass): void; removePass?(pass: Pass): void }

const OUTLINE_ONLY_FIELDS = ['halvixId', 'halvixIds', 'targetPolicy', 'allowEmptyTarget', 'highlightChannel']
/** Without `usePatternTexture`: a document has no pattern to give, and without one the library paints objects white. */
const OUTLINE_LOOKS = {
  ...{ edgeGlow: 1, edgeThickness: 2, edgeStrength: 5, pulsePeriod: 2 },
  ...{ visibleEdgeColor: '#E6D400', hiddenEdgeColor: '#DC2800' },
}

const notBuilt =
  (name: string): PassFactory =>
  record =>
    void sceneLogger.warn(`[pass:${name}] not implemented yet; record id:`, record.id)

/**
 * Keys are written in the form that kindKey gives, because normalizePassRecord puts passType
 * through it.
 */
const PASSES = new Map<string, PassFactory>([
  ['outline', createOutlinePass],
  ['render', createRenderPass],
  ['output', createOutputPass],
  ['unrealbloom', notBuilt('unrealBloom')],
  ['shader', notBuilt('shader')],
])

export function deployPostProcessing({ target, scene, normalized, options, runtimeContext }: SceneDeploy) {
  // A composer on the target goes before one in the options.
  const composer = (target.composer ?? options.composer) as PassComposer | null | undefined
  if (!composer) return []
  // Outline passes find their targets by id in this registry while they are built below.
  rebuildObjectRegistryFromScene(scene)
  const { scenePassRegistry } = completeContext(runtimeContext)
  // of the document that this one replaces
  for (const id of scenePassRegistry.listDeployedPassIds())
    composer.removePass?.(scenePassRegistry.getDeployedPass(id)!.pass)
  scenePassRegistry.clearPassRuntimeRegistry()
  const context = { scene, camera: target.camera, renderer: target.renderer }
  // Sorts a filtered copy, so the document's list keeps its order. Records without an order count
  // as 0, equal ones stay in document order, and a negative order comes before both.
  const records = normalized.objectList
    .filter(record => kindOf(record) === 'pass')
    .map(normalizePassRecord)
    .sort((a, b) => (finite(a.order) ?? 0) - (finite(b.order) ?? 0))
  const isRender = ({ passType }: JsonRecord) => passType === 'render'
  const passes = records.flatMap((record, index) => {
    // A further render pass would draw the scene afresh over what earlier passes made of it. The
    // later record is the one that needs allowMultiple.
    if (isRender(record) && record.allowMultiple !== true && records.slice(0, index).some(isRender)) {
      sceneLogger.warn('[pass:render] duplicate render pass skipped; set allowMultiple:true to allow')
      return []
    }
    // The index is the place after sorting, as in "pass-outline-1", so a made-up id can change
    // when records are added or reordered. Code that changes targets later should rely on a
    // written id.
    return add(record, trimmed(record.id) || `pass-${record.passType}-${index}`)
  })
  const endsItself = records.some(({ passType }) => passType === 'output')
  // An output pass does the tone mapping and the conversion to the screen's colours. One is added
  // at the end unless the document has its own, turns this off, or no pass was built.
  const { autoOutputPass } = recordOf(normalized.sceneConfig.postProcessing)
  if (autoOutputPass !== false && !endsItself && passes.length > 0)
    passes.push(...add({ passType: 'output' }, '__auto_output__'))
  return passes

  function add(record: ObjectRecord, id: string) {
    const passType = String(record.passType)
    const make = PASSES.get(passType)
    if (!make) sceneLogger.warn('[pass] unknown passType:', passType)
    const pass = make?.(record, context)
    if (!pass) return []
    if (composer?.addPass) composer.addPass(trackDisposable(pass))
    else sceneLogger.warn('[pass] the composer takes no passes; created but not added:', id)
    // Registered even when the composer takes no passes, so it can still be found by id and
    // disposed with the others.
    scenePassRegistry.registerDeployedPass(id, pass, record, passType)
    return [pass]
  }
}

function normalizePassRecord(record: ObjectRecord): ObjectRecord {
  if (trimmed(record.highlightChannel))
    sceneLogger.warn(
      '[pass] highlightChannel was not expanded; deploy with builtins/register (sceneHighlight domain)',
    )
  // A record without a type is an outline.
  const passType = kindKey(record.passType) || 'outline'
  // A record's own objType overrides the "pass" given here, while passType is set last and so
  // holds the cleaned key.
  const normalized = { objType: 'pass', ...without(record, 'highlightChannel'), passType }
  if (passType === 'outline') return normalized
  // highlightChannel is already gone at this point, so it isn't reported a second time.
  const ignored = OUTLINE_ONLY_FIELDS.filter(field => field in normalized)
  for (const field of ignored) sceneLogger.warn(`[pass] field "${field}" is ignored for passType=${passType}`)
  return without(normalized, ...ignored)
}

function createOutlinePass(record: ObjectRecord, { scene, camera, renderer }: PassContext) {
  if (!camera) return void sceneLogger.warn('[pass:outline] scene and camera are required')
  // The single id and the list are joined, and each id is kept once.
  const ids = new Set([record.halvixId, ...listOf(record.halvixIds)].map(trimmed).filter(Boolean))
  const mayBeEmpty = record.allowEmptyTarget === true || kindKey(record.targetPolicy) === 'relaxed'
  // Strictness concerns ids that are not written. Ids that are written but not found still give a
  // pass, only with fewer targets or none.
  if (ids.size === 0 && !mayBeEmpty)
    return void sceneLogger.warn('[pass:outline] strict targetPolicy: missing halvixId/halvixIds, skip')
  const canvas = renderer?.domElement
  // Uses || and not ??, because a canvas that isn't laid out reports a width of 0 and the next
  // source must then serve.
  const size = new Vector2(
    canvas?.clientWidth || canvas?.width || windowSize().width,
    canvas?.clientHeight || canvas?.height || windowSize().height,
  )
  const pass = new OutlinePass(size, scene, camera)
  pass.selectedObjects = [...ids].flatMap(id => targetOf(id, scene) ?? [])
  // The type of the default decides how a field is applied: a text is set on the pass's existing
  // colour object, a number replaces the property. A number that can't be read falls back to the
  // default.
  for (const [key, fallback] of Object.entries(OUTLINE_LOOKS)) {
    const value = record[key] ?? fallback
    if (typeof fallback === 'string') pass[key as 'visibleEdgeColor'].set(value as string)
    else Reflect.set(pass, key, numeric(value) ?? fallback)
  }
  // Without targets it starts switched off, and addPassTargets can turn it on later.
  return switched(pass, record, { enabled: pass.selectedObjects.length > 0 })
}

function targetOf(id: string, scene: Scene): Object3D | null {
  const object = getObjectByHalvixId(id, scene)
  if (!object) sceneLogger.warn('[pass:outline] halvixId not found:', id)
  return object
}

function createRenderPass(record: ObjectRecord, { scene, camera }: PassContext) {
  if (!camera) return void sceneLogger.warn('[pass:render] scene and camera are required')
  return switched(new RenderPass(scene, camera), record)
}

function createOutputPass(record: ObjectRecord) {
  // Draws to the screen unless the record says otherwise.
  return switched(new OutputPass(), { ...record, renderToScreen: record.renderToScreen ?? true })
}

function switched<T extends ScenePass>(pass: T, record: ObjectRecord, { enabled = true } = {}) {
  // Both must agree: a record can switch off a pass that has targets, but `enabled: true` can't
  // switch on an outline that has none.
  pass.enabled = enabled && Boolean(record.enabled ?? true)
  // Where the record is silent, the pass keeps the library's own setting.
  pass.renderToScreen = Boolean(record.renderToScreen ?? pass.renderToScreen)
  return pass
}
