/*
 * Measures how meshes stand to each other in world space: the distance of their surfaces, whether
 * these cross, and how deep one mesh reaches into another. A box and a triangle tree are made for
 * each mesh on first use, from vertices already in world coordinates, so trees can be compared
 * under the identity matrix. `pair` goes from the nearest pair of meshes to the farthest and asks
 * `depthBetween` where the boxes meet. What lies inside is told by counting ray hits, for closed
 * meshes only.
 */
import {
  Box3,
  BufferAttribute,
  BufferGeometry,
  DoubleSide,
  Line3,
  Matrix4,
  Ray,
  Vector3,
  type Mesh,
  type Triangle,
} from 'three'
import { MeshBVH, type ExtendedTriangle } from 'three-mesh-bvh'

export type BvhIntersector = ReturnType<typeof createBvhIntersector>
export type MeshPairReport = ReturnType<BvhIntersector['pair']>

/** In metres. */
const SAME_POINT = 1e-5
/**
 * In metres too: surfaces up to 5 mm apart count as touching, as long as no penetration is
 * confirmed.
 */
const TOUCHING = 0.005
/** Runs along no edge of an upright box. */
const PROBE_DIRECTION = new Vector3(1, 0.371, 0.179).normalize()
const IDENTITY = new Matrix4()
const SOLIDS = /^(Box|Sphere|Cylinder|Cone|Capsule|Torus)Geometry$/

/** Measures meshes where they stand. It holds only plain memory, and is good until one of them moves. */
export function createBvhIntersector() {
  const box = perMesh(mesh => new Box3().setFromPoints(worldVertices(mesh)))
  const tree = perMesh(worldTree)
  const distanceTo = (mesh: Mesh, point: Vector3) =>
    tree(mesh).closestPointToPoint(point)?.distance ?? Infinity

  /** How far along a ray it passes through the surface. A hit on an edge counts once. */
  function hits(mesh: Mesh, ray: Ray, far = Infinity) {
    const found = tree(mesh)
      .raycast(ray, DoubleSide, 1e-6, far)
      .map(({ distance }) => distance)
    // Triangles that share an edge can both report one passage, which would turn an odd count even
    // in `inside`. Sorted distances of 1, 1.000004 and 2 leave 1 and 2.
    const kept: number[] = []
    for (const distance of found.sort((a, b) => a - b))
      if (distance - (kept.at(-1) ?? -Infinity) > SAME_POINT) kept.push(distance)
    return kept
  }

  // A ray from inside a closed surface leaves it an odd number of times: once from a sphere's
  // centre, but twice or not at all from outside. The box test comes first and spares most rays.
  const inside = (mesh: Mesh, point: Vector3) =>
    box(mesh).containsPoint(point) &&
    isClosedVolumeMesh(mesh) &&
    hits(mesh, new Ray(point, PROBE_DIRECTION)).length % 2 === 1

  /** The middles of the pieces into which a surface cuts the edges of a mesh. */
  function* edgePieces(mesh: Mesh, surface: Mesh) {
    // The index is there even if the mesh had none, because building the tree adds one.
    const { index, attributes } = tree(mesh).geometry
    const corner = (n: number) => new Vector3().fromBufferAttribute(attributes.position!, index!.getX(n))
    for (let n = 0; n < index!.count; n++) {
      // Each three indices form a triangle, so the third corner goes back two to close it: 0-1,
      // 1-2, 2-0.
      const [start, end] = [corner(n), corner(n % 3 === 2 ? n - 2 : n + 1)]
      const length = start.distanceTo(end)
      if (length < 1e-9) continue
      // This turns `end` into the direction, which is why the length is taken before. Edges of no
      // length are skipped, having no direction.
      const ray = new Ray(start, end.sub(start).normalize())
      // An edge of length 10 that is cut at 3 and 7 gives the middles 1.5, 5 and 8.5.
      const cuts = [0, ...hits(surface, ray, length), length]
      for (let piece = 1; piece < cuts.length; piece++)
        yield ray.at((cuts[piece - 1]! + cuts[piece]!) / 2, new Vector3())
    }
  }

  function intrusion(inner: Mesh, outer: Mesh, crossed: boolean) {
    const vertices = worldVertices(inner)
    // Keeps at most 16 vertices: with 100 of them the step is 7, which leaves 15.
    const every = Math.max(1, Math.ceil(vertices.length / 16))
    const probes = [
      interiorPoint(inner),
      ...vertices.filter((_, n) => n % every === 0),
      ...(crossed ? edgePieces(inner, outer) : []),
    ]
    // The deepest probe found inside counts, measured to the nearest point of the outer surface.
    // Since only these probes are tried, the true depth may be greater.
    return probes.reduce(
      (depth, point) => (inside(outer, point) ? Math.max(depth, distanceTo(outer, point)) : depth),
      0,
    )
  }

  function depthBetween(a: Mesh, b: Mesh, crossed: boolean) {
    if (!isClosedVolumeMesh(a) || !isClosedVolumeMesh(b)) return 0
    // The centre of the boxes' overlap is one more probe; it counts only if it lies inside both
    // meshes.
    const middle = box(a).clone().intersect(box(b)).getCenter(new Vector3())
    const atMiddle =
      inside(a, middle) && inside(b, middle) ? Math.min(distanceTo(a, middle), distanceTo(b, middle)) : 0
    return Math.max(atMiddle, intrusion(a, b, crossed), intrusion(b, a, crossed))
  }

  function pair(these: Mesh[], those: Mesh[]) {
    let [surfaceDistance, detectedDepth, surfaceIntersection, surfaceCrossing] = [Infinity, 0, false, false]
    // the nearest first, so that most of the others can be passed over
    const pairs = these.flatMap(a => those.map(b => ({ a, b, gap: boxGap(box(a), box(b)) })))
    for (const { a, b, gap } of pairs.sort((one, other) => one.gap - other.gap)) {
      // No surface distance is smaller than the gap between the boxes. With 0.3 found, a gap of
      // 0.4 ends the search, as all later gaps are at least as large. Overlapping boxes have gap 0
      // and are never cut off here.
      if (gap > surfaceDistance) break
      const { geometry } = tree(b)
      const meet = !gap && tree(a).intersectsGeometry(geometry, IDENTITY)
      if (meet) surfaceDistance = 0
      else if (surfaceDistance)
        surfaceDistance = Math.min(
          surfaceDistance,
          tree(a).closestPointToGeometry(geometry, IDENTITY)?.distance ?? Infinity,
        )
      // Boxes that are apart rule out both a crossing and an intrusion, so only the distance was
      // needed.
      if (gap) continue
      const crossed = meet && tree(a).bvhcast(tree(b), IDENTITY, { intersectsTriangles: trianglesCross })
      surfaceIntersection ||= meet
      surfaceCrossing ||= crossed
      detectedDepth = Math.max(detectedDepth, depthBetween(a, b, crossed))
    }
    // Surfaces may meet without crossing, as when faces lie on each other. That alone confirms
    // nothing and is reported as undetermined.
    const confirmed = surfaceCrossing || detectedDepth > SAME_POINT
    return {
      surfaceDistance,
      surfaceIntersection,
      surfaceCrossing,
      confirmed,
      detectedDepth,
      touching: surfaceDistance <= TOUCHING && !confirmed,
      closedVolumes: [...these, ...those].every(isClosedVolumeMesh),
      penetrationUndetermined: surfaceIntersection && !confirmed,
      method: 'world-triangle-BVH-crossing-and-closed-volume-parity',
    }
  }

  return {
    inside,
    pair,
    box: (meshes: Mesh[]) => meshes.reduce((all, mesh) => all.union(box(mesh)), new Box3()),
    // A mesh whose box is already farther than the best distance is passed over. Without meshes
    // the result is Infinity.
    pointDistance: (meshes: Mesh[], point: Vector3) =>
      meshes.reduce(
        (best, mesh) =>
          box(mesh).distanceToPoint(point) > best ? best : Math.min(best, distanceTo(mesh, point)),
        Infinity,
      ),
  }
}

/** Only of such a mesh can it be told what lies inside. */
function isClosedVolumeMesh({ matrixWorld, geometry }: Mesh) {
  // A mesh flattened by a scale of zero has no volume, whatever its geometry says.
  if (Math.abs(matrixWorld.determinant()) < 1e-12) return false
  if (geometry.userData.directorClosedVolume) return true
  const {
    openEnded,
    arc = Infinity,
    phiLength = Infinity,
    thetaLength = Infinity,
    thetaStart = 0,
  } = parametersOf(geometry)
  const around = Math.min(arc, phiLength) >= 2 * Math.PI - 1e-6
  return (
    SOLIDS.test(geometry.type) && !openEnded && around && thetaLength >= Math.PI - 1e-6 && thetaStart <= 1e-6
  )
}

/** 0 when they overlap. */
export function boxGap(a: Box3, b: Box3) {
  // Boxes that are 3 apart in x and 4 in z, and overlap in y, have a gap of 5.
  const apart = (axis: 'x' | 'y' | 'z') => Math.max(0, a.min[axis] - b.max[axis], b.min[axis] - a.max[axis])
  return Math.hypot(apart('x'), apart('y'), apart('z'))
}

const parametersOf = (geometry: BufferGeometry) =>
  (geometry as { parameters?: Partial<Record<string, number>> }).parameters ?? {}

function perMesh<Value>(make: (mesh: Mesh) => Value) {
  const known = new Map<Mesh, Value>()
  return (mesh: Mesh) => known.get(mesh) ?? known.set(mesh, make(mesh)).get(mesh)!
}

/**
 * `getVertexPosition` includes morphs and skinning, so a posed body is measured in its pose. The
 * world matrix must be up to date beforehand.
 */
const worldVertices = (mesh: Mesh) =>
  Array.from({ length: mesh.geometry.attributes.position?.count ?? 0 }, (_, n) =>
    mesh.getVertexPosition(n, new Vector3()).applyMatrix4(mesh.matrixWorld),
  )

function worldTree(mesh: Mesh) {
  // in single precision, faces that lie on each other would cross
  const points = new Float64Array(worldVertices(mesh).flatMap(point => point.toArray()))
  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(points as never, 3))
  // Cloned, because building the tree reorders the index in place, and the mesh that is drawn must
  // keep its own.
  geometry.setIndex(mesh.geometry.index?.clone() ?? null)
  return (geometry.boundsTree = new MeshBVH(geometry))
}

function interiorPoint({ geometry, matrixWorld }: Mesh) {
  // A torus has its origin in the hole, so the point moves out to the middle of the tube: (2, 0,
  // 0) for a radius of 2. A point stored with the geometry takes precedence.
  const point = new Vector3(
    geometry.type === 'TorusGeometry' ? (parametersOf(geometry).radius ?? 1) : 0,
    0,
    0,
  )
  return point
    .copy((geometry.userData.directorInteriorPoint as Vector3 | undefined) ?? point)
    .applyMatrix4(matrixWorld)
}

/** Through each other's interior: lying flat on each other, or meeting at an edge, is only touching. */
function trianglesCross(a: ExtendedTriangle, b: ExtendedTriangle) {
  // Nearly parallel faces, whose normals differ by less than about 0.01 degrees, count as lying on
  // each other.
  if (Math.abs(a.getNormal(new Vector3()).dot(b.getNormal(new Vector3()))) > 1 - 1e-8) return false
  const cut = new Line3()
  if (!a.intersectsTriangle(b, cut) || cut.distanceSq() < 1e-12) return false
  const middle = cut.getCenter(new Vector3())
  // On an edge or a corner one barycentric share is 0, so the middle of the cut must have all
  // three shares above zero, in both triangles.
  const holds = (triangle: Triangle) =>
    triangle
      .getBarycoord(middle, new Vector3())
      ?.toArray()
      .every(share => share > 1e-7) === true
  return holds(a) && holds(b)
}
