/*
 * Turns the object records of a normalized document into deploy jobs and runs them, either awaited
 * or in one go. Both entry points get their jobs from jobsOf, which builds one context for the
 * whole deploy and leaves out the records that are deployed later. The awaited path also hands
 * jobsOf a list, in which the promises of pictures collect while the jobs run on. That path is
 * done only when those promises have settled too.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { isPending } from '#renderer/scene-engine/basics/pending'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import {
  buildPhasedDeployJobs,
  resolveDeploySchedulerConfig,
  runDeployJobsImmediately,
  runDeployJobsInOrder,
} from '#renderer/scene-engine/deploy/deploy-jobs'
import { deployCanonicalRecord, recordDeployPhase } from '#renderer/scene-engine/deploy/dispatch'
import { resolveObjectLifecycle } from '#renderer/scene-engine/deploy/object-lifecycle'
import { isDeployedLater } from '#renderer/scene-engine/document/compat-payload'
import { idOf } from '#renderer/scene-engine/document/identities'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { createDeployProgressEmitter } from './bus-bridges.ts'
import type { SceneDeploy } from './deploy-scene.ts'
import { LOAD_EVENTS } from './lifecycle-events.ts'

const PICTURE_KINDS = new Set(['plane', 'irregularplane'])

export async function deployAllRecords(deploy: SceneDeploy) {
  const { runtimeContext, normalized } = deploy
  const { _lifecycleBus: bus, _lifecycleBaseCtx: event } = deploy.options
  // Without a base event, or without a handler for progress, no emitter is made, and the optional
  // calls below do nothing.
  const progress =
    event && bus?.has(LOAD_EVENTS.onDeployProgress) ? createDeployProgressEmitter(bus, event) : undefined
  const options = { onProgress: progress?.report }
  const config = resolveDeploySchedulerConfig(normalized.sceneConfig)
  const pictures: Promise<unknown>[] = []
  const jobs = jobsOf(deploy, pictures)
  try {
    // Scheduled mode also needs a scheduler on the runtime context; without one the jobs run in
    // order.
    if (config.mode === 'scheduled' && runtimeContext.deployScheduler)
      await runtimeContext.deployScheduler.runDeployJobsScheduled(jobs, config, options)
    else await runDeployJobsInOrder(jobs, options)
    // This must come after the jobs, because they fill the list while they run. A failed picture
    // doesn't reject here, since its promise got its own catch when it was added.
    await Promise.all(pictures)
    // the last report comes before the load's next event, and leaves no frame request behind
    if (!runtimeContext.disposed) progress?.flush()
  } finally {
    // Runs after a failure as well, so that no pending report outlives the deploy.
    progress?.cancel()
  }
}

export const deployAllRecordsSync = (deploy: SceneDeploy) => runDeployJobsImmediately(jobsOf(deploy))

function buildRecordDeployContext(deploy: SceneDeploy): DeployContext {
  const { target, scene, normalized, options } = deploy
  // The order of the spreads matters: the host's context can replace what stands above it, but
  // neither the runtime context nor, in a deploy that waits, awaitTextDeploy.
  return {
    sceneJsonRoot: normalized.compatPayload,
    jsonData: normalized.compatPayload,
    standardSceneJsonRoot: normalized.payload,
    sourceSceneJsonRoot: normalized.sourcePayload,
    worldInfo: normalized.worldInfo,
    sceneConfig: normalized.sceneConfig,
    defaultModelTemplate: normalized.defaultModelTemplate,
    scene,
    camera: target.camera ?? null,
    renderer: target.renderer ?? null,
    objectLifecycle: resolveObjectLifecycle(options),
    subSceneNormalizePolicy: options.subSceneNormalizePolicy,
    ...options.context,
    ...(deploy.waiting && { awaitTextDeploy: true }),
    runtimeContext: deploy.runtimeContext,
  }
}

/** A plane is built when its picture has arrived. With `pictures`, no other record waits for that. */
function jobsOf(deploy: SceneDeploy, pictures?: Promise<unknown>[]) {
  const { objectList, sceneConfig } = deploy.normalized
  const context = buildRecordDeployContext(deploy)
  const records = objectList.filter(record => !isDeployedLater(record))
  const build = (record: ObjectRecord) => {
    const built = deployCanonicalRecord(deploy.scene, record, context)
    // Only a pending plane is set aside, and only when there is a list. Whatever else was built
    // goes back to the job runner, pending or not.
    if (!pictures || !isPending(built) || !PICTURE_KINDS.has(kindOf(record))) return built
    // Nothing is returned on this path, so the job counts as finished while its picture is still
    // loading. The catch turns a failure into a warning with the record's id, and the other
    // records go on.
    pictures.push(
      built.catch(error => sceneLogger.warn('[deployScheduler] job failed:', idOf(record), error)),
    )
  }
  return buildPhasedDeployJobs(records, build, recordDeployPhase, sceneConfig)
}
