import { Box3, Vector3, type Object3D } from 'three'

/** Empty for what has no end, as models with broken coordinates: nothing can be framed or lit by it. */
export function boxOf(object: Object3D, precise = false) {
  const box = new Box3().setFromObject(object, precise)
  return isFinite(box) ? box : box.makeEmpty()
}

export const centreOf = (object: Object3D) => boxOf(object).getCenter(new Vector3())

/** The middle of what a box stands on; the origin for an empty one. */
export function undersideOf(box: Box3) {
  const [{ x, y, z }, height] = [box.getCenter(new Vector3()), box.getSize(new Vector3()).y]
  return new Vector3(x, y - height / 2, z)
}

export const isFinite = ({ min, max }: Box3) => [...min, ...max].every(Number.isFinite)

/** In metres: the floor's width, and what is higher than any set. */
const LARGEST_MODEL = { width: 200, height: 60 }

/**
 * Of a model's box. What is larger than the floor was drawn in millimetres. What would fit on it but stands as high as a
 * tower is a person, a chair or a table in centimetres.
 */
export function metresPerUnit(box: Box3) {
  const size = box.getSize(new Vector3())
  if (Math.max(...size) > LARGEST_MODEL.width) return 0.001
  return size.y > LARGEST_MODEL.height ? 0.01 : 1
}

/** In metres. */
const GAP = 0.3

/** How far a box must move to stand on the ground in the middle of a stage, or to the right of whatever is there. */
export function placeBeside(box: Box3, taken: Box3[]) {
  const offset = undersideOf(box).negate()
  const placed = box.clone().translate(offset)
  for (let other; (other = taken.find(known => known.intersectsBox(placed)));) {
    const aside = other.max.x + GAP - placed.min.x
    placed.translate(new Vector3(aside, 0, 0))
    offset.x += aside
  }
  return offset
}
