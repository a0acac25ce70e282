/*
 * Sorts the path of a change to an object into a kind. The path is brought to dotted form, tried
 * against the patterns in order, and then judged by its first key.
 */
import { trimmed } from '#renderer/scene-engine/basics/values'

export type PatchPathKind =
  | 'transform'
  | 'name'
  | 'visible'
  | 'materialTexture'
  | 'materialColor'
  | 'material'
  | 'structural'
  | 'generic'
  | 'unknown'

/** A change to one of these needs the object built anew. */
export const STRUCTURAL_KEYS = new Set(
  'objType boxType geometry materials subScene joins inters holes'.split(' '),
)

/** The first that fits decides. */
const KINDS: [PatchPathKind, RegExp][] = [
  ['unknown', /^$/],
  ['transform', /^(position(\.[xyz])?|rotation(\.([xyz]|rotation[XYZ]))?|scale(\.([xyz]|scale[XYZ]))?)$/],
  ['name', /^name$/],
  ['visible', /^visible$/],
  ['materialTexture', /^material\.textureUrl$/],
  ['materialColor', /^material\.color$/],
  ['material', /^materials?(\.|$)/],
]

export function classifyPatchPath(path: unknown): PatchPathKind {
  const dotted = trimmed(path).replace(/^\//, '').replaceAll('/', '.')
  const kind = KINDS.find(([, pattern]) => pattern.test(dotted))?.[0]
  // `/geometry/width` becomes `geometry.width`, fits no pattern and is structural by its first
  // key. `materials.0` fits a pattern before that, so it is 'material' although the set holds
  // `materials`.
  return kind ?? (STRUCTURAL_KEYS.has(dotted.split('.', 1)[0]!) ? 'structural' : 'generic')
}
