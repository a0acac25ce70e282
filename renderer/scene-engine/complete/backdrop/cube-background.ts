/*
 * Builds a cube texture for the background, either from six separate images or from one image that
 * holds all the faces. Without a layout the six addresses go to three.js's own cube loader. With a
 * known layout the single image is loaded and cut into six canvases, in the face order that a cube
 * texture expects. A missing address, a wrong number of them or an unknown layout gives null with
 * a warning, whereas a failed load throws.
 */
import type { JsonRecord } from '#contracts/json'
import { setUpLoader, type LoaderSettings } from '#renderer/scene-engine/complete/assets/loader-settings'
import { kindKey, listOf, trimmed } from '#renderer/scene-engine/basics/values'
import { CubeTexture, CubeTextureLoader, ImageLoader, SRGBColorSpace } from 'three'
import { colorSpaceOf, naming, owned, refuse, resolveBackdropImageUrl } from './backdrop-images.ts'

/** An image as a grid, and the cells, counted along its rows, of the faces +X, -X, +Y, -Y, +Z, -Z. */
type Layout = { columns: number; rows: number; cells: number[] }

/**
 * Cell 6 of four columns is column 2 in row 1, and there lies +X. Cells 1 and 9 stand above and
 * below cell 5, which holds +Z.
 */
const CROSS = { columns: 4, rows: 3, cells: [6, 4, 1, 9, 5, 7] }
const ROW = { columns: 6, rows: 1, cells: [0, 1, 2, 3, 4, 5] }
/**
 * The cell numbers can be shared: with a single column, cell 3 is simply row 3.
 */
const COLUMN = { ...ROW, columns: 1, rows: 6 }

const LAYOUTS = new Map<string, Layout>([
  ['cross-h', CROSS],
  ['cross-horizontal', CROSS],
  ['strip-h', ROW],
  ['strip-horizontal', ROW],
  ['strip-v', COLUMN],
  ['strip-vertical', COLUMN],
])

export async function loadCubeBackground(spec: JsonRecord, settings: LoaderSettings) {
  const name = kindKey(spec.layout) || 'faces'
  if (name === 'faces') return loadFaces(spec, settings)
  if (!trimmed(spec.url)) return refuse('cube single-image layout requires url')
  const layout = LAYOUTS.get(name)
  if (!layout) return refuse(`unsupported cube.layout: ${name}`)
  const url = resolveBackdropImageUrl(spec.url, settings)
  // Only the cross-origin mode is passed on, because the address already has its path prefix and
  // the loader would add it again.
  const loader = setUpLoader(new ImageLoader(settings.loadingManager), { crossOrigin: settings.crossOrigin })
  const texture = new CubeTexture(cutFaces(await naming(url, loader.loadAsync(url)), layout))
  texture.colorSpace = SRGBColorSpace
  // A texture built by hand isn't uploaded until it is flagged; the cube loader does this by
  // itself.
  texture.needsUpdate = true
  return owned(texture)
}

async function loadFaces(spec: JsonRecord, settings: LoaderSettings) {
  // Blank entries are dropped before counting, so six entries with one blank are refused.
  const urls = listOf(spec.urls)
    .map(url => String(url ?? '').trim())
    .filter(Boolean)
  if (urls.length !== 6) return refuse('cube faces require exactly 6 urls')
  const loader = setUpLoader(new CubeTextureLoader(settings.loadingManager), settings)
  const texture = await naming(urls.join(', '), loader.loadAsync(urls))
  texture.colorSpace = colorSpaceOf(spec)
  return owned(texture)
}

function cutFaces(image: HTMLImageElement, { columns, rows, cells }: Layout) {
  const width = image.width / columns
  const height = image.height / rows
  return cells.map(cell => {
    const face = document.createElement('canvas')
    // A canvas has whole pixels and needs at least one, but the source cell may be fractional: an
    // image 1026 wide in four columns has cells of 256.5, drawn into canvases of 256.
    face.width = Math.max(1, Math.floor(width))
    face.height = Math.max(1, Math.floor(height))
    const context = face.getContext('2d')
    if (!context) throw new Error('sceneBackdropResolver: 2d context unavailable')
    const [left, top] = [(cell % columns) * width, Math.floor(cell / columns) * height]
    context.drawImage(image, left, top, width, height, 0, 0, face.width, face.height)
    return face
  })
}
