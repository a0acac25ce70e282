// Geometries and materials outside the library's core, made known to its parser when a scene needs them.
import { assetKindOf } from '#renderer/scene-engine/complete/assets/asset-registry'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { listOf, recordOf, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import { applyPrimitiveGeometryDefaults } from '#renderer/scene-engine/document/normalize-record'
import type { NormalizedScene, ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { SceneDeploy } from '#renderer/scene-engine/load/deploy-scene'
import { ObjectLoader } from 'three'
import { RoundedBoxGeometry } from 'three/addons/geometries/RoundedBoxGeometry.js'
import { LineGeometry } from 'three/addons/lines/LineGeometry.js'
import { LineMaterial } from 'three/addons/lines/LineMaterial.js'

type Loaders = Map<string, () => object | Promise<object>>

const NATIVE_GEOMETRY_LOADERS: Loaders = new Map<string, () => object | Promise<object>>([
  ['RoundedBoxGeometry', () => ({ RoundedBoxGeometry })],
  ['LineGeometry', () => ({ LineGeometry })],
  ['TextGeometry', () => import('three/addons/geometries/TextGeometry.js')],
])

const NATIVE_MATERIAL_LOADERS: Loaders = new Map([['LineMaterial', () => ({ LineMaterial })]])

// the library's types don't know this method yet
const { registerGeometry } = ObjectLoader as unknown as {
  registerGeometry(name: string, type: unknown): void
}
registerGeometry('RoundedBoxGeometry', RoundedBoxGeometry)

export async function prepareNativeTypes({ normalized, waiting }: SceneDeploy) {
  if (!waiting) return
  await registerNativeGeometries(collectSceneNativeGeometries(normalized))
  await registerNativeMaterials(collectSceneNativeMaterials(normalized))
}

async function registerNativeGeometries(names: unknown[]) {
  const { types, failed } = await loadTypes(names, NATIVE_GEOMETRY_LOADERS, {
    unknown: '[nativeGeometryRegistry] Unknown jsm geometry type, skipped register:',
    broken: '[nativeGeometryRegistry] Register failed, skipped:',
  })
  for (const [name, type] of types) registerGeometry(name, type)
  return { registered: [...types.keys()], failed }
}

async function registerNativeMaterials(names: unknown[]) {
  const { types, failed } = await loadTypes(names, NATIVE_MATERIAL_LOADERS, {
    unknown: '[nativeMaterialRegistry] Unknown jsm material type, skipped:',
    broken: '[nativeMaterialRegistry] Load failed, skipped:',
  })
  return { loaded: [...types.keys()], failed }
}

const collectSceneNativeGeometries = (scene: NormalizedScene) =>
  collect(scene, 'nativeGeometries', 'geometryPreset', NATIVE_GEOMETRY_LOADERS, record => [
    recordOf(applyPrimitiveGeometryDefaults(record).geometry).type,
    record.fallback,
  ])

const collectSceneNativeMaterials = (scene: NormalizedScene) =>
  collect(scene, 'nativeMaterials', 'materialPreset', NATIVE_MATERIAL_LOADERS, ({ material, threeType }) => [
    recordOf(material).type,
    ['Line2', 'LineSegments2'].includes(trimmed(threeType)) && 'LineMaterial',
  ])

function collect(
  { sceneConfig, assetLibrary, objectList }: NormalizedScene,
  extension: string,
  presetKind: string,
  loaders: Loaders,
  typesOf: (record: ObjectRecord) => unknown[],
) {
  const inTree = (record: ObjectRecord): unknown[] => [
    ...typesOf(record),
    ...[record.children, record.subScene].flatMap(recordsOf).flatMap(inTree),
  ]
  const presets = recordsOf(assetLibrary).filter(entry => assetKindOf(entry) === presetKind)
  const used = [...presets, ...objectList].flatMap(inTree).filter(name => loaders.has(trimmed(name)))
  return distinct([...listOf(recordOf(sceneConfig.extensions)[extension]), ...used])
}

async function loadTypes(
  names: unknown[],
  loaders: Loaders,
  complaints: { unknown: string; broken: string },
) {
  const types = new Map<string, unknown>()
  for (const name of distinct(names)) {
    const load = loaders.get(name)
    try {
      if (!load) sceneLogger.warn(`${complaints.unknown} "${name}"`)
      else types.set(name, exportOf(await load(), name))
    } catch (error) {
      // records of that type get their own warning, and the rest of the scene stands
      sceneLogger.warn(`${complaints.broken} "${name}"`, error)
    }
  }
  return { types, failed: distinct(names).filter(name => !types.has(name)) }
}

function exportOf(module: object, name: string): unknown {
  const type = Reflect.get(module, name) ?? Reflect.get(module, 'default')
  if (!type) throw new Error(`Module does not export ${name}`)
  return type
}

const distinct = (names: unknown[]) => [...new Set(names.map(trimmed).filter(Boolean))]
