/*
 * Measures the world boxes of the visible meshes that count, sorts them by longest side and joins
 * those that aren't far larger than a usual one. Null means that nothing could be measured.
 */
import { clamp, kindKey } from '#renderer/scene-engine/basics/values'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { Box3, Mesh, Vector3, type Object3D } from 'three'

export type FitBoundsOptions = {
  ignoreHelper?: Object3D
  /**
   * Left undefined, it still drops meshes named floor; only false keeps them.
   */
  excludeFloorByName?: boolean
  /**
   * Replaces the default kinds instead of adding to them.
   */
  skipObjTypes?: Iterable<string>
  /** Where among the sorted sizes the usual one is taken. */
  percentileIndex?: number
  sideCapLinScale?: number
  sideCapAdditive?: number
}

const OVERLAY_KINDS = ['light', 'infoPanel', 'wind', 'plane', 'heatMap', 'points', 'leakLine']

/** Among so few objects, none is an outlier. */
const FEW = 6

/** The box around what matters: without floors, overlays and a few enormous outliers. */
export function computeSceneFitBounds(root: Object3D, options: FitBoundsOptions = {}) {
  const { percentileIndex = 0.12, sideCapLinScale = 52, sideCapAdditive = 6000 } = options
  const measured = boxesOf(root, options)
    .map(box => ({ box, side: Math.max(...box.getSize(new Vector3())) }))
    .sort((a, b) => a.side - b.side)
  if (measured.length === 0) return null
  // The place is never below FEW. Of 20 boxes, 2.4 gives 2 and is raised to 6; of 100, place 12 is
  // used. With 7 it is the largest box, so none is cut.
  const place = clamp(Math.floor(measured.length * percentileIndex), FEW, measured.length - 1)
  const usual = measured.length > FEW ? measured[place]!.side : Infinity
  // The wider limit holds. A usual side of 10 allows 6010, as 520 is less; one of 200 allows
  // 10400.
  const kept = measured.filter(
    ({ side }) => side <= Math.max(usual * sideCapLinScale, usual + sideCapAdditive),
  )
  return (kept.length > 0 ? kept : measured).reduce((bounds, { box }) => bounds.union(box), new Box3())
}

function boxesOf(
  root: Object3D,
  { ignoreHelper, excludeFloorByName, skipObjTypes = OVERLAY_KINDS }: FitBoundsOptions,
) {
  const skipped = new Set([...skipObjTypes].map(kindKey))
  const boxes: Box3[] = []
  // Parents are brought up to date too, or boxes could be measured from an old placement.
  root.updateWorldMatrix(true, true)
  root.traverse(object => {
    if (!(object instanceof Mesh) || !object.visible || object === ignoreHelper) return
    if (object.name === 'floor' && excludeFloorByName !== false) return
    if (!skipped.has(kindOf(attachedRecordOf(object)))) boxes.push(new Box3().setFromObject(object))
  })
  return boxes.filter(box => !box.isEmpty())
}
