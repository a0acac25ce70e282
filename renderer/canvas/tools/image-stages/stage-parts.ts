import { GridHelper, Mesh, MeshBasicMaterial, TorusGeometry, Vector3, type Camera, type Texture } from 'three'
import { OrbitControls } from 'three/addons/controls/OrbitControls.js'

type Point = { x: number; y: number; z: number }

/** Where something of the scene lies in its viewport, as a style. */
export type ScreenPlace = { left: string; top: string; visibility?: 'hidden' }
export type StageLabel = { text: string; place: ScreenPlace }

export const BLANK = '#cbd5e1'
export const BACK = '#64748b'

export function screenPlace(point: Point, camera: Camera): ScreenPlace {
  const { x, y, z } = new Vector3().copy(point).project(camera)
  return {
    left: `${(x + 1) * 50}%`,
    top: `${(1 - y) * 50}%`,
    ...(Math.abs(z) > 1 && { visibility: 'hidden' }),
  }
}

/** The labels that no handle lies on. */
export const uncovered = (labels: readonly StageLabel[], handles: readonly ScreenPlace[]) =>
  labels.filter(({ place }) =>
    handles.every(handle => {
      const [across, down] = [handle.left, handle.top].map(parseFloat) as [number, number]
      return Math.abs(across - parseFloat(place.left)) > 15 || Math.abs(down - parseFloat(place.top)) > 8
    }),
  )

/** The sides of a picture whose longer one is that long. */
export function pictureSides(texture: Texture<HTMLImageElement>, longer: number) {
  const aspect = texture.image.naturalWidth / texture.image.naturalHeight
  return [longer * Math.min(1, aspect), longer / Math.max(1, aspect)] as const
}

/** In the plane of the picture. */
export const ring = (radius: number, tube: number, color: string, opacity: number) =>
  new Mesh(
    new TorusGeometry(radius, tube, 8, 96),
    new MeshBasicMaterial({ color, opacity, transparent: true }),
  )

export function floorGrid(size: number, divisions: number, colors: [string, string], opacity: number) {
  const grid = new GridHelper(size, divisions, ...colors)
  Object.assign(grid.material, { transparent: true, opacity })
  return grid
}

/** Lets the user walk around the scene, between two distances and short of its poles. */
export function orbitAround(camera: Camera, [minDistance, maxDistance]: [number, number], pole: number) {
  const limits = { minDistance, maxDistance, minPolarAngle: pole, maxPolarAngle: Math.PI - pole }
  return Object.assign(new OrbitControls(camera), limits, { enablePan: false })
}
