/*
 * Measures one moment of a stage that the caller has already posed. measureSceneObjects refreshes
 * the matrices and gives the basic entries; objects with visible geometry become bodies, and the
 * visibility masks, screen bounds, contacts and pair tests all work from those. Assemblies are
 * measured a second time as wholes, from the meshes of their parts. One intersector serves the
 * whole sample. The "checks" mode skips limbs, distances and pairs whose boxes are apart.
 */
import { Vector3, type Box3, type Mesh, type Object3D } from 'three'
import type { Box, ScreenRectangle } from '#director-document/camera/frame-box'
import { listAssemblies } from '#director-document/edits/assemblies'
import { copyVector, distance } from '#director-document/math/vectors'
import { mannequinJoints, type MannequinJoint } from '#director-document/schema/mannequin'
import { isMannequin, type DirectorScene, type SceneObject } from '#director-document/schema/scene'
import { DEFAULT_GROUND_HEIGHT, type StageSettings } from '#director-document/schema/stage'
import { isFinite } from '#renderer/director/stage/boxes'
import type { DirectorStage } from '#renderer/director/stage/stage-types'
import { boxGap, createBvhIntersector, type BvhIntersector, type MeshPairReport } from './intersector.ts'
import {
  measureSceneObjects,
  screenBoundsOfBox,
  shareInFrame,
  visibleMeshesOf,
  worldPositionOf,
  type MeasuredObject,
  type MeasureMode,
} from './measure-objects.ts'
import { measureIdMaskVisibility, unmeasuredVisibility, type VisibilityMeasurement } from './visibility.ts'

export type InspectionSample = Awaited<ReturnType<typeof inspectStageSample>>

/** Of an object or a prop, the fields that are read here; a model is told more. */
export type SampleEntry = MeasuredObject & { pixelVisible: boolean | null } & Partial<{
    objectIds: string[]
    screenLabel: string
    screenBounds: ScreenRectangle | null
    bounds: Box
    groundGap: number | null
    visibility: VisibilityMeasurement
  }>

/**
 * An empty set of subjects measures nobody's visibility, which differs from leaving the set out.
 */
export type SampleOptions = {
  settings?: StageSettings
  signal?: AbortSignal
  /** Whose visibility is measured; without it, everybody's. */
  subjects?: Set<string>
  mode?: MeasureMode
}

/** An object that shows something. */
type Body = { id: string; record: SceneObject; meshes: Mesh[]; box: Box3 }

const ID_MASK = 'object-id-depth-mask-at-inspection-resolution'
/**
 * In metres. It decides which targets a hand or foot is measured against, and which pairs with
 * separate boxes still get an exact surface distance.
 */
const NEARBY = 0.03
/** Above the hips of a child whose feet are on the floor, in metres: chairs are made for grown-ups. */
const HIGHEST_SEAT = 0.25
/** All pairs of 200 objects would be megabytes for a model to read. */
const MOST_DISTANCES = 60

/** Measures the moment that the caller has set: what is seen, what hides it, and what touches or crosses what. */
export async function inspectStageSample(
  stage: DirectorStage,
  scene: DirectorScene,
  time: number,
  { settings = {}, signal, subjects, mode = 'full' }: SampleOptions = {},
) {
  const { camera } = stage
  // Comes first, because the boxes and projections below rely on the matrices that it updates.
  const measured = measureSceneObjects(stage, scene, time, mode)
  const intersector = createBvhIntersector()
  const bodies = scene.objectList.flatMap((record): Body[] => {
    const meshes = visibleMeshesOf(stage.objectOf(record.halvixId))
    const box = intersector.box(meshes)
    // Hidden, missing or empty objects, and those with a box that is not finite, never become
    // bodies, so no later step has to guard against them.
    return box.isEmpty() || !isFinite(box) ? [] : [{ id: record.halvixId, record, meshes, box }]
  })
  // Only parts that are bodies lend their meshes, so a prop whose parts are all hidden has an
  // empty list and an empty box.
  const props = listAssemblies(scene.objectList).map(prop => ({
    ...prop,
    meshes: bodies.filter(({ record }) => record.assembly?.id === prop.id).flatMap(({ meshes }) => meshes),
  }))
  const asked = ({ id }: { id: string }) => subjects?.has(id) ?? true
  // Two passes, one after the other: a prop shares its meshes with its parts, and a mesh can wear
  // just one mask number at a time. Within the prop pass, parts of one prop do not count as hiding
  // each other.
  const seen = new Map([
    ...(await measureIdMaskVisibility(stage, bodies.filter(asked), signal)),
    ...(await measureIdMaskVisibility(stage, props.filter(asked), signal)),
  ])
  // Undefined stands for no ground, and makes each groundGap null. A height of 0 is kept as a real
  // height.
  const groundHeight =
    settings.groundVisible === false ? undefined : (settings.groundHeight ?? DEFAULT_GROUND_HEIGHT)

  function inPicture(id: string, box: Box3) {
    // An id that was not asked for has no entry, and its unknown status becomes a pixelVisible of
    // null rather than false.
    const visibility = seen.get(id) ?? unmeasuredVisibility()
    const screenBounds = screenBoundsOfBox(box, camera)
    return {
      inFrame: shareInFrame(screenBounds),
      pixelVisible: visibility.status === 'unknown' ? null : visibility.visiblePixels > 0,
      screenBounds,
      ...(!box.isEmpty() && {
        dimensions: copyVector(box.getSize(new Vector3())),
        bounds: { min: copyVector(box.min), max: copyVector(box.max) },
        groundGap: groundHeight === undefined ? null : box.min.y - groundHeight,
      }),
      visibility,
    }
  }

  const objects = measured.objects.map((entry, index): SampleEntry => {
    const body = bodies.find(({ id }) => id === entry.objectId)
    // An object that the stage has but that shows nothing is certainly not visible; for one that
    // the stage lacks, the answer stays null.
    if (!body) return { ...entry, visible: false, inFrame: 0, pixelVisible: entry.available ? false : null }
    const { record, box } = body
    // The label is the place in the scene's list, so numbers stay the same when other objects are
    // hidden. The empty contacts are overwritten by limbsOf for a mannequin in full mode.
    const more = {
      ...(record.assembly && { assemblyId: record.assembly.id, assemblyName: record.assembly.name }),
      screenLabel: String(index + 1),
      center: copyVector(centreOf(box)),
      distanceFromCamera: centreOf(box).distanceTo(camera.position),
      contacts: [],
      ...(mode === 'full' &&
        isMannequin(record) &&
        limbsOf(
          stage.objectOf(body.id)!,
          bodies.filter(other => other !== body),
          intersector,
        )),
    }
    // The order matters: the inFrame of the picture, which respects the near plane, replaces the
    // rounded one in the entry.
    return { ...entry, ...inPicture(body.id, box), ...more }
  })
  const assemblies = props.map(({ id, name, objectIds, meshes }): SampleEntry => ({
    objectId: id,
    name,
    type: 'assembly',
    objectIds,
    available: true,
    ...inPicture(id, intersector.box(meshes)),
  }))
  // The highest point of the other body's box is taken as the surface that a mannequin may sink
  // into.
  const pairs = pairsOf(bodies, intersector, mode, (actor, other) =>
    sinksInto(stage.objectOf(actor.id)!, other.box.max.y),
  )

  // Parts of an assembly are left out of visibilityObservations, where the assembly speaks for
  // them. The conclusive flag holds only if each tested pair had closed volumes and no
  // undetermined penetration, and is true when no pair was tested.
  return {
    ...measured,
    visibilityCoverage: ID_MASK,
    objects,
    assemblies,
    visibilityObservations: observe([
      ...objects.filter((_, index) => !scene.objectList[index]!.assembly),
      ...assemblies,
    ]),
    ...pairs,
    cameraInside: bodies
      .filter(({ meshes }) => meshes.some(mesh => intersector.inside(mesh, camera.position)))
      .map(({ id }) => id),
    groundHeight,
    analysisCoverage: {
      visibility: ID_MASK,
      intersections: 'triangle-BVH-surface-crossing-and-closed-volume-parity',
      distances:
        'distances[] measures whole-object meshes. Named hand/foot surface distances are in objects[].contacts[].partSurfaceDistance, with contactCoverage describing which targets were measured.',
      negativeIntersectionsConclusive: pairs.intersections.every(
        ({ closedVolumes, penetrationUndetermined }) => closedVolumes && !penetrationUndetermined,
      ),
    },
  }
}

const centreOf = (box: Box3) => box.getCenter(new Vector3())

/**
 * An entry out of frame has a pixelVisible of false but no status of "measured", so it appears in
 * none of the three lists.
 */
function observe(entries: SampleEntry[]) {
  const idsWith = (wanted: boolean | null) =>
    entries.filter(({ pixelVisible }) => pixelVisible === wanted).map(({ objectId }) => objectId)
  return {
    fullyOccluded: entries.flatMap(({ objectId, name, visibility }) =>
      visibility?.status === 'measured' && !visibility.visiblePixels
        ? [{ objectId, name, occluders: visibility.occluders }]
        : [],
    ),
    pixelVisible: idsWith(true),
    unknown: idsWith(null),
  }
}

function pairsOf(
  bodies: Body[],
  intersector: BvhIntersector,
  mode: MeasureMode,
  restsOn: (actor: Body, other: Body) => boolean,
) {
  // True when b is a mannequin that rests on a; callers try both directions.
  const carries = (a: Body, b: Body) => isMannequin(b.record) && restsOn(b, a)
  const pairs: { a: Body; b: Body; gap: number; joined: boolean; report?: MeshPairReport }[] = []
  for (const [index, a] of bodies.entries()) {
    // Starting after the current index compares each pair once and no body with itself.
    for (const b of bodies.slice(index + 1)) {
      const gap = boxGap(a.box, b.box)
      // The check for undefined keeps two objects without an assembly from counting as joined.
      const joined = a.record.assembly !== undefined && a.record.assembly.id === b.record.assembly?.id
      // Triangles are compared only where boxes leave no gap. Parts of one assembly are expected
      // to meet, so they are never tested and carry no report.
      if (!gap && !joined) pairs.push({ a, b, gap, joined, report: intersector.pair(a.meshes, b.meshes) })
      else if (mode === 'full') pairs.push({ a, b, gap, joined })
    }
  }
  const listed = mode === 'full' ? pairs : []
  // Sorting a copy picks the closest pairs, while the filter below keeps them in scene order. 200
  // objects make 19,900 pairs, of which 60 are listed and the rest counted as omitted.
  const nearest = new Set(listed.toSorted((one, other) => one.gap - other.gap).slice(0, MOST_DISTANCES))
  return {
    distances: listed
      .filter(pair => nearest.has(pair))
      .map(({ a, b, gap, joined, report }) => {
        // Reuses the report of an overlapping pair, and measures a close one now. For others this
        // is false, and spreading it adds no fields.
        const near = report ?? (gap <= NEARBY && !joined && intersector.pair(a.meshes, b.meshes))
        return {
          objectIds: [a.id, b.id],
          centerDistance: centreOf(a.box).distanceTo(centreOf(b.box)),
          boundsGap: gap,
          ...(near && { surfaceDistance: near.surfaceDistance, touching: near.touching }),
        }
      }),
    distancesOmitted: listed.length - nearest.size,
    intersections: pairs.flatMap(({ a, b, report }) =>
      report
        ? [
            {
              objectIds: [a.id, b.id],
              boundsOverlap: true,
              ...report,
              ...(report.confirmed && (carries(a, b) || carries(b, a)) && { carries: true }),
            },
          ]
        : [],
    ),
  }
}

/** Bodies are hard here, and sink into what they sit, lie or stand on. */
function sinksInto(mannequin: Object3D, top: number) {
  // Joints are found by node name, and a missing one throws here.
  const at = (joint: MannequinJoint) => worldPositionOf(mannequin.getObjectByName(joint)!)
  // A limb counts as level when it drops by less than half its length, which is a slope under 30
  // degrees: a thigh of 0.4 m may drop by just under 0.2 m.
  const isLevel = (one: MannequinJoint, other: MannequinJoint) =>
    Math.abs(at(one).y - at(other).y) < distance(at(one), at(other)) / 2
  // One level thigh is enough for sitting, and a level trunk covers lying down.
  const sits = isLevel('leftHip', 'leftKnee') || isLevel('rightHip', 'rightKnee') || isLevel('hips', 'neck')
  // With hips at 0.5 m, a seated mannequin may sink into things up to 0.75 m high. A standing one
  // may sink only into what ends at or below its lower ankle.
  return top <= (sits ? at('hips').y + HIGHEST_SEAT : Math.min(at('leftAnkle').y, at('rightAnkle').y))
}

/** A mannequin's joints, and what its hands and feet are near. */
function limbsOf(mannequin: Object3D, others: Body[], intersector: BvhIntersector) {
  const jointOf = (name: string) => mannequin.getObjectByName(name)!
  const contacts = ['leftWrist', 'rightWrist', 'leftAnkle', 'rightAnkle'].flatMap(joint => {
    // The meshes below a wrist or ankle stand for the whole hand or foot; a joint without visible
    // meshes gives no contacts.
    const meshes = visibleMeshesOf(jointOf(joint))
    if (!meshes.length) return []
    const box = intersector.box(meshes)
    const reach = box.clone().expandByScalar(NEARBY)
    const nearby = others.filter(other => other.box.intersectsBox(reach))
    // The filter makes a new array, so sorting it leaves the caller's list in order. Mannequins
    // are left out of this fallback and are measured only when near.
    const props = others
      .filter(({ record }) => !isMannequin(record))
      .sort((a, b) => boxGap(a.box, box) - boxGap(b.box, box))
    return (nearby.length ? nearby : props.slice(0, 1)).map(target => {
      const { surfaceDistance, touching, confirmed, penetrationUndetermined, closedVolumes } =
        intersector.pair(meshes, target.meshes)
      return {
        joint,
        objectId: target.id,
        jointToSurfaceDistance: intersector.pointDistance(
          target.meshes,
          jointOf(joint).getWorldPosition(new Vector3()),
        ),
        partSurfaceDistance: surfaceDistance,
        touching,
        penetrating: confirmed,
        penetrationUndetermined,
        method: 'joint-subtree-rendered-triangle-BVH',
        closedVolumes,
        limitation:
          'The named joint subtree defines the measured hand/foot geometry. Touching uses a 5 mm surface-distance tolerance; penetrationUndetermined flags unresolved boundary overlap. Joint-pivot distance is reported separately.',
      }
    })
  })
  // Positions are in world space, but each rotation is local to the joint's parent.
  return {
    joints: Object.fromEntries(
      mannequinJoints.map(name => [
        name,
        { position: worldPositionOf(jointOf(name)), rotation: copyVector(jointOf(name).rotation) },
      ]),
    ),
    contacts,
    contactCoverage:
      'All targets within 30 mm of each hand/foot bounding box, or one nearest-bounds prop when none are nearby. Measurements refer to the named joint subtree. Distant mannequins and other targets are omitted.',
  }
}
