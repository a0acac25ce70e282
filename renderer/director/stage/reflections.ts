import {
  CanvasTexture,
  DataTexture,
  EquirectangularReflectionMapping,
  LinearFilter,
  SRGBColorSpace,
  type Texture,
} from 'three'
import { mix } from '#director-document/math/vectors'

const [WIDTH, HEIGHT] = [128, 64]
/** By their edges in degrees, and their brightness. */
const lamps = [
  { left: 20, right: 80, bottom: 15, top: 60, light: 255 },
  { left: -150, right: -120, bottom: -5, top: 50, light: 170 },
]

/** What metal mirrors where nothing else is around: a dim room with two soft lamps. Without it, metal is black. */
export function studioReflections() {
  const pixels = new Uint8Array(WIDTH * HEIGHT * 4).fill(255)
  for (let at = 0; at < WIDTH * HEIGHT; at++) {
    const [across, up] = [((at % WIDTH) / WIDTH) * 360 - 180, (Math.floor(at / WIDTH) / HEIGHT) * 180 - 90]
    const lamp = lamps.find(
      ({ left, right, bottom, top }) => across > left && across < right && up > bottom && up < top,
    )
    pixels.fill(lamp?.light ?? mix(80, 160, (up + 90) / 180), at * 4, at * 4 + 3)
  }
  const texture = Object.assign(new DataTexture(pixels, WIDTH, HEIGHT), {
    magFilter: LinearFilter,
    minFilter: LinearFilter,
    needsUpdate: true,
  })
  return asSurroundings(texture)
}

/** Small: the renderer makes six pictures of it, each a quarter as wide. */
export function panoramaReflections({ image }: Texture) {
  const canvas = Object.assign(document.createElement('canvas'), { width: 2 * WIDTH, height: 2 * HEIGHT })
  canvas.getContext('2d')!.drawImage(image as CanvasImageSource, 0, 0, canvas.width, canvas.height)
  return asSurroundings(new CanvasTexture(canvas))
}

export const asSurroundings = <Surroundings extends Texture>(texture: Surroundings) =>
  Object.assign(texture, { mapping: EquirectangularReflectionMapping, colorSpace: SRGBColorSpace })
