/*
 * Picks, builds and configures the controls that move a scene's camera. The engine's kinds bring
 * both a create and an apply function, while a host can register only a builder. createControls
 * looks among the engine's kinds first, then among the host's builders, and falls back to orbit.
 * applyControlsConfig later brings a changed section to controls that already exist. Both maps
 * belong to the module, so a registration holds for every scene.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { trimmed } from '#renderer/scene-engine/basics/values'
import type { Object3D, Scene, Vector3 } from 'three'
import type { SceneCamera } from './cameras.ts'

/** What the engine asks of any kind of controls. */
export type SceneControls = {
  halvixControlsKind?: string
  enabled: boolean
  /** Only controls that circle something have these. */
  target?: Vector3
  minDistance?: number
  maxDistance?: number
  update(deltaSeconds?: number): unknown
  setMovementRoot?(root: Object3D): void
  addEventListener?(type: 'change', listener: () => void): void
  removeEventListener?(type: 'change', listener: () => void): void
  dispose?(): void
}

export type ControlsBuilder = (
  camera: SceneCamera,
  element: HTMLElement,
  section: JsonRecord,
  extras: { scene?: Scene; movementRoot?: Object3D },
) => SceneControls

type ControlsKind = { create: ControlsBuilder; apply(controls: SceneControls, section: JsonRecord): void }

/** The engine's own kinds. */
export const controlsKinds = new Map<string, ControlsKind>()

const controlsBuilders = new Map<string, ControlsBuilder>()

/** Lets a host add a `type` of controls. */
export function registerControlsBuilder(type: string, builder: ControlsBuilder) {
  // Trimmed because the lookup is trimmed too. A second registration under the same type replaces
  // the first.
  controlsBuilders.set(type.trim(), builder)
}

function resolveControlsType(section: JsonRecord) {
  const type = trimmed(section.type)
  // Only orbit is matched in any case: "Orbit" becomes "orbit", but "Fly" stays "Fly" and must
  // equal a registered key exactly.
  return !type || type.toLowerCase() === 'orbit' ? 'orbit' : type
}

export function createControls(...[camera, element, section, extras]: Parameters<ControlsBuilder>) {
  if (section.enabled === false) return null
  const type = resolveControlsType(section)
  // The engine's kinds come first, so a host can't replace one by registering its name.
  const create = controlsKinds.get(type)?.create ?? controlsBuilders.get(type)
  if (!create && type !== 'orbit')
    sceneLogger.warn(`[controlsBuilder] Unknown controls.type="${type}", falling back to orbit`)
  // Still null when not even orbit has been registered.
  return (create ?? controlsKinds.get('orbit')?.create)?.(camera, element, section, extras) ?? null
}

export function applyControlsConfig(controls: SceneControls | null | undefined, section: JsonRecord) {
  if (!controls) return
  // Without the key the switch stays as it is. With it, only a literal false turns the controls
  // off.
  if ('enabled' in section) controls.enabled = section.enabled !== false
  if (section.enabled === false) return
  // The mark on the controls beats the section's type, because the section may have changed since
  // they were built.
  const kind = controlsKinds.get(controls.halvixControlsKind ?? resolveControlsType(section))
  ;(kind ?? controlsKinds.get('orbit'))?.apply(controls, section)
}
