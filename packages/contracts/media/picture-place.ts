type Size = { width: number; height: number }
export type PicturePlace = Size & { x: number; y: number }

/** Nobody sees that a picture was bent by less. */
const MOST_BENT = 0.02

/**
 * Where a picture lies in the size that is ordered for it, when a model can't make its shape: in the middle, as large as
 * it fits. Page and main process go by it, so that mask, copy and answer lie on each other.
 */
export function placeInOrder(picture: Size, ordered: Size): PicturePlace {
  const [across, down] = [ordered.width / picture.width, ordered.height / picture.height]
  if (Math.abs(across / down - 1) < MOST_BENT) return { x: 0, y: 0, ...sizeOf(ordered) }
  const scale = Math.min(across, down)
  const [width, height] = [Math.round(picture.width * scale), Math.round(picture.height * scale)]
  const middle = (whole: number, part: number) => Math.floor((whole - part) / 2)
  return { x: middle(ordered.width, width), y: middle(ordered.height, height), width, height }
}

const sizeOf = ({ width, height }: Size) => ({ width, height })
