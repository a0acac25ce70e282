/*
 * Words the prompt that asks an image model to photograph a reference picture from another camera
 * position. Stored settings are parsed first, and the same azimuth, elevation and distance then
 * feed both the prose and the coordinates, so the two descriptions of the camera agree. The angle
 * helpers each return a complete sentence, which the builder sets into its first line. How far the
 * camera goes round also decides what the model is told about hidden surfaces.
 */
import { coordinates, pointAt } from '#renderer/canvas/tools/image-stages/directions'
import {
  lensFocalLengths,
  parseMultiAngleSettings,
  REFERENCE_DISTANCE,
} from '#renderer/canvas/tools/image-stages/angle-settings'

/**
 * Used past 90 degrees to either side, where the camera sees surfaces that the reference doesn't
 * show.
 */
const REAR_VISIBILITY =
  'Reconstruct the surfaces unseen in the reference consistently with it. Identity consistency does not require the face to stay visible: for a person seen from the front, a near-180-degree view shows the back of the head, hair, shoulders and clothing. Do not turn the head toward the new camera, and do not copy facial features or front clothing details onto the back. If the reference shows the back of a person, the reverse view may reveal the front.'
const FRONT_VISIBILITY =
  'Render the requested viewpoint with corresponding changes to visible surfaces, occlusion and background perspective.'
const LENSES = { standard: 'standard lens', wide: 'wide-angle lens without fisheye distortion' }

/**
 * Takes the settings as stored, in whatever form, and relies on parseMultiAngleSettings for usable
 * values. The text spells out 4.8 while the factor divides by REFERENCE_DISTANCE, so the two have
 * to change together.
 */
export function buildCameraAnglePrompt(stored: unknown) {
  const settings = parseMultiAngleSettings(stored)
  const { azimuth, elevation, distance, lens } = settings
  return [
    `Photograph the scene in reference image {{ref 1}} from a NEW CAMERA POSITION. ${horizontal(azimuth)} ${vertical(elevation)} Move only the camera; keep the subject and scene in their original world orientation.`,
    `Use the reference image as the coordinate basis: +X points to its right edge, +Y points up, +Z points toward the original camera. The subject center is (0, 0, 0), the original camera is (0, 0, 4.8), and the new camera is ${coordinates(pointAt(settings, distance))}, looking at (0, 0, 0).`,
    `Camera distance: ${distance.toFixed(1)} normalized units, where the reference distance is 4.8; use ${(distance / REFERENCE_DISTANCE).toFixed(2)} times the reference camera-to-subject distance. Use a ${lensFocalLengths[lens]}mm equivalent ${LENSES[lens]}.`,
    `Preserve the same subjects, identities, number, clothing, hairstyles, colors, materials and visual style. ${Math.abs(azimuth) > 90 ? REAR_VISIBILITY : FRONT_VISIBILITY} Update the background perspective for the new camera position. Do not mirror the image, swap anatomical left and right, or use a flat perspective warp instead of a new viewpoint. Output one finished image without added cameras, guides or text labels.`,
  ].join('\n')
}

function horizontal(azimuth: number) {
  // A negative azimuth goes left: -30 puts the camera on the LEFT side with its lens aimed RIGHT.
  const [side, other] = azimuth < 0 ? ['LEFT', 'RIGHT'] : ['RIGHT', 'LEFT']
  const degrees = Math.abs(azimuth)
  if (degrees === 0) return 'Keep the camera on the original horizontal viewing axis.'
  // Has to come before the rear case, which would otherwise catch 180 and name a side. -180 ends
  // here too, as only the absolute value is compared.
  if (degrees === 180)
    return 'REVERSE VIEW: move the camera 180 degrees around the subject to the exact opposite side of the original camera. Show the surfaces facing away from the reference camera.'
  // Exactly 90 still counts as a side view, just as in the choice of the visibility text. At -135
  // the camera is 45 degrees short of the opposite point on the LEFT. The trip through toFixed and
  // Number drops float residue, so 179.9 gives 0.1.
  if (degrees > 90)
    return `REAR VIEW relative to the reference camera: orbit ${degrees} degrees toward reference-image ${side}, continuing PAST the side view into the rear hemisphere. The camera is ${Number((180 - degrees).toFixed(3))} degrees short of the exact opposite viewpoint, on its ${side} side, looking back toward the subject center. Reveal the surfaces hidden from the reference camera instead of repeating its front or side view.`
  return `Move the CAMERA ${degrees} degrees around the subject toward the ${side} edge of the reference image. The camera is physically on the reference-image ${side} side, with its lens aimed ${other} toward the subject center. These are camera positions, not instructions to turn the subject or move it within the frame.`
}

function vertical(elevation: number) {
  // Zero needs its own sentence, since the choice below would call it "below".
  if (!elevation) return 'Keep the original vertical camera angle.'
  const [level, aim] = elevation > 0 ? ['above', 'DOWN'] : ['below', 'UP']
  return `Place the camera ${Math.abs(elevation)} degrees ${level} the original viewing plane, with the lens aimed ${aim} toward the subject center.`
}
