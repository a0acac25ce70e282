import {
  BackSide,
  BoxGeometry,
  BufferGeometry,
  CylinderGeometry,
  Group,
  LineBasicMaterial,
  LineLoop,
  LineSegments,
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  PlaneGeometry,
  Scene,
  Vector3,
  type Texture,
} from 'three'
import { lensFocalLengths, REFERENCE_DISTANCE, type ImageMultiAngleSettings } from './angle-settings.ts'
import { pointAt, radians } from './directions.ts'
import { BACK, BLANK, floorGrid, pictureSides, ring, screenPlace, uncovered } from './stage-parts.ts'

const GUIDE = '#94a3b8'
const LENS = '#38bdf8'
const corners = [
  [-1, -1],
  [1, -1],
  [1, 1],
  [-1, 1],
] as const

/** A picture in space with a new camera around it: seen from outside, or through that camera. */
export function createAngleScene() {
  const overview = new PerspectiveCamera(42, 1, 0.1, 100)
  overview.position.set(7.4, 5.4, 10.2)
  let backedOff = REFERENCE_DISTANCE
  const lens = new PerspectiveCamera(50, 1, 0.05, 100)

  const { picture, face } = picturePlane()
  const grid = floorGrid(2, 16, [GUIDE, GUIDE], 0.15).translateY(-1.6)
  const rings = new Group().add(ring(1, 0.003, GUIDE, 0.55).rotateX(Math.PI / 2), ring(1, 0.002, GUIDE, 0.2))
  const frustum = new LineSegments(
    new BufferGeometry(),
    new LineBasicMaterial({ color: LENS, transparent: true, opacity: 0.28 }),
  )
  frustum.frustumCulled = false
  const rig = new Group().add(cameraModel(), frustum)
  const guides = new Group().add(grid, rings, rig)

  return {
    scene: new Scene().add(picture, guides),
    overview,
    show(texture?: Texture<HTMLImageElement>) {
      Object.assign(face, { map: texture ?? null, needsUpdate: true })
      face.color.set(texture ? '#ffffff' : BLANK)
      picture.scale.set(...(texture ? pictureSides(texture, 2.7) : ([2.7, 1.8] as const)), 1)
    },
    /** Sets the scene up for a frame, and gives what to draw it with and where its handle and labels lie. */
    arrange(settings: ImageMultiAngleSettings, aspect: number) {
      const { distance, viewMode } = settings
      const far = Math.max(REFERENCE_DISTANCE, distance)
      overview.position.multiplyScalar(far / backedOff) // it keeps a far camera in view
      backedOff = far
      overview.aspect = lens.aspect = aspect
      overview.updateProjectionMatrix()
      overview.updateMatrixWorld()

      lens.position.copy(pointAt(settings, distance))
      lens.lookAt(0, 0, 0)
      lens.setFocalLength(lensFocalLengths[settings.lens])
      rig.position.copy(lens.position)
      rig.quaternion.copy(lens.quaternion)
      frustum.geometry.setFromPoints(frustumLines(lens, distance))
      rings.scale.setScalar(distance)
      grid.scale.setScalar(distance + 0.6)
      guides.visible = viewMode === 'orbit'
      if (!guides.visible) return { camera: lens }

      const outside = distance + 0.25
      const labels = [
        { text: '原始机位 · 0°', x: 0, z: REFERENCE_DISTANCE },
        { text: '后方 · 180°', x: 0, z: -outside },
        { text: '原图左 · −90°', x: -outside, z: 0 },
        { text: '原图右 · 90°', x: outside, z: 0 },
      ].map(({ text, x, z }) => ({ text, place: screenPlace({ x, y: -0.3, z }, overview) }))
      const handle = screenPlace(lens.position, overview)
      return { camera: overview, handle, labels: uncovered(labels, [handle]) }
    },
  }
}

function picturePlane() {
  const face = new MeshBasicMaterial()
  const edge = new BufferGeometry().setFromPoints(corners.map(([x, y]) => new Vector3(x * 0.505, y * 0.505)))
  const picture = new Group().add(
    new Mesh(new PlaneGeometry(), face),
    new Mesh(new PlaneGeometry(), new MeshBasicMaterial({ color: BACK, side: BackSide })),
    new LineLoop(edge, new LineBasicMaterial({ color: BACK })),
  )
  return { picture, face }
}

/** It looks along −Z, as cameras do. */
function cameraModel() {
  const part = (geometry: BufferGeometry, color: string) =>
    new Mesh(geometry, new MeshBasicMaterial({ color }))
  const model = new Group().add(
    part(new BoxGeometry(0.48, 0.34, 0.28), '#0284c7'),
    part(new CylinderGeometry(0.12, 0.16, 0.24, 24).rotateX(Math.PI / 2).translate(0, 0, -0.23), LENS),
    part(new BoxGeometry(0.18, 0.09, 0.16).translate(-0.06, 0.21, 0), '#0369a1'),
  )
  model.scale.setScalar(1.4)
  return model
}

/** The edges of what a camera sees, up to the subject, as pairs of points. */
function frustumLines({ fov, aspect }: PerspectiveCamera, distance: number) {
  const slope = Math.tan(radians(fov / 2))
  const [near, far] = [0.18, distance].map(depth =>
    corners.map(([x, y]) => new Vector3(x * slope * aspect, y * slope, -1).multiplyScalar(depth)),
  ) as [Vector3[], Vector3[]]
  return corners.flatMap((_, at) => {
    const next = (at + 1) % 4
    return [near[at]!, far[at]!, near[at]!, near[next]!, far[at]!, far[next]!]
  })
}
