import { useEventListener } from '@vueuse/core'
import { watch, type Ref } from 'vue'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { provideCanvasServices } from '#renderer/canvas/core/services/use-canvas-service'
import { useAssetLibrary } from '#renderer/canvas/workbench/asset-library/use-asset-library'
import { useCharacterSaving } from '#renderer/canvas/workbench/characters/use-character-saving'

/** A view's asset library and characters, and the services by which its nodes reach them. */
export function useLibraries(canvas: OpenCanvas, active: Readonly<Ref<boolean>>) {
  const { settings } = canvas
  const assets = useAssetLibrary(canvas)
  const characters = useCharacterSaving(canvas)

  const open = (what: 'showAssets' | 'showCharacters') => () => void (active.value && (settings[what] = true))
  useEventListener(window, 'quor-canvas-open-character-assets', open('showCharacters'))
  provideCanvasServices({
    openCanvasAssets: open('showAssets'),
    openCharacterAssets: open('showCharacters'),
    saveNodeToAssets: (name, outputs) => void (outputs.length && (settings.savedAsset = { name, outputs })),
    registerCanvasCharacters: characters.registerNodes,
  })

  // the two share the sidebar
  const atOnce = { flush: 'sync' } as const
  watch(
    () => settings.showAssets,
    shown => shown && (settings.nodeList = 'closed'),
    atOnce,
  )
  watch(
    () => settings.nodeList,
    state => state !== 'closed' && (settings.showAssets = false),
    atOnce,
  )

  return { assets, characters }
}
