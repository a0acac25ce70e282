import { kindKey, trimmed } from '#renderer/scene-engine/basics/values'
import { idOf } from '#renderer/scene-engine/document/identities'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import { Line, Points, Raycaster, Vector2, type Camera, type Object3D, type Scene } from 'three'
import { getBindings } from './event-bindings.ts'

export type IdResolver = (object: Object3D | null, eventName: string, scope: Scope) => string | null
type PointerPlace = { clientX: number; clientY: number }
type PickOptions = { eventName?: string; resolveFromObject?: IdResolver }

const raycaster = new Raycaster()

/** The object under the pointer; with an event's name, the one that the event is for. */
export function pickObjectAtPointer(
  { clientX, clientY }: PointerPlace,
  canvas: HTMLElement,
  camera: Camera,
  scene: Scene,
  { eventName = '', resolveFromObject = resolveHalvixIdFromObject }: PickOptions = {},
) {
  const { left, top, width, height } = canvas.getBoundingClientRect()
  const u = width > 0 ? (clientX - left) / width : 0.5
  const v = height > 0 ? (clientY - top) / height : 0.5
  // what has moved since the last frame is hit where it is now
  scene.updateMatrixWorld()
  camera.updateWorldMatrix(true, false)
  raycaster.setFromCamera(new Vector2(2 * u - 1, 1 - 2 * v), camera)
  const hits = visibleObjects(scene)
    .flatMap(object => raycaster.intersectObject(object, false))
    .sort((a, b) => a.distance - b.distance)
    .map(({ object }) => object)
  if (!eventName) return hits[0] ?? null
  const listens = (object: Object3D) => {
    const id = resolveFromObject(object, eventName, scene)
    return id !== null && getBindings(id, eventName, scene).length > 0
  }
  return choosePickedObject(
    hits.filter(hit => !isHitFromAfar(hit) || listens(hit)),
    listens,
  )
}

/** Objects marked `pickThroughRaycast` are transparent; inside one, whoever listens wins over what is nearer. */
export function choosePickedObject(hits: Object3D[], listens: (object: Object3D) => boolean) {
  let container: Object3D | undefined
  let firstInside: Object3D | undefined
  for (const object of hits) {
    if (container && !isWithin(object, container)) return firstInside ?? hits[0]!
    if (listens(object)) return object
    if (letsPicksThrough(object)) continue
    const around = nearestAncestor(object, letsPicksThrough)
    if (!around) return object
    container ??= around
    firstInside ??= object
  }
  return firstInside ?? hits.find(object => !letsPicksThrough(object)) ?? null
}

/** Of the object and all above it: who listens, else the panel under a hovering pointer, else the domain, else the nearest. */
export const resolveHalvixIdFromObject: IdResolver = (object, eventName, scope) => {
  const listed: { id: string; objType: string; domain: string }[] = []
  for (let node = object; node; node = node.parent) {
    const record = attachedRecordOf(node)
    if (record && idOf(record))
      listed.push({
        id: idOf(record),
        objType: kindKey(record.objType || record.type),
        domain: trimmed(record.domain),
      })
  }
  const listener = eventName && listed.find(({ id }) => getBindings(id, eventName, scope).length > 0)
  const hovered =
    ['', 'pointerover', 'pointerout'].includes(eventName) &&
    listed.find(({ objType }) => objType === 'infopanel')
  const domain = listed.find(({ objType, domain }) => objType === 'domain' && domain)
  return (listener || hovered || domain || listed[0])?.id ?? null
}

/** What is hidden hides all below it. */
function visibleObjects(root: Object3D): Object3D[] {
  return root.children.filter(({ visible }) => visible).flatMap(child => [child, ...visibleObjects(child)])
}

/** Lines and points are hit up to a unit away: a grid or falling snow would take each click from what is near it. */
const isHitFromAfar = (object: Object3D) => object instanceof Line || object instanceof Points

const letsPicksThrough = (object: Object3D) => attachedRecordOf(object)?.pickThroughRaycast === true

function nearestAncestor(object: Object3D, matches: (object: Object3D) => boolean) {
  let node = object.parent
  while (node && !matches(node)) node = node.parent
  return node
}

const isWithin = (object: Object3D, container: Object3D) =>
  object === container || nearestAncestor(object, node => node === container) !== null
