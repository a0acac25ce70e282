/*
 * Prepares the stage for inspection pictures and turns what it draws into JPEG data. The raster
 * size follows the camera's aspect, and an overview replaces the camera's pose and lens with one
 * that fits all objects. A capture draws the stage as it stands and takes its labels from the
 * sample, so both must belong to the same moment.
 */
import { Box3, Vector3 } from 'three'
import { radians } from '#director-document/math/rotations'
import { vector } from '#director-document/math/vectors'
import { boxOf } from '#renderer/director/stage/boxes'
import type { DirectorStage } from '#renderer/director/stage/stage-types'
import type { InspectionSample } from './sample.ts'

export type InspectionFrame = { time: number; mimeType: 'image/jpeg'; data: string }

const overviews = { top: vector(0, 1, 0), side: vector(1, 0, 0), front: vector(0, 0, 1) }

/**
 * The longer side gets 640 pixels: an aspect of 2 gives 640 × 320, and 0.5 gives 320 × 640. The
 * pixel ratio of 1 keeps the buffer at that size on dense screens.
 */
export function setInspectionRaster({ renderer, camera: { aspect } }: DirectorStage) {
  renderer.setDrawingBufferSize(
    Math.round(640 * Math.min(1, aspect)),
    Math.round(640 / Math.max(1, aspect)),
    1,
  )
}

/** Shows all objects from one side. */
export function frameOverviewCamera(
  { camera, source, objectOf }: DirectorStage,
  view: keyof typeof overviews,
) {
  const box = new Box3()
  for (const object of source.objectList.flatMap(({ halvixId }) => objectOf(halvixId) ?? []))
    box.union(boxOf(object, true))
  // With nothing to show, a box two metres wide that stands on y = 0 gives the camera something
  // finite to frame.
  if (box.isEmpty()) box.setFromArray([-1, 0, -1, 1, 2, 1])
  const centre = box.getCenter(new Vector3())
  const radius = Math.max(1, box.getSize(new Vector3()).length() / 2)
  // Half of the 40 degree field of view set below, or the horizontal half angle where a narrow
  // picture makes that smaller.
  const halfAngle = Math.min(radians(20), Math.atan(Math.tan(radians(20)) * camera.aspect))
  // The sine puts the whole bounding sphere inside the view cone, with a tenth to spare: radius 1
  // at 20 degrees gives about 3.2.
  const distance = (radius / Math.sin(halfAngle)) * 1.1
  // Looking straight down along y leaves no direction for an upward y, so the top view takes
  // negative z instead. This must be set before lookAt, which reads it.
  camera.up.copy(view === 'top' ? vector(0, 0, -1) : overviews.top)
  camera.position.copy(overviews[view]).multiplyScalar(distance).add(centre)
  camera.lookAt(centre)
  Object.assign(camera, {
    fov: 40,
    near: Math.min(0.1, distance / 100),
    far: Math.max(1000, distance + 2 * radius),
  })
  // Changes to fov, near and far have no effect until the projection matrix is rebuilt.
  camera.updateProjectionMatrix()
}

/** Draws the moment of a sample, each object that shows with its number and name. */
export function captureStageJpeg(
  stage: DirectorStage,
  sample: InspectionSample,
  annotate = true,
): InspectionFrame {
  const drawn = stage.draw()
  const url = (annotate ? labelled(drawn, sample) : drawn).toDataURL('image/jpeg', 0.82)
  return { time: sample.time, mimeType: 'image/jpeg', data: url.slice(url.indexOf(',') + 1) }
}

function labelled(picture: HTMLCanvasElement, { objects }: InspectionSample) {
  const { width, height } = picture
  const pen = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')
  if (!pen) throw new Error('Inspection annotation canvas is unavailable.')
  pen.drawImage(picture, 0, 0)
  pen.font = '12px sans-serif'
  for (const { screenBounds: bounds, screenLabel, name, visibility } of objects) {
    // A fraction of null means unmeasured, and such an object keeps its label; 0 means hidden or
    // out of frame.
    if (!bounds || visibility?.visibleFraction === 0) continue
    const label = `[${screenLabel}] ${name}`
    const wide = Math.min(width - 8, pen.measureText(label).width + 8)
    // Centres the label on the box and keeps it 4 pixels from the sides: bounds 0.4 to 0.6 in 640
    // pixels with a label 100 wide start at 270.
    const x = Math.max(4, Math.min(width - wide - 4, ((bounds.left + bounds.right) * width - wide) / 2))
    const y = Math.max(18, Math.min(height - 4, bounds.top * height))
    pen.fillStyle = 'rgba(0,0,0,0.8)'
    pen.fillRect(x, y - 15, wide, 18)
    pen.fillStyle = '#ffffff'
    pen.fillText(label, x + 4, y - 2, wide - 8)
  }
  return pen.canvas
}
