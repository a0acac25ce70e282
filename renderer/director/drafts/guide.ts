/*
 * Answers a model's request for guidance with JSON: units, limits, the list of topics and the
 * advice for one topic. Sample calls are built from the scene passed in, so they name a subject
 * that exists there. The same text serves two entry points. `named` and `call` translate tool
 * names for the canvas, and everything that mentions a translatable tool should go through them.
 */
import { z } from 'zod'
import type { DirectorToolName } from '#contracts/agent/director-tools'
import type { JsonRecord } from '#contracts/json'
import { selectionIdOf } from '#director-document/edits/objects'
import { vector } from '#director-document/math/vectors'
import { MOST_PLAN_FRAMES, MOST_TRACK_FRAMES } from '#director-document/schema/plan'
import { isMannequin, MOST_OBJECTS, type DirectorScene } from '#director-document/schema/scene'

/**
 * These names are also the keys of `topics` in `directorGuideFor`. A topic added here needs an
 * entry there, or indexing that table no longer type-checks.
 */
export const guideRequestSchema = z.strictObject({
  topic: z.enum(['overview', 'vehicle', 'furniture', 'architecture', 'camera-motion', 'troubleshooting']),
})

/** Who asks: the assistant about its draft, or an agent about the node. */
type EntryPoint = 'draft' | 'canvas'

/**
 * Draft tool names mapped to their canvas counterparts. `named` and `call` accept these keys
 * alone, so a tool must be listed here before a sample call can use it. `satisfies` checks the
 * keys against the real tool names and still keeps the exact keys for `keyof typeof`.
 */
const nodeFunctions = {
  buildStageAsset: 'buildDirectorAsset',
  addStageAsset: 'addDirectorAsset',
  createStageAssembly: 'createDirectorAssembly',
  editDocument: 'editDirector',
  planCameraMove: 'planDirectorCameraMove',
  inspectTrajectory: 'inspectDirectorTrajectory',
  reportDirectorLimitation: 'reportDirectorLimitation',
} satisfies Partial<Record<DirectorToolName, string>>

/** Methods for a model, with calls that it can make as they stand. */
export function directorGuideFor(
  { topic }: z.infer<typeof guideRequestSchema>,
  scene?: DirectorScene,
  entryPoint: EntryPoint = 'draft',
): JsonRecord {
  const onCanvas = entryPoint === 'canvas'
  // `buildStageAsset` stays as it is for a draft and becomes `node:buildDirectorAsset` on the
  // canvas.
  const named = (tool: keyof typeof nodeFunctions) => (onCanvas ? `node:${nodeFunctions[tool]}` : tool)
  // Only the tool name is translated. Parameters pass through unchanged, so a parameter that
  // differs between the entry points must be chosen by the caller, as the architecture topic does
  // with `id` and `presetId`.
  const call = (tool: keyof typeof nodeFunctions, parameters: JsonRecord) => ({
    tool: named(tool),
    parameters,
  })

  // Without a scene the guide still works: the list is empty, and the sample calls carry a
  // placeholder.
  const objects = scene?.objectList ?? []
  // The first two mannequins in list order. The second may be undefined, and then the
  // over-the-shoulder sample is left out.
  const [actor, partner] = objects.filter(isMannequin)
  // A mannequin is preferred as the subject. A stage with props alone offers its first object, and
  // an empty one leaves this undefined.
  const subject = actor ?? objects[0]
  // The placeholder is an instruction and not an ID. It tells the model to add a subject and read
  // its ID before making the call, and `subjectAvailable` in the camera topic says which case
  // applies.
  const subjectObjectId = subject
    ? selectionIdOf(subject)
    : '<read a real object or assembly ID after adding a subject>'
  // `more` is spread last, so a sample can override the four seconds or the subject.
  const move = (kind: string, more: JsonRecord) =>
    call('planCameraMove', { kind, subjectObjectId, duration: 4, ...more })

  // The whole table is built on each call, though one entry is returned, so each entry must cope
  // with an empty scene. Numbers in the prose repeat the proportions and must change with them: a
  // wheelbase of 2.6 puts the wheels at Z ±1.3, half of it each way. The furniture calls place one
  // bar and three stools, at X -1, 0 and 1, all at Z 0.85 in front of the counter.
  const topics = {
    overview: {
      workflow: [
        'Read the current state and its stable IDs.',
        'Query a guide before an unfamiliar task.',
        'Use a deterministic template or procedure.',
        'After the final edit, inspect real images and computed facts.',
        'Correct the problems that tools report before saving. Report the limit when a result cannot be verified.',
      ],
    },
    vehicle: {
      procedure: call('buildStageAsset', { kind: 'car', position: vector(), scale: 1 }),
      proportions: {
        width: 2,
        length: 4.23,
        bodyWidth: 1.8,
        bodyLength: 4.2,
        height: 1.545,
        wheelRadius: 0.35,
        wheelbase: 2.6,
      },
      method: [
        'The long axis is Z, with the front at +Z.',
        'The four wheels sit symmetrically at X ±0.9 and Z ±1.3, with their bottoms on Y = 0.',
        'The returned assetId controls the whole car. Keep the assembly intact while moving, copying or animating it.',
      ],
      customBuild: `For another vehicle, create ungrouped parts with ${named('editDocument')}, then group them with ${named('createStageAssembly')}, using the exact part IDs and a chosen rotation origin.`,
    },
    furniture: {
      proportions: { barHeight: 1.14, seatHeight: 0.86, seatToCounterGap: 0.28 },
      procedures: [
        call('buildStageAsset', { kind: 'bar', position: vector() }),
        ...[-1, 0, 1].map(x => call('buildStageAsset', { kind: 'barstool', position: vector(x, 0, 0.85) })),
      ],
      method: [
        'Make one assembly for each independent item of furniture.',
        'All template supports reach Y = 0. On a raised floor, translate Y by its height.',
        'Keep seating in front of the counter. Inspect from the real camera and from a side view.',
      ],
    },
    architecture: {
      procedures: ['door', 'stairs', 'platform'].map(id =>
        call('addStageAsset', { kind: 'prop', [onCanvas ? 'id' : 'presetId']: id }),
      ),
      method: [
        'Prefer the measured doorway and step presets to custom walls.',
        'A doorway is two jambs and a lintel, with an empty opening.',
        'Check the lowest support against the requested floor, and inspect entrances from both sides.',
      ],
    },
    'camera-motion': {
      subjectAvailable: subject !== undefined,
      procedures: [
        move('push', { startShotPresetId: 'frontWide' }),
        move('pull', { distance: 3 }),
        move('orbit', { angleDegrees: 180, startShotPresetId: 'frontWide' }),
        move('truck', { distance: 2 }),
        move('rise', { distance: 2 }),
        move('follow', { riseMeters: 1.5 }),
        move('pan', { angleDegrees: 45 }),
        ...(partner
          ? [move('follow', { lookAtObjectId: partner.halvixId, startShotPresetId: 'overShoulder' })]
          : []),
        call('inspectTrajectory', {}),
      ],
      method: [
        'A static shot preset computes its framing from the subject.',
        'A camera move needs a trajectory and an explicit subject.',
        'Two opposite orbit end points would interpolate through the subject, so orbits are sampled procedures.',
        'Smooth easing per segment stops at every key, so a continuous path is baked into linear frames.',
        'Inspect the whole path for subject visibility and camera intersections.',
      ],
      terms: {
        push: 'The camera moves toward the subject, which keeps its place.',
        pull: 'The camera moves away from the subject.',
        orbit: 'The camera travels along an arc around the subject while looking at it.',
        follow: 'Position and look-at are bound relative to the subject.',
        rise: 'The camera goes higher and keeps the same framing.',
      },
    },
    troubleshooting: {
      corrections: [
        'Out of frame: reframe, widen the shot or repair the path.',
        'Occluded: find the real blocking object before raising the camera or moving an object that the user allowed to move.',
        'Floating: compare the lowest rendered point with the support surface.',
        'Intersections: tell joined parts of one asset from unrelated objects.',
        'A failure that repeats unchanged needs a different method. If it stays unresolved, state the specific limit and offer a manual edit, a narrower request or another model.',
        onCanvas
          ? `Call ${named('reportDirectorLimitation')} to read the current saved state; earlier successful steps stay committed. Explain exactly which steps were saved and which failed, then offer a revised request, manual editing or another text model.`
          : 'Call reportDirectorLimitation with the specific reason. It puts the private draft back as it was at the start of the turn and stops further edits. Offer a revised request, manual editing or another text model.',
      ],
    },
  }
  // The topic's fields are spread last and would replace a shared field of the same name, so no
  // entry may use `units`, `constraints` or `topics` as a key. The full list of topics goes along
  // so that the model can ask for another one.
  return {
    units: { position: 'meters', rotation: 'radians', cameraInputRotation: 'degrees' },
    constraints: {
      objects: MOST_OBJECTS,
      trackFrames: MOST_TRACK_FRAMES,
      planFrames: MOST_PLAN_FRAMES,
      cameraFrames: MOST_TRACK_FRAMES,
    },
    topics: guideRequestSchema.shape.topic.options,
    ...topics[topic],
  }
}
