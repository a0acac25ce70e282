/*
 * Chooses who builds a particle emitter. A registered deployer is asked first, then the provider
 * named in the record, and then the core emitter, which tries the graphics card if asked to and
 * otherwise makes moving points. The fallback to points works on a new record, while the graphics
 * card's way fills in the document's own.
 */
import { isRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { finite, kindKey, overlay, recordOf, withoutUndefined } from '#renderer/scene-engine/basics/values'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { deployByRegisteredDeployer } from '#renderer/scene-engine/domains/deployers'
import { Vector3, type Object3D } from 'three'
import { createGpuParticleEmitter } from './gpu-emitter.ts'
import { DEFAULT_PARTICLE_SPEED, hasMotionValue } from './particle-motions.ts'
import { createPointsObject } from './points.ts'

/** Gives the emitter's object, or nothing. */
export type ParticleEmitterProvider = (
  record: ObjectRecord,
  parent: Object3D,
  context: DeployContext,
) => Object3D | null | undefined

const DEFAULT_COUNT = 1000
const DEFAULT_MATERIAL = {
  ...{ color: '#ffffff', size: 2, transparent: true, opacity: 0.85, blending: 'additive', depthWrite: false },
}

/**
 * One map for the whole module, so a provider serves each scene that uses it. Keys are in
 * `kindKey` form.
 */
const particleEmitterProviders = new Map<string, ParticleEmitterProvider>()

/** Lets a host bring emitters, which records name in `provider`. */
export function registerParticleEmitterProvider(name: string, provider: ParticleEmitterProvider) {
  // A blank name is ignored, and a second provider of the same name replaces the first. One
  // registered as 'core' or 'default' is never asked, since those names go straight to the core
  // emitter.
  if (kindKey(name)) particleEmitterProviders.set(kindKey(name), provider)
}

/** The row for emitters: a host's deployer comes first. */
export const deployEmitterRecord = (record: ObjectRecord, parent: Object3D, context: DeployContext) =>
  deployByRegisteredDeployer(record, parent, context) || deployParticleEmitter(record, parent, context)

function deployParticleEmitter(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  if (!isRecord(record) || !parent) return null
  const name = kindKey(record.provider ?? record.particleProvider)
  if (!['', 'core', 'default'].includes(name)) {
    const provider = particleEmitterProviders.get(name)
    // A registered provider has the last word: if it gives nothing, the result is null and the
    // core emitter isn't tried.
    if (provider) return provider(record, parent, context) ?? null
    sceneLogger.warn(`[particleEmitter] provider "${name}" not registered, falling back to core`)
  }
  return deployCoreParticleEmitter(record, parent, context)
}

/**
 * Anything but 'gpuCompute', in whatever case, means the CPU.
 */
const requestedParticleSimulation = ({ simulation }: ObjectRecord) =>
  kindKey(simulation) === 'gpucompute' ? 'gpuCompute' : 'cpu'

function deployCoreParticleEmitter(
  record: ObjectRecord,
  parent: Object3D,
  { renderer }: Partial<DeployContext>,
) {
  if (requestedParticleSimulation(record) === 'gpuCompute') {
    const emitter = createGpuParticleEmitter(record, parent, renderer)
    // Nothing here means no renderer or a failed start; the two are told apart only for the
    // warning.
    if (emitter) return emitter
    const problem = renderer ? 'init failed' : 'unavailable in this environment'
    sceneLogger.warn(
      `[particleEmitter] ${renderer ? '' : 'simulation='}gpuCompute ${problem}, fell back to cpu`,
    )
  }
  return createPointsObject(buildCpuEmitterRecord(record), parent) ?? null
}

function buildCpuEmitterRecord(record: ObjectRecord): ObjectRecord {
  const { width, height, depth } = recordOf(record.geometry)
  const requestedSimulation = requestedParticleSimulation(record)
  // A shallow copy, so the document still says what it asked for, and `userData` records both the
  // requested and the actual simulation. A material given by the record is taken whole: the
  // default material fills no gaps in it.
  return {
    ...record,
    objType: 'points',
    name: record.name ?? 'particle-emitter',
    count: finite(record.count) ?? DEFAULT_COUNT,
    bounds: record.bounds ?? withoutUndefined({ width, height, depth }),
    material: isRecord(record.material) ? { ...record.material } : { ...DEFAULT_MATERIAL },
    motion: hasMotionValue(record.motion) ? record.motion : defaultDriftOf(record),
    userData: overlay(record.userData, { particleEmitter: { simulation: 'cpu', requestedSimulation } }),
  }
}

function defaultDriftOf(record: ObjectRecord) {
  const emitter = recordOf(record.emitter)
  const { x, y, z } = recordOf(emitter.velocity ?? record.velocity)
  // A missing y is 1, so an emitter that says nothing rises at speed 1, and `{ x: 3 }` means (3,
  // 1, 0).
  const velocity = new Vector3(finite(x) ?? 0, finite(y) ?? 1, finite(z) ?? 0)
  const length = velocity.length()
  // An explicit speed beats the velocity's length. The default speed is left for a velocity of
  // exactly zero.
  const speed = finite(emitter.speed) ?? finite(record.speed) ?? (length || DEFAULT_PARTICLE_SPEED)
  // The length was taken beforehand because dividing changes the vector in place. A velocity near
  // zero has no direction, so it points up instead of giving NaN.
  const direction = length > 1e-6 ? { ...velocity.divideScalar(length) } : { x: 0, y: 1, z: 0 }
  return { type: 'drift', speed, direction, wrap: emitter.wrap !== false }
}
