/*
 * Builds three.js objects by writing a record as the library's object JSON and letting an
 * ObjectLoader parse it. `deployNativeRecord` is the entry, and falls back to a default model or a
 * warning when nothing was built. `build` chooses between a wide line and the parser and may retry
 * with another geometry, while `parse` runs `nativeSteps` on the nodes that have a record.
 * Geometries and materials that are to be shared pass through the asset registry.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { createStepTable } from '#renderer/scene-engine/basics/step-table'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { deployDefaultModelFallback } from '#renderer/scene-engine/builders/default-model'
import { addRecordObject, applyRecordTransform } from '#renderer/scene-engine/builders/placement'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import { isDefaultModelEnabled } from '#renderer/scene-engine/document/default-model'
import { applyPrimitiveGeometryDefaults } from '#renderer/scene-engine/document/normalize-record'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Viewport } from '#renderer/scene-engine/runtime/cameras'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { Material, Mesh, ObjectLoader, type BufferGeometry, type Object3D } from 'three'
import { buildNativeObjectDocument } from './native-document.ts'
import { setUpObjectLoader } from './native-json.ts'
import { nativeObjectType, resolveNativeGeometry, resolveRecordRefs } from './native-records.ts'
import { buildWideLine } from './wide-line.ts'

type NativeStep = (object: Object3D, record: ObjectRecord, context: RuntimeContext) => void
type NativeDocument = NonNullable<ReturnType<typeof buildNativeObjectDocument>>

/** For each parsed object of a tree, with the record that it came from. */
export const nativeSteps = createStepTable<NativeStep>()(['placement', 'textures'])
// Placement runs as a step because the document is written without transforms; this is where
// nested children get theirs.
nativeSteps.add({ placement: applyRecordTransform })

export function deployNativeRecord(parent: Object3D, record: ObjectRecord, context: DeployContext) {
  const object = buildNativeObject(parent, record, {
    viewportSize: context.viewportSize as Viewport | undefined,
  })
  if (object) return object
  if (isDefaultModelEnabled(context)) return deployDefaultModelFallback(parent, record, context)
  sceneLogger.warn(
    '[nativeObjectBuilder] skipped; enable sceneConfig.enableDefaultModel or use a supported objType:',
    record.objType,
    record.name,
  )
}

/** Gives the object that it added; where it gives nothing, a warning has said why. */
function buildNativeObject(
  parent: Object3D,
  record: ObjectRecord,
  options: { viewportSize?: Viewport } = {},
) {
  const context = completeContext(parent)
  const object = build(
    resolveRecordRefs(applyPrimitiveGeometryDefaults(record), context),
    context,
    options.viewportSize,
  )
  if (!object) return undefined
  // A wide line does not go through `parse` and so misses the placement step; this call places it
  // too.
  applyRecordTransform(object, record)
  object.visible = record.visible !== false
  return addRecordObject(object, record, parent)
}

function build(record: ObjectRecord, context: RuntimeContext, viewport?: Viewport): Object3D | undefined {
  // `void` makes the result undefined, so a branch can warn and give up in a single return.
  const warn = (problem: string, ...values: unknown[]) =>
    void sceneLogger.warn(`[nativeObjectBuilder] ${problem}`, record.name, ...values)
  // This has to come before the parser, since ObjectLoader does not know the type Line2.
  if (nativeObjectType(record) === 'Line2') return buildWideLine(record, viewport)
  if (!nativeObjectType(record))
    return warn('cannot parse native record (missing threeType / geometry.type / children):', record.objType)
  const { assetRegistry } = completeContext(context)
  // Each key is falsy unless the record both asks for sharing and has a resolved reference.
  const geometryKey = record.__sharePolicyGeometry === 'shared' && record.__resolvedGeometryRef
  const materialKey = record.__sharePolicyMaterial === 'shared' && record.__resolvedMaterialRef
  const shared = assetRegistry.getSharedGeometryInstance(geometryKey)
  try {
    // The document cannot be undefined here, because a record without a type was turned away
    // above.
    const object = parse(buildNativeObjectDocument(record, context)!, record, shared, context)
    if (object instanceof Mesh) {
      // Caching follows a successful parse, so a build that throws stores nothing.
      assetRegistry.cacheSharedGeometryInstance(geometryKey, object.geometry)
      assetRegistry.cacheSharedMaterialInstance(materialKey, materialsOf(object)[0])
    }
    return object
  } catch (error) {
    const fallback = trimmed(record.fallback)
    // A shared geometry was parsed in an earlier build, so the failure is put down to the material
    // and no other shape is tried, even if the record names a fallback.
    if (shared) return warn('material parse failed:', error)
    if (!fallback) return warn('object parse failed:', error)
    const geometry = resolveNativeGeometry(record)
    warn('parse failed, trying fallback geometry:', geometry.type, '→', fallback)
    // Clearing `fallback` limits this to one retry. Type 'Nope' with fallback 'Neither' is built
    // twice, and the second failure ends in the warning above.
    return build(
      { ...record, geometry: { ...geometry, type: fallback }, fallback: undefined },
      context,
      viewport,
    )
  }
}

function parse(
  { json, records }: NativeDocument,
  root: ObjectRecord,
  shared: BufferGeometry | null,
  context: RuntimeContext,
) {
  const loader = setUpObjectLoader(new ObjectLoader(), root)
  // The root's geometry entry is left out of the parsing when a shared one exists. The shared
  // geometry is then handed over under that same uuid, which is how the root's entry finds it.
  const sharedUuid = shared && String(json.object.geometry)
  const geometries = loader.parseGeometries(json.geometries.filter(({ uuid }) => uuid !== sharedUuid))
  const materials = loader.parseMaterials(json.materials, {})
  // the parser looks a type up in a plain object, where "constructor" is found too
  if (!Object.values(materials).every(material => material instanceof Material))
    throw new Error('unknown material type')
  const object = loader.parseObject(
    json.object,
    { ...geometries, ...(sharedUuid && { [sharedUuid]: shared }) },
    materials,
    {},
  )
  // The parser keeps the uuids of the document, so they lead from each node back to its record.
  // The walk includes the root, and a node without a record is passed over.
  object.traverse(node => {
    const record = records.get(node.uuid)
    if (record) for (const step of nativeSteps) step(node, record, context)
  })
  return object
}
