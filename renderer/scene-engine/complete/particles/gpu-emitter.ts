/*
 * Keeps particles in a float texture that a shader steps, and draws them as round points that look
 * up their own texel. `startCompute` fills the texture and tries one step before the record is
 * rewritten or anything joins the scene, so a failure returns undefined and the caller can still
 * choose another way. The manager then advances each registered emitter once per update and gives
 * its material the newest texture. Positions never come back to the CPU.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  clamp,
  finite,
  isPlainRecord,
  numeric,
  overlay,
  recordOf,
  safeEntries,
  trimmed,
} from '#renderer/scene-engine/basics/values'
import { readColor } from '#renderer/scene-engine/builders/colors'
import { addRecordObject, applyRecordPlacement } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { createLiveStates } from '#renderer/scene-engine/complete/motion/live-states'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import {
  BufferAttribute,
  BufferGeometry,
  Color,
  Points,
  ShaderMaterial,
  type Object3D,
  type WebGLRenderer,
} from 'three'
import { GPUComputationRenderer, type Variable } from 'three/addons/misc/GPUComputationRenderer.js'
import { halfExtentsOf, resolveEmitterVelocity } from './particle-motions.ts'
import { MOST_PARTICLES, placeInBox, scatter } from './point-positions.ts'
import { readBlending } from './points.ts'

declare module '#renderer/scene-engine/scope/runtime-context' {
  // This adds only the type of the slot; it creates no manager at run time.
  interface AddedSlots {
    particleGpuCompute: ReturnType<typeof createGpuParticleManager>
  }
}

type Emitter = Points<BufferGeometry, ShaderMaterial>
type EmitterEntry = { runner: GPUComputationRenderer; variable: Variable }

const DEFAULT_COUNT = 1000

/** Each texel is a particle: its place, and 1 if it lives. */
const STEP = `
  uniform float delta;
  uniform vec3 velocity, boundMin, boundMax;
  void main() {
    vec4 particle = texture2D(texturePosition, gl_FragCoord.xy / resolution.xy);
    if (particle.w >= 0.5) {
      vec3 moved = particle.xyz + velocity * delta, extent = boundMax - boundMin;
      // whoever leaves keeps its lead, or all that leave in one frame would go on in one row
      moved = mix(mix(moved, moved + extent, lessThan(moved, boundMin)), moved - extent, greaterThan(moved, boundMax));
      particle.xyz = clamp(moved, boundMin, boundMax);
    }
    gl_FragColor = particle;
  }`

/**
 * With attenuation, size 2 at a distance of 10 gives 2 * 300 / 10 = 60 pixels. Anything nearer
 * than 1 counts as 1, which keeps the division from blowing up at the camera.
 */
const VERTEX = `
  uniform sampler2D texturePosition;
  uniform float size;
  uniform bool sizeAttenuation;
  attribute vec2 reference;
  void main() {
    vec4 seen = modelViewMatrix * vec4(texture2D(texturePosition, reference).xyz, 1.0);
    gl_Position = projectionMatrix * seen;
    gl_PointSize = sizeAttenuation ? size * 300.0 / max(1.0, -seen.z) : size;
  }`

/**
 * The square point is cut to a disc of radius 0.5. It is solid up to 0.35 and then fades, with
 * half the opacity left at 0.425.
 */
const FRAGMENT = `
  uniform vec3 color;
  uniform float opacity;
  void main() {
    float reach = length(gl_PointCoord - 0.5);
    if (reach > 0.5) discard;
    gl_FragColor = vec4(color, opacity * (1.0 - smoothstep(0.35, 0.5, reach)));
    #include <colorspace_fragment>
  }`

export function createGpuParticleManager() {
  const emitters = createLiveStates<Emitter, EmitterEntry>(({ runner }) => runner.dispose())
  return {
    registerEmitter: emitters.set,
    disposeParticleGpuCompute: emitters.forget,
    updateParticleGpuCompute(deltaSeconds: number) {
      // Zero, negative and unreadable times are skipped, so a paused scene costs no compute pass.
      if (!((finite(deltaSeconds) ?? 0) > 0)) return
      for (const [points, { runner, variable }] of emitters) {
        // Points taken out of the scene are dropped at the next update. Putting them back later
        // doesn't by itself make them move again.
        if (!points.parent) {
          emitters.forget(points)
          continue
        }
        variable.material.uniforms.delta!.value = deltaSeconds
        runner.compute()
        // The runner writes to two targets in turn. Without this line the points would stay on one
        // of them and miss every other step.
        points.material.uniforms.texturePosition!.value = runner.getCurrentRenderTarget(variable).texture
      }
    },
    dispose: emitters.clear,
  }
}

/** Particles that only the graphics card moves. Nothing where it can't. */
export function createGpuParticleEmitter(
  record: ObjectRecord,
  parent: Object3D,
  renderer?: WebGLRenderer | null,
) {
  if (!isRecord(record) || !parent || !renderer) return undefined
  const compute = recordOf(record.compute)
  const count = clamp(Math.floor(finite(record.count) ?? DEFAULT_COUNT), 1, MOST_PARTICLES)
  // The texture is the smallest square that holds the count: 1000 particles need a side of 32,
  // with 24 texels to spare.
  const side = Math.ceil(Math.sqrt(count))
  const entry = startCompute(record, count, side, renderer)
  if (!entry) return undefined

  // Two numbers per particle, its column and row, shifted by half a texel to hit the middle. With
  // a side of 32, particle 33 is in column 1 and row 1, so both are 1.5 / 32.
  const references = new Float32Array(count * 2).map((_, index) => {
    const particle = index >> 1
    return ((index % 2 === 0 ? particle % side : Math.floor(particle / side)) + 0.5) / side
  })
  // The zeros in `position` are never read by the vertex shader; they only tell three how many
  // points to draw.
  const geometry = new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(count * 3), 3))
    .setAttribute('reference', new BufferAttribute(references, 2))
  const material = materialOf(recordOf(record.material), entry)
  const points: Emitter = new Points(trackDisposable(geometry), trackDisposable(material))
  points.frustumCulled = false // only the graphics card knows where its particles are
  points.name = String(record.name || 'particle-emitter-gpu')
  // Read before the record's bounds are overwritten below. The half extents are doubled to full
  // sizes.
  const { x, y, z } = halfExtentsOf(record).multiplyScalar(2)
  const particleEmitter = {
    ...{ simulation: 'gpuCompute', requestedSimulation: 'gpuCompute' },
    ...{ textureWidth: side, textureHeight: side },
  }
  // The document's record itself is changed, so `live` and `record` are one object, now with the
  // clamped count and the bounds in use.
  const live = Object.assign(record, {
    ...{ objType: 'particleEmitter', simulation: 'gpuCompute', count, compute },
    bounds: { width: x, height: y, depth: z },
    userData: overlay(record.userData, { particleEmitter }),
  })
  addRecordObject(applyRecordPlacement(points, live), live, parent)
  // Registered only after it has been added, since an update forgets points that have no parent.
  completeContext(parent).particleGpuCompute.registerEmitter(points, entry)
  return points
}

function startCompute(record: ObjectRecord, count: number, side: number, renderer: WebGLRenderer) {
  const { fragmentShader, uniforms } = recordOf(record.compute)
  const runner = trackDisposable(new GPUComputationRenderer(side, side, renderer))
  try {
    const start = runner.createTexture()
    const place = placeInBox(record)
    // The fourth number marks a living particle. Spare texels past the count keep 0 there, and the
    // default step leaves them alone.
    const texels = scatter(count, (into, at) => (place(into, at), void (into[at + 3] = 1)), 4)
    ;(start.image.data as Float32Array).set(texels)
    // A document's shader replaces the default step entirely, wrapping included. The default
    // carries a particle round the box: with bounds of -5 and 5, one that reaches 5.3 goes on at
    // -4.7. One that overshoots by more than a whole box is clamped to the edge.
    const step = trimmed(fragmentShader) ? String(fragmentShader) : STEP
    const variable = runner.addVariable('texturePosition', step, start)
    // A variable sees its previous state only if it depends on itself; this is what declares
    // `texturePosition` in the step. It must be set before `init`.
    runner.setVariableDependencies(variable, [variable])
    const half = halfExtentsOf(record)
    const own = {
      ...{ delta: 0, velocity: resolveEmitterVelocity(record) },
      ...{ boundMin: half.clone().negate(), boundMax: half },
    }
    // The emitter's own values come last, so a document's uniforms can add names but can't replace
    // the time, the velocity or the bounds.
    for (const [name, value] of Object.entries({ ...Object.fromEntries(safeEntries(uniforms)), ...own }))
      variable.material.uniforms[name] = { value: uniformOf(value) }
    // `init` gives null when all is well, and only then is a step tried. An empty string from that
    // step also means success.
    const problem = runner.init() ?? tryStep(runner, renderer)
    if (!problem) return { runner, variable }
    sceneLogger.warn('[particleEmitter] gpuCompute init failed:', problem)
  } catch (error) {
    sceneLogger.warn('[particleEmitter] gpuCompute could not be created:', error)
  }
  // Reached only after a failure, whether reported or thrown; the function then returns undefined.
  runner.dispose()
}

/** No time passes. A shader or a value that the card refuses shows only now, and would then spoil every frame. */
function tryStep(runner: GPUComputationRenderer, renderer: WebGLRenderer) {
  const { debug, shadowMap, xr } = renderer
  const before = [debug.onShaderError, shadowMap.autoUpdate, xr.enabled, renderer.getRenderTarget()] as const
  let problem = ''
  // The fallback text keeps the problem from being empty when the driver has no log, as an empty
  // one would pass for success.
  debug.onShaderError = (gl, program, _vertex, fragment) =>
    void (problem = gl.getShaderInfoLog(fragment) || gl.getProgramInfoLog(program) || 'shader error')
  try {
    runner.compute()
    return problem
  } finally {
    // where a step fails halfway, the library leaves these as they are
    ;[debug.onShaderError, shadowMap.autoUpdate, xr.enabled] = before
    // This also runs when the step throws, before the error reaches the catch in `startCompute`.
    renderer.setRenderTarget(before[3])
  }
}

/** A document writes a vector as a record, maybe without the axes that are 0. */
const uniformOf = (value: unknown) =>
  isPlainRecord(value) && !('r' in value) ? { x: 0, y: 0, z: 0, w: 0, ...value } : value

function materialOf(
  { color, opacity, size, transparent, depthWrite, sizeAttenuation, blending }: JsonRecord,
  { runner, variable }: EmitterEntry,
) {
  // By now `init` has copied the starting places into the target, so the points stand right even
  // before the first update.
  const values = {
    texturePosition: runner.getCurrentRenderTarget(variable).texture,
    color: new Color(readColor(color) ?? '#ffffff'),
    opacity: numeric(opacity) ?? 0.85,
    size: numeric(size) ?? 2,
    sizeAttenuation: sizeAttenuation !== false,
  }
  // Depth writing is off unless asked for, because the soft rim of one disc would otherwise hide
  // the particles behind it.
  return new ShaderMaterial({
    uniforms: Object.fromEntries(Object.entries(values).map(([name, value]) => [name, { value }])),
    vertexShader: VERTEX,
    fragmentShader: FRAGMENT,
    transparent: transparent !== false,
    depthWrite: depthWrite === true,
    blending: readBlending(blending),
  })
}
