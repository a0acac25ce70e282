/*
 * Reads from a material what sort of picture it has and how often that repeats, then sets the
 * repeat on the texture.
 */
import type { JsonRecord } from '#contracts/json'
import { kindKey, numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { ClampToEdgeWrapping, RepeatWrapping, type Texture } from 'three'

export type RepeatOptions = {
  /** False shows the picture once, whatever the record says. */
  wrapRepeat?: boolean
  defaultRepeatX?: number
  defaultRepeatY?: number
}

const DEFAULT_TEXTURE_REPEAT = Object.freeze({ x: 1, y: 1 })

export function textureKindOf({ textureKind, mapSourceKind }: JsonRecord) {
  // The field textureKind goes before mapSourceKind, and any kind other than video or gif is
  // treated as an image.
  const kind = kindKey(textureKind ?? mapSourceKind)
  return kind === 'video' || kind === 'gif' ? kind : 'image'
}

export function applyTextureRepeat(texture: Texture | null, material: unknown, options: RepeatOptions = {}) {
  if (!texture) return
  const { textureRepeat } = recordOf(material)
  const { x, y } = recordOf(textureRepeat)
  // An undefined wrapRepeat still repeats. Each axis falls back by itself: { x: 2 } with a
  // defaultRepeatY of 3 gives 2 by 3.
  const repeats = options.wrapRepeat !== false
  texture.wrapS = texture.wrapT = repeats ? RepeatWrapping : ClampToEdgeWrapping
  texture.repeat.set(
    repeats ? (numeric(x) ?? options.defaultRepeatX ?? DEFAULT_TEXTURE_REPEAT.x) : 1,
    repeats ? (numeric(y) ?? options.defaultRepeatY ?? DEFAULT_TEXTURE_REPEAT.y) : 1,
  )
}
