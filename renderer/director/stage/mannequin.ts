/*
 * Builds a mannequin from the shape table as nested groups, with meshes hung on the joints that
 * are visible. Body proportions scale pivots and meshes but never the groups, so a joint's scale
 * isn't passed on to its children. Tubes are made on first use and shared, while each mannequin
 * has a material of its own.
 */
import {
  BufferGeometry,
  Float32BufferAttribute,
  Group,
  Mesh,
  MeshStandardMaterial,
  SphereGeometry,
  Vector3,
} from 'three'
import { mannequinBodyTypes, type BodyType, type MannequinJoint } from '#director-document/schema/mannequin'
import { mannequinShape, type Ring } from './mannequin-shape.ts'

const SIDES = 16

/** One of each for all mannequins: a crowd's own ones took seconds to build and to hand to the graphics card. */
const tubes = new Map<Ring[], BufferGeometry>()
const noseShape = new SphereGeometry(0.026, 12, 8)

/** A tree of sixteen groups named after the joints. A hidden joint keeps its group, so that poses still find it. */
export function buildMannequinMesh(
  halvixId: string,
  color = '#c7a77b',
  hiddenParts: MannequinJoint[] = [],
  bodyType: BodyType = 'standard',
) {
  const { length, girth, head } = mannequinBodyTypes[bodyType]
  const root = Object.assign(new Group(), { name: `mannequin:${halvixId}`, userData: { halvixId } })
  const material = new MeshStandardMaterial({ color, roughness: 0.75 })
  const meshOf = (geometry: BufferGeometry) =>
    Object.assign(new Mesh(geometry, material), { castShadow: true, receiveShadow: true })

  for (const { joint, parent, pivot, rings } of mannequinShape) {
    // Works only because the table lists parents first.
    const holder = parent ? root.getObjectByName(parent)! : root
    // A hidden joint hides everything below it: without the elbow, the wrist gets no mesh either.
    const group = Object.assign(new Group(), {
      name: joint,
      visible: holder.visible && !hiddenParts.includes(joint),
    })
    group.position.set(pivot[0] * girth, pivot[1] * length, 0)
    holder.add(group)
    if (!group.visible) continue

    // The key is the ring array itself, not its contents, so the table's arrays must stay the same
    // objects.
    if (!tubes.has(rings)) tubes.set(rings, tubeOf(rings))
    const segment = meshOf(tubes.get(rings)!)
    segment.scale.set(girth, length, girth)
    group.add(segment)
    if (joint !== 'head') continue
    segment.scale.setScalar(head)
    const nose = meshOf(noseShape)
    // Offset and size follow the head's factor, which keeps the nose on the face.
    nose.position.set(0, 0.055, 0.09).multiplyScalar(head)
    nose.scale.set(0.7, 0.8, 1.2).multiplyScalar(head)
    group.add(nose)
  }
  return root
}

/** Closed at both ends, and marked so: what lies inside it can be told. */
function tubeOf(rings: Ring[]) {
  const sides = [...Array(SIDES).keys()]
  const centreOf = ([height, , , forward = 0]: Ring) => new Vector3(0, height, forward)
  const points = rings.flatMap(([height, across, deep, forward = 0]) =>
    sides.flatMap(side => {
      const angle = (2 * Math.PI * side) / SIDES
      return [across * Math.cos(angle), height, deep * Math.sin(angle) + forward]
    }),
  )
  // The two end centres follow all ring points: five rings fill 0 to 79, so these are 80 and 81.
  const [last, bottom, top] = [rings.length - 1, rings.length * SIDES, rings.length * SIDES + 1]
  points.push(...centreOf(rings[0]!), ...centreOf(rings[last]!))

  // Side 16 wraps to 0, so the seam shares its points and is shaded smoothly.
  const at = (ring: number, side: number) => ring * SIDES + (side % SIDES)
  // The two ends wind in opposite directions, so that both face outwards.
  const triangles = sides.flatMap(side => [
    bottom,
    at(0, side),
    at(0, side + 1),
    top,
    at(last, side + 1),
    at(last, side),
  ])
  for (let ring = 0; ring < last; ring++) {
    for (const side of sides) {
      const [p, q] = [at(ring, side), at(ring, side + 1)]
      triangles.push(p, p + SIDES, q, q, p + SIDES, q + SIDES)
    }
  }

  const geometry = new BufferGeometry()
    .setAttribute('position', new Float32BufferAttribute(points, 3))
    .setIndex(triangles)
  geometry.computeVertexNormals()
  // Five rings give the centre of the third; six give the point halfway between the third and
  // fourth.
  const middle = centreOf(rings[Math.floor(last / 2)]!).lerp(centreOf(rings[Math.ceil(last / 2)]!), 0.5)
  geometry.userData = { directorClosedVolume: true, directorInteriorPoint: middle }
  return geometry
}
