/*
 * Measures how much of each subject is visible by giving it a number, painting that as a flat
 * colour and reading the pixels back. All subjects are drawn together once, then each alone;
 * comparing the two pictures tells which pixels stay in front and what covers the others.
 * Materials, camera layers and renderer state are swapped for the duration and must be put back by
 * `end`, whatever happens. Subjects of one call must not share meshes.
 */
import {
  Color,
  LinearSRGBColorSpace,
  Mesh,
  MeshBasicMaterial,
  Vector2,
  WebGLRenderTarget,
  type Material,
} from 'three'
import type { DirectorStage } from '#renderer/director/stage/stage-types'
import { nextTurn } from '#renderer/page'

export type VisibilitySubject = { id: string; meshes: Mesh[] }

/**
 * Out of frame, visibleFraction is 0 and occludedFraction null; both are null when unknown. Each
 * occluder's fraction is a share of projectedPixels.
 */
export type VisibilityMeasurement = {
  method: 'object-id-depth-mask'
  status: 'measured' | 'outOfFrame' | 'unknown'
  resolution: { width: number; height: number }
  /** Of the object drawn alone; and of those, where it is in front in the whole picture. */
  projectedPixels: number
  visiblePixels: number
  visibleFraction: number | null
  occludedFraction: number | null
  occluders: { objectId: string; fraction: number }[]
  limitation: string
}

const SEE_THROUGH =
  'Categorical visibility is unavailable for translucent or textured/alpha-mapped materials. Use the real image; no occlusion percentage has been asserted.'
const COUNTED =
  'Pixel counts use the inspection raster without multisample edge blending. They measure visible geometry in the frame; subpixel features and translucent materials are outside this categorical mask.'
const NOT_ASKED =
  'Only requested subjects are measured during trajectory inspection. Use inspectDocument to measure this object.'
/** While the camera sees only this layer, nothing else is drawn: no light, shadow, grid or sky. */
const MASK_LAYER = 31

export const unmeasuredVisibility = (
  limitation = NOT_ASKED,
  resolution = { width: 0, height: 0 },
): VisibilityMeasurement => ({
  method: 'object-id-depth-mask',
  status: 'unknown',
  resolution,
  projectedPixels: 0,
  visiblePixels: 0,
  visibleFraction: null,
  occludedFraction: null,
  occluders: [],
  limitation,
})

/** Draws the subjects in flat colours, together and one by one, and counts pixels. Only they and the ground hide anything. */
export async function measureIdMaskVisibility(
  stage: DirectorStage,
  subjects: VisibilitySubject[],
  signal?: AbortSignal,
) {
  const measured = new Map<string, VisibilityMeasurement>()
  if (!subjects.length) return measured
  const { x: width, y: height } = stage.renderer.getDrawingBufferSize(new Vector2())
  const resolution = { width, height }
  const ground = stage.scene.getObjectByName('directorGround')
  // The ground goes last, so subjects keep the numbers from 1 up that the loop below expects.
  const drawn =
    ground instanceof Mesh && ground.visible
      ? [...subjects, { id: 'ground', meshes: [ground as Mesh] }]
      : subjects
  // A flat mask would count glass or cut-out textures as solid. One such material anywhere, the
  // ground's included, could hide any subject, so all of them become unknown.
  if (drawn.flatMap(({ meshes }) => meshes.flatMap(mesh => mesh.material)).some(isSeeThrough))
    return new Map(subjects.map(({ id }) => [id, unmeasuredVisibility(SEE_THROUGH, resolution)]))

  // From here on the stage wears its masks. The finally block removes them after an abort or a
  // lost context too.
  const masks = beginMasks(stage, drawn, resolution)
  try {
    signal?.throwIfAborted()
    // Drawn once and compared with every subject, so a call costs one draw more than it has
    // subjects.
    const whole = masks.draw(drawn)
    for (const [index, subject] of subjects.entries()) {
      signal?.throwIfAborted()
      const alone = masks.draw([subject])
      /** Where the subject would be, the pixels of each number that is in front. */
      const inFront = new Map<number, number>()
      let projectedPixels = 0
      for (let at = 0; at < alone.length; at++) {
        // The mask drops the alpha byte and leaves the number; bare background reads as 0.
        if ((alone[at]! & 0xffffff) !== index + 1) continue
        const front = whole[at]! & 0xffffff
        inFront.set(front, (inFront.get(front) ?? 0) + 1)
        projectedPixels++
      }
      // If subject 2 covers 100 pixels alone, and the whole picture has 2 in 70 of them and 3 in
      // 30, it is 0.7 visible and the third entry hides 0.3. Its own number is removed so that
      // only occluders remain.
      const visiblePixels = inFront.get(index + 1) ?? 0
      inFront.delete(index + 1)
      measured.set(subject.id, {
        method: 'object-id-depth-mask',
        status: projectedPixels ? 'measured' : 'outOfFrame',
        resolution,
        projectedPixels,
        visiblePixels,
        visibleFraction: projectedPixels && visiblePixels / projectedPixels,
        occludedFraction: projectedPixels ? 1 - visiblePixels / projectedPixels : null,
        occluders: [...inFront].map(([number, pixels]) => ({
          objectId: drawn[number - 1]?.id ?? 'background',
          fraction: pixels / projectedPixels,
        })),
        limitation: COUNTED,
      })
      // Other work may run in this pause while the masks are still on, so nothing else may draw
      // this stage until the measurement ends.
      if (index % 8 === 7) await nextTurn()
    }
    return measured
  } finally {
    masks.end()
  }
}

/**
 * A transparent material at nearly full opacity passes as solid, but a texture of either kind
 * counts as see-through, whatever it contains.
 */
function isSeeThrough(material: Material) {
  const { transparent, opacity, map, alphaMap } = material as MeshBasicMaterial
  return (transparent && opacity < 0.999) || Boolean(map ?? alphaMap)
}

/** Paints each subject with its number, from 1, until `end`. The target is linear, so numbers come back exactly. */
function beginMasks(
  { renderer, scene, camera }: DirectorStage,
  all: VisibilitySubject[],
  { width, height }: VisibilityMeasurement['resolution'],
) {
  const target = new WebGLRenderTarget(width, height)
  const before = {
    background: scene.background,
    layers: camera.layers.mask,
    target: renderer.getRenderTarget(),
    color: renderer.getClearColor(new Color()),
    alpha: renderer.getClearAlpha(),
  }
  const materials = new Map<Mesh, Mesh['material']>()
  for (const [index, { meshes }] of all.entries()) {
    // Splits the number over red, green and blue, lowest byte first: 300 becomes 44, 1 and 0,
    // since 44 + 1 × 256 = 300.
    const channel = (shift: number) => (((index + 1) >> shift) & 255) / 255
    const color = new Color().setRGB(channel(0), channel(8), channel(16), LinearSRGBColorSpace)
    for (const mesh of meshes) {
      // Sides and depth settings are carried over so that the mask hides and shows the same
      // surfaces. With several materials on a mesh, the first one decides.
      const {
        side,
        depthTest,
        depthWrite,
        wireframe = false,
      } = [mesh.material].flat()[0] as MeshBasicMaterial
      materials.set(mesh, mesh.material)
      // Tone mapping and fog would alter the colour, and with it the number.
      mesh.material = new MeshBasicMaterial({
        color,
        side,
        depthTest,
        depthWrite,
        wireframe,
        toneMapped: false,
        fog: false,
      })
    }
  }
  // Lets the clear colour of 0 show wherever there is no subject.
  scene.background = null
  camera.layers.set(MASK_LAYER)

  return {
    draw(subjects: VisibilitySubject[]) {
      const meshes = subjects.flatMap(subject => subject.meshes)
      const pixels = new Uint8Array(width * height * 4)
      // Puts just the requested meshes on the camera's only layer, and takes them off after the
      // render so that the next draw starts empty.
      for (const { layers } of meshes) layers.enable(MASK_LAYER)
      renderer.setRenderTarget(target)
      renderer.setClearColor(0, 0)
      renderer.render(scene, camera)
      for (const { layers } of meshes) layers.disable(MASK_LAYER)
      renderer.readRenderTargetPixels(target, 0, 0, width, height, pixels)
      // A lost context returns no usable pixels, and an empty picture would pass for a subject out
      // of frame.
      if (renderer.getContext().isContextLost())
        throw new Error('Visibility rendering lost its graphics context. Repeat inspection after recovery.')
      // Reads the four bytes of a pixel as one number with red lowest, which matches the split
      // above on little-endian machines.
      return new Uint32Array(pixels.buffer)
    },
    // Each mesh gets its own material back before the mask is freed; the originals are not
    // disposed.
    end() {
      for (const [mesh, material] of materials) {
        const mask = mesh.material as Material
        mesh.material = material
        mask.dispose()
      }
      scene.background = before.background
      camera.layers.mask = before.layers
      renderer.setRenderTarget(before.target)
      renderer.setClearColor(before.color, before.alpha)
      target.dispose()
    },
  }
}
