/*
 * Loads an archive that a record refers to and deploys its contents under a group of their own.
 * The load state in the context is checked first, then the archive is parsed, and its entry is
 * either read as native JSON or normalised and deployed record by record. A deeper state travels
 * along in the context, so that archives found inside go through the same checks.
 */
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import { isRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import { createGroupObject } from '#renderer/scene-engine/builders/groups'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import { buildPhasedDeployJobs, runDeployJobsInOrder } from '#renderer/scene-engine/deploy/deploy-jobs'
import { deployCanonicalRecord } from '#renderer/scene-engine/deploy/dispatch'
import { isDeployedLater } from '#renderer/scene-engine/document/compat-payload'
import { normalizeScenePayload } from '#renderer/scene-engine/document/normalize-scene'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { isNativeJsonObject, parseNativeJsonAndAdd } from '#renderer/scene-engine/complete/native/native-json'
import { disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import type { Group, Object3D } from 'three'
import { parseHvzArchiveForScene } from './archive-reader.ts'

/** An archive may hold archives, but not without end, nor itself. */
export type ArchiveLoadState = {
  depth: number
  maxDepth: number
  visitedModelPaths: Set<string>
  strictRecursion: boolean
}

/** Puts an archive's objects into a group at the record's place. Nothing else of the scene changes. */
export async function loadArchiveModel(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  const path = trimmed(record.modelPath)
  if (!path || !parent) return undefined
  const state = loadStateOf(context)
  const { depth, maxDepth, visitedModelPaths, strictRecursion } = state
  // With the default `maxDepth` of 3, archives load at depths 0, 1 and 2, and the next one inside
  // is refused. A path that is already open further up is refused at whatever depth it appears.
  const refusal =
    depth >= maxDepth
      ? `[archive] maxArchiveDepth reached (${maxDepth}): ${path}`
      : visitedModelPaths.has(path) && `[archive] recursive archive reference detected: ${path}`
  if (refusal && strictRecursion) throw new Error(refusal)
  if (refusal) return sceneLogger.warn(refusal)
  // A new set is made instead of adding to the old one, so a path counts only for what lies inside
  // it. Two neighbouring records may therefore load the same archive.
  const inner = { ...state, depth: depth + 1, visitedModelPaths: new Set([...visitedModelPaths, path]) }
  return deployArchive(record, parent, { ...context, __archiveLoadState: inner })
}

async function deployArchive(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  const { missingAssetPolicy, onWarning, runtimeContext } = context
  const archive = await parseHvzArchiveForScene(String(record.modelPath), { missingAssetPolicy, onWarning })
  // The scene may have been disposed while the archive was loading. Then its addresses are
  // released at once and no group is made.
  if (runtimeContext.disposed) return archive.dispose()
  const group = createGroupObject({ ...record, name: record.name || 'archive-model' }, parent)
  // From here on the addresses are tied to the group. This comes before the deployment, so they
  // are already in hand when that fails.
  completeContext(runtimeContext).archiveUrls.hold(group, archive.dispose)
  try {
    // The await is needed: without it a failed deployment would slip past the catch, and the
    // half-filled group would remain.
    await deployEntry(archive.payload, archive.entryKind, group, context)
    return group
  } catch (error) {
    disposeObjectTree(group)
    throw error
  }
}

async function deployEntry(entry: unknown, entryKind: string, group: Group, context: DeployContext) {
  if (isNativeJsonObject(entry)) return parseNativeJsonAndAdd(entry, group)
  // A single object is wrapped into a scene with a list of one, so that both kinds of entry take
  // the same way below.
  const isObject = entryKind === 'object' && isRecord(entry)
  const scene = normalizeScenePayload(isObject ? { objectList: [entry] } : entry)
  completeContext(context.runtimeContext).assetRegistry.registerAssetLibrary(scene.assetLibrary)
  // The archive's own settings replace those of the outer scene for its records. The runtime
  // context and the load state are kept from the outer context, so nested archives go on counting.
  const inner: DeployContext = {
    ...context,
    ...{ sceneJsonRoot: scene.compatPayload, jsonData: scene.compatPayload },
    ...{ worldInfo: scene.worldInfo, sceneConfig: scene.sceneConfig },
    defaultModelTemplate: scene.defaultModelTemplate,
  }
  // Records marked for later deployment are left out here and do not appear in the group.
  const records = scene.objectList.filter(record => !isDeployedLater(record))
  await runDeployJobsInOrder(
    buildPhasedDeployJobs(records, record => deployCanonicalRecord(group, record, inner)),
  )
}

/** A caller may have put limits of its own into the context. */
function loadStateOf({ __archiveLoadState: given }: DeployContext): ArchiveLoadState {
  const {
    depth = 0,
    maxDepth = 3,
    visitedModelPaths,
    strictRecursion,
  } = recordOf(given) as Partial<ArchiveLoadState>
  return {
    ...{ depth, maxDepth },
    visitedModelPaths: visitedModelPaths ?? new Set(),
    strictRecursion: strictRecursion === true,
  }
}
