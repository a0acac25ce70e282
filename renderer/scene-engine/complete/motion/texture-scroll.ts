/*
 * Slides a mesh's texture by setting its offset from the time that has passed. Setup takes a mesh
 * that has a picture and a record that asks for scrolling, and keeps speed, axis and elapsed time
 * in live states, which drop the mesh when it leaves its parent. Each update looks the texture up
 * anew and writes the offset to it.
 */
import { finite, kindKey, numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { BufferGeometry, Mesh, MeshBasicMaterial, Object3D } from 'three'
import { createLiveStates } from './live-states.ts'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    planeScrollMotion: ReturnType<typeof createPlaneScrollManager>
  }
}

type ScrollState = { speed: number; axis: 'x' | 'y'; elapsed: number }

/** At speed 1, in repeats of the picture a second. */
export const SCROLL_RATE = 0.1

const SCROLL_WORDS = new Set(['scrolluv', 'scroll_uv', 'scroll'])

/** Slides the pictures of planes along, to suggest air, water or a belt. */
export function createPlaneScrollManager() {
  const states = createLiveStates<Object3D, ScrollState>()
  return {
    setupPlaneScrollMotion(mesh: Object3D, record: ObjectRecord) {
      // The picture must be on the material by now, because a mesh turned away here is not tried
      // again by the updates.
      if (!pictureOf(mesh) || !isScrollUvRecord(record)) return
      const axis = kindKey(record.scrollAxis ?? record.motionAxis) === 'v' ? 'y' : 'x'
      // A speed of 0, or one that cannot be read, becomes 1.
      const speed = numeric(record.speed ?? recordOf(record.motion).speed) || 1
      states.set(mesh, { speed, axis, elapsed: 0 })
    },
    disposePlaneScrollMotion: states.forget,
    updatePlaneScrollMotion(deltaSeconds: number) {
      if (!((finite(deltaSeconds) ?? 0) > 0)) return
      for (const [mesh, state] of states) {
        const texture = pictureOf(mesh) // it may have got another one
        // A mesh must have its parent before the first update, or it is dropped here. Deleting the
        // current entry does not disturb the iteration of a Map.
        if (!mesh.parent || !texture) {
          states.forget(mesh)
          continue
        }
        state.elapsed += deltaSeconds
        // The remainder keeps the offset below 1, where a repeating picture looks the same. At
        // speed -2, one second gives 0.2, which is written as 0.8 so that the picture moves the
        // other way.
        const offset = (state.elapsed * Math.abs(state.speed) * SCROLL_RATE) % 1
        texture.offset[state.axis] = state.speed < 0 ? 1 - offset : offset
      }
    },
    dispose: states.clear,
  }
}

function isScrollUvRecord(record: ObjectRecord) {
  return kindOf(record) === 'wind' || SCROLL_WORDS.has(kindKey(record.motion))
}

/** For a host's own deployers; the engine's planes have it already. */
export const setupPlaneScrollMotion = (mesh: Object3D, record: ObjectRecord) =>
  completeContext(mesh).planeScrollMotion.setupPlaneScrollMotion(mesh, record)

function pictureOf(object: Object3D) {
  const { material } = object as Mesh<BufferGeometry, MeshBasicMaterial>
  return material?.map
}
