/*
 * Works out where the camera stands and how its controls behave, from the size of the content. The
 * document's values are read first and gaps are filled from the options, the extent or fixed
 * numbers. The controls type picks the walking or the orbiting set, and the position is worked out
 * the same way for both.
 */
import type { JsonRecord } from '#contracts/json'
import { finite, kindKey, recordOf, withoutUndefined } from '#renderer/scene-engine/basics/values'
import { readPosition, type Vector } from '#renderer/scene-engine/basics/vectors'
import type { NormalizeOptions } from '#renderer/scene-engine/document/normalize-options'
import type { SceneDocument } from '#renderer/scene-engine/document/scene-document'
import type { SceneExtent } from './scene-extent.ts'

type Sections = { camera: JsonRecord; controls: JsonRecord }

/**
 * The undefined entries still matter: walking goes through these keys, so the two angles are read
 * from the document when given and dropped when not.
 */
const WALKING = {
  moveSpeed: 5,
  eyeHeight: 1.6,
  lookSensitivity: 0.001,
  lookSmoothing: 0,
  lookSmoothTime: 0.06,
  lookPitchLimit: 1.396,
  maxLookDelta: 120,
  minPolarAngle: undefined,
  maxPolarAngle: undefined,
}

/** A camera and controls sized to the content. What the document gives is kept. */
export function buildAutoCameraConfig(
  document: SceneDocument,
  extent: SceneExtent | null,
  options: NormalizeOptions = {},
): Sections {
  const config = recordOf(document.sceneConfig)
  const given = { camera: recordOf(config.camera), controls: recordOf(config.controls) }
  const position = readAxes(given.camera.position, viewpoint(extent, options))
  const { camera, controls } =
    kindKey(given.controls.type) === 'firstperson'
      ? walking(given, options)
      : orbiting(given, extent, options)
  return { camera: { ...camera, position }, controls }
}

function viewpoint(extent: SceneExtent | null, options: NormalizeOptions) {
  // Without content to measure, a fixed viewpoint is used, and the options may replace it.
  if (!extent) return readAxes(options.cameraFallbackPosition, { x: 21, y: 63.8, z: 100.8 })
  const { x, y, z } = extent.center
  // A maxDim of 100 gives a distance of 138 and puts the camera at 113.16, 71.76 and 124.2 from
  // the centre. Small content is seen from a distance of 32.
  const distance = Math.max(extent.maxDim * 1.38, 32)
  return { x: x + 0.82 * distance, y: y + 0.52 * distance, z: z + 0.9 * distance }
}

function walking({ camera, controls }: Sections, options: NormalizeOptions): Sections {
  const numbers = Object.entries(WALKING).map(([key, fallback]) => [key, finite(controls[key]) ?? fallback])
  return {
    camera: {
      fov: finite(camera.fov) ?? finite(options.defaultFov) ?? 70,
      near: finite(camera.near) ?? 0.1,
      far: finite(camera.far) ?? 500,
    },
    controls: {
      type: 'firstPerson',
      ...withoutUndefined(Object.fromEntries(numbers)),
      pointerLock: controls.pointerLock !== false,
      floorSnap: controls.floorSnap !== false,
    },
  }
}

function orbiting(
  { camera, controls }: Sections,
  extent: SceneExtent | null,
  options: NormalizeOptions,
): Sections {
  // Without an extent the size is 0, so the terms below that multiply it drop out.
  const size = extent?.maxDim ?? 0
  const near = finite(camera.near) ?? (extent ? Math.max(size / 15000, 0.038) : 0.048)
  // For a size of 100 this is the largest of 2600, 1080 and 640, so 2600.
  const wantedFar = finite(camera.far) ?? (extent ? Math.max(size * 26, size + 980, 640) : 2500)
  // A far plane that was given is raised as well if it is too close: for a size of 100, a far of
  // 10 becomes 800. The near term keeps the two planes apart.
  const far = Math.max(wantedFar, near * 200, size * 8)
  const minDistance = finite(controls.minDistance) ?? (extent ? Math.max(size / 320, 0.48) : 0.54)
  // Stays at 93 percent of far or less, so zooming out does not clip the target, unless four times
  // minDistance is more. A far of 2600 gives 2418.
  const reach = Math.max(extent ? Math.min(far * 0.93, size * 22 + 820) : 2400, minDistance * 4)
  // A given maxDistance is kept at three times minDistance or more, so 1 beside a minDistance of 2
  // becomes 6. The default polar limit is about 95 degrees, a little below the horizontal.
  return {
    camera: { fov: finite(camera.fov) ?? finite(options.defaultFov) ?? 50, near, far },
    controls: {
      target: readAxes(controls.target, extent?.center ?? { x: 0, y: 14, z: 0 }),
      minDistance,
      maxDistance: Math.max(finite(controls.maxDistance) ?? reach, minDistance * 3),
      listenToKeyEvents: true,
      enableDamping: true,
      dampingFactor: controls.dampingFactor ?? finite(options.orbitDampingFactor) ?? 0.35,
      enableZoom: controls.enableZoom ?? true,
      enablePan: controls.enablePan ?? true,
      autoRotate: options.sceneAutoRotate === true,
      maxPolarAngle: finite(controls.maxPolarAngle) ?? finite(options.orbitMaxPolarAngle) ?? Math.PI / 1.9,
    },
  }
}

/** An axis left blank is one that wasn't given. */
function readAxes(value: unknown, fallback: Vector) {
  // With { x: '', y: 5 } only y is passed on, and x comes from the fallback.
  const given = Object.entries(recordOf(value)).filter(([, axis]) => axis !== '')
  return readPosition(Object.fromEntries(given), fallback)
}
