/*
 * Animates clouds of points on the processor, by rewriting their positions or the values of their
 * material. Setup turns the motions of a record into functions that hold their starting values,
 * and keeps them for each cloud beside its elapsed time. Every update adds the step to that time
 * and hands the total to each function, so that a frame is worked out from the start and not from
 * the frame before. A cloud needs a parent by the time of the next update, or its state is
 * dropped.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { finite, kindKey, numeric, recordOf } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { createLiveStates } from '#renderer/scene-engine/complete/motion/live-states'
import { SCROLL_RATE } from '#renderer/scene-engine/complete/motion/texture-scroll'
import { namedPictureOf } from '#renderer/scene-engine/complete/shapes/named-pictures'
import type { BufferAttribute, BufferGeometry, Points, PointsMaterial } from 'three'
import {
  halfExtentsOf,
  isDrift,
  normalizeMotionList,
  resolveDriftDirection,
  type MotionEntry,
} from './particle-motions.ts'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    pointsMotion: ReturnType<typeof createPointsMotionManager>
  }
}

type Cloud = Points<BufferGeometry, PointsMaterial>
type Motion = (elapsedSeconds: number) => void

const DEFAULT_LEAST_OPACITY = 0.35

/** Moves the points of clouds that are drawn without a compute pass. */
export function createPointsMotionManager() {
  const states = createLiveStates<Cloud, { motions: Motion[]; elapsed: number }>()
  return {
    setupPointsMotion(points: Cloud, record: ObjectRecord) {
      // Forgetting first means that a record without motions stops the cloud, and that a new setup
      // counts from 0.
      states.forget(points)
      const motions = motionsOf(points, record)
      if (motions.length > 0) states.set(points, { motions, elapsed: 0 })
    },
    disposePointsMotion: states.forget,
    updatePointsMotion(deltaSeconds: number) {
      // Steps of zero, below zero or not a number are passed over; a NaN added to `elapsed` would
      // stay there for good.
      if (!((finite(deltaSeconds) ?? 0) > 0)) return
      for (const [points, state] of states) {
        state.elapsed += deltaSeconds
        // A cloud taken out of its parent loses its state and needs a new setup when it comes
        // back.
        if (points.parent) for (const move of state.motions) move(state.elapsed)
        else states.forget(points)
      }
    },
    dispose: states.clear,
  }
}

/** At most one of each kind. */
function motionsOf(points: Cloud, record: ObjectRecord) {
  const entries = normalizeMotionList(record.motion)
  const drift = entries.findLast(isDrift)
  const twinkle = entries.findLast(({ type }) => type === 'twinkle')
  const scroll = entries.find(({ type }) => type === 'scrolluv' || type === 'scroll_uv')
  // Only warns: the scroll is still set up and waits for a map.
  if (scroll && !points.material.map && !namedPictureOf(recordOf(record.material)).textureUrl)
    sceneLogger.warn('[setupPointsMotion] scrollUv requires material.map:', record.name ?? points.name)
  return [
    drift &&
      driftOf(
        points,
        drift,
        record,
        entries.some(({ type }) => type === 'drift' || type === 'twinkle'),
      ),
    twinkle && twinkleOf(points.material, twinkle),
    scroll && scrollOf(points, finite(scroll.speed) ?? finite(record.speed) ?? 1),
  ].filter(motion => motion !== undefined)
}

/**
 * Points get phases of their own when `isScattered`, which motionsOf sets if there is a "drift" or
 * "twinkle" entry. A lone "rise" or "fall" moves the whole cloud as one.
 */
function driftOf(points: Cloud, entry: MotionEntry, record: ObjectRecord, isScattered: boolean): Motion {
  const attribute = points.geometry.getAttribute('position') as BufferAttribute
  // This is the geometry's own array, overwritten in each frame; `start` is the copy from which
  // every frame is reckoned.
  const positions = attribute.array
  const start = positions.slice()
  const phases = Float32Array.from({ length: attribute.count }, () =>
    isScattered ? Math.random() * 2 * Math.PI : 0,
  )
  const { x, y, z } = resolveDriftDirection(entry)
  const speed = finite(entry.speed) ?? 1
  const half = halfExtentsOf(record)
  // every point runs through a band around its start, as long as the box is in that direction
  const length = Math.max(0.001, 2 * (Math.abs(x) * half.x + Math.abs(y) * half.y + Math.abs(z) * half.z))
  // The least length of 0.001 above keeps this from dividing by zero when the box is flat in the
  // direction of travel.
  const perLength = 1 / length
  const wraps = entry.wrap !== false
  points.frustumCulled = false // its bounds are those of the start
  return elapsed => {
    const travelled = elapsed * speed
    for (let point = 0, at = 0; point < phases.length; point++, at += 3) {
      let offset = travelled + phases[point]!
      // Brings the offset into the range from -length / 2 up to length / 2. With length 100, an
      // offset of 130 lies in the second band and becomes 130 - 150 = -20; floor makes this hold
      // for negative speeds too. Without wrapping the points go on without end.
      if (wraps) offset -= (Math.floor(offset * perLength) + 0.5) * length
      positions[at] = start[at]! + x * offset
      positions[at + 1] = start[at + 1]! + y * offset
      positions[at + 2] = start[at + 2]! + z * offset
    }
    // Without this the changed positions are not sent to the graphics card again.
    attribute.needsUpdate = true
  }
}

function twinkleOf(material: PointsMaterial, entry: MotionEntry): Motion {
  const property = kindKey(entry.mode) === 'size' ? 'size' : 'opacity'
  // Read once at setup, before the motion begins to overwrite it.
  const own = material[property]
  const least =
    property === 'size'
      ? (numeric(entry.minSize) ?? own / 2)
      : (numeric(entry.minOpacity) ?? DEFAULT_LEAST_OPACITY)
  const most = numeric(property === 'size' ? entry.maxSize : entry.maxOpacity) ?? own
  const [speed, phase] = [finite(entry.speed) ?? 2, finite(entry.phase) ?? 0]
  // Without it the material would not blend, and a changing opacity would not show as see-through.
  material.transparent = true
  // Swings between both ends: from 0.35 to 1 it stands at 0.675 when the sine is 0. The material
  // is shared by the cloud, so its points twinkle together.
  return elapsed =>
    void (material[property] = least + ((most - least) / 2) * (1 + Math.sin(elapsed * speed + phase)))
}

/** The picture may still be on its way. */
function scrollOf({ material }: Cloud, given: number): Motion {
  const speed = given > 0 ? given : 1
  return elapsed => {
    // The map is looked up in each frame because it can be set after the setup. The remainder
    // keeps the offset small, and on a repeating texture a whole turn shows the same picture.
    if (material.map) material.map.offset.x = (elapsed * speed * SCROLL_RATE) % 1
  }
}
