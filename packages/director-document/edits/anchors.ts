/*
 * Names and copies camera anchors. An unnamed anchor is shown by its place in the list, and new
 * names are compared with those shown names, so they cannot clash with a label that is stored
 * nowhere.
 */
import { msg } from '#contracts/i18n/message'
import { mapBindings, withTracking } from '#director-document/camera/tracking'
import { add, vector } from '#director-document/math/vectors'
import { firstFreeName, type Translate } from '#director-document/records'
import type { CameraAnchor } from '#director-document/schema/camera'

export const anchorNames = (anchors: CameraAnchor[], translate: Translate) =>
  anchors.map(({ name }, index) => name || translate(msg`机位 ${index + 1}`))

/**
 * Counting starts one past the length of the list: with three anchors, 机位 4 is tried first.
 */
export const nextAnchorName = (anchors: CameraAnchor[], translate: Translate) =>
  firstFreeName(anchorNames(anchors, translate), n => translate(msg`机位 ${n}`), anchors.length + 1)

/** The name itself, or else numbered from 2. */
export const freeAnchorName = (anchors: CameraAnchor[], name: string, translate: Translate) =>
  firstFreeName(anchorNames(anchors, translate), n => (n > 1 ? `${name} ${n}` : name))

/** Stands half a metre to the side, and looks the same way. */
export function copyAnchor(anchor: CameraAnchor, shownName: string, translate: Translate): CameraAnchor {
  const aside = vector(0.5, 0, 0)
  // Camera and target shift equally, which keeps the direction of view. Cutting the name to 90
  // characters leaves room for the suffix, and the second cut holds the total to 100.
  const moved = {
    ...anchor,
    id: crypto.randomUUID(),
    name: `${shownName.slice(0, 90)} · ${translate('副本')}`.slice(0, 100),
    camera: { ...anchor.camera, position: add(anchor.camera.position, aside) },
    controls: { target: add(anchor.controls.target, aside) },
  }
  // Bindings hold offsets of their own, so they need the same shift as the camera.
  return withTracking(
    moved,
    mapBindings(anchor, binding => ({ ...binding, offset: add(binding.offset, aside) })),
  )
}
