/*
 * Gives shader materials their running time and lets registered presets do more with it. Presets
 * sit in a module-wide table that the managers share, while each manager keeps its own tracked
 * materials and clocks. An update advances a material's clock, writes the time uniforms and then
 * calls its preset. Tracking ends through `disposeShaderMotion`, the removal of the mesh, or a
 * reset.
 */
import { finite, trimmed } from '#renderer/scene-engine/basics/values'
import type { Material, Object3D, Scene } from 'three'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    shaderMotion: ReturnType<typeof createShaderMotionManager>
  }
}

type ShaderFrame = { scene?: Scene; deltaSeconds: number }
type ShaderState = { presetId: string; mesh: Object3D | null; elapsed: number }
export type ShaderMotionContext = ShaderFrame & ShaderState & { globalElapsed: number }

export type ShaderMotionPreset = {
  updateUniforms?(material: Material, context: ShaderMotionContext): void
  dispose?(material: Material): void
}

const shaderMotionPresets = new Map<string, ShaderMotionPreset>()

/** Lets a host bring shaders that need more than the time. */
export function registerShaderMotionPreset(id: string, preset: ShaderMotionPreset) {
  // A blank id is ignored and a known one is replaced. Presets are looked up at each update, so
  // one may be registered after its materials are tracked.
  if (trimmed(id)) shaderMotionPresets.set(trimmed(id), preset)
}

/** Tells shader materials the time. */
export function createShaderMotionManager() {
  const states = new Map<Material, ShaderState>()
  let globalElapsed = 0
  const presetOf = ({ presetId }: ShaderState) => shaderMotionPresets.get(presetId)

  function disposeShaderMotion(material: Material) {
    const state = states.get(material)
    if (!state) return
    // The entry goes before the preset is called, so a second call for the same material, even
    // from within `dispose`, finds nothing to do.
    states.delete(material)
    presetOf(state)?.dispose?.(material)
  }
  function reset() {
    globalElapsed = 0
    states.clear()
  }
  return {
    trackShaderMaterial(material: Material, id: string, mesh: Object3D | null = null) {
      const presetId = String(id ?? '').trim()
      if (!material || !presetId) return
      // Tracking a material again makes a new state with its clock at 0. The listener below
      // compares this very object to tell whether its own tracking is still the current one.
      const state = { presetId, mesh, elapsed: 0 }
      states.set(material, state)
      // a later state of the material is not this mesh's business
      const onRemoved = () => {
        mesh?.removeEventListener('removed', onRemoved)
        if (states.get(material) === state) disposeShaderMotion(material)
      }
      mesh?.addEventListener('removed', onRemoved)
    },
    disposeShaderMotion,
    updateShaderMotion(deltaSeconds: number, context: Partial<ShaderFrame> = {}) {
      // A delta of zero, below zero or not a number moves no clock. The global clock also stands
      // still while no material is tracked.
      if (!((finite(deltaSeconds) ?? 0) > 0) || states.size === 0) return
      globalElapsed += deltaSeconds
      for (const [material, state] of states) {
        state.elapsed += deltaSeconds
        const times = { time: state.elapsed, deltaTime: deltaSeconds, globalTime: globalElapsed }
        const uniforms = (material as { uniforms?: Record<string, { value: unknown }> }).uniforms ?? {}
        // Only uniforms that the material already declares are written; none are added.
        for (const [name, value] of Object.entries(times)) if (uniforms[name]) uniforms[name].value = value
        // The manager's own values are spread last, so the caller's context cannot replace them.
        presetOf(state)?.updateUniforms?.(material, { ...context, ...state, deltaSeconds, globalElapsed })
      }
    },
    reset,
    dispose: reset,
  }
}
