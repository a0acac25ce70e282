/*
 * Times how long a page takes from an empty canvas to its first drawn picture, for the same 200
 * solids built from a document or straight from the library's classes. Both ways give back a
 * renderer, a scene and a camera, so one timing function can drive either, and `window` offers
 * that function to callers outside the module.
 */
import { createJsonScene } from '#renderer/scene-engine'
import * as bare from './bare-library.ts'

declare global {
  interface Window {
    timeFirstPicture: typeof timeFirstPicture
  }
}

const SIZE = { canvasWidth: 320, canvasHeight: 180 }
/**
 * Twenty solids to a row: index 45 is a box at x = 5 * 2 - 20 = -10, y = 2 * 2 - 10 = -6.
 */
const solids = Array.from({ length: 200 }, (_, index) => ({
  objType: index % 2 ? 'box' : 'sphere',
  position: { x: (index % 20) * 2 - 20, y: Math.floor(index / 20) * 2 - 10, z: -20 },
  material: { type: 'standard', color: index * 80_000 },
}))

const WAYS = {
  engine: (canvas: HTMLCanvasElement) =>
    createJsonScene(
      { sceneConfig: { ...SIZE, lights: [{ type: 'ambient' }] }, objectList: solids },
      { canvas },
    ),
  byHand(canvas: HTMLCanvasElement) {
    const renderer = new bare.WebGLRenderer({ canvas, antialias: true })
    renderer.setSize(SIZE.canvasWidth, SIZE.canvasHeight, false)
    const scene = new bare.Scene().add(new bare.AmbientLight())
    for (const { objType, position, material } of solids) {
      const geometry = objType === 'box' ? new bare.BoxGeometry() : new bare.SphereGeometry()
      const mesh = new bare.Mesh(geometry, new bare.MeshStandardMaterial({ color: material.color }))
      mesh.position.copy(position)
      scene.add(mesh)
    }
    const camera = new bare.PerspectiveCamera(60, 16 / 9).translateZ(5)
    return { renderer, scene, camera }
  },
}

async function timeFirstPicture(way: keyof typeof WAYS) {
  const start = performance.now()
  const { renderer, scene, camera } = await WAYS[way](document.createElement('canvas'))
  renderer.render(scene, camera)
  const gl = renderer.getContext()
  gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4)) // waits for the picture
  const time = performance.now() - start
  // Browsers keep a limited number of WebGL contexts alive, so a run gives its own back, after the
  // clock has stopped.
  renderer.forceContextLoss()
  return time
}
window.timeFirstPicture = timeFirstPicture
