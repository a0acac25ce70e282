import { useEventListener } from '@vueuse/core'
import { watch, type Ref } from 'vue'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { provideCanvasServices } from '#renderer/canvas/core/services/use-canvas-service'
import { currentFileWork, filesDone } from '#renderer/canvas/editing/file-work'
import { useAssetLibrary } from '#renderer/canvas/workbench/asset-library/use-asset-library'
import { useCharacterSaving } from '#renderer/canvas/workbench/characters/use-character-saving'
import { onNameChange } from '#renderer/files'

/** A view's asset library and characters, and the services by which its nodes reach them. */
export function useLibraries(canvas: OpenCanvas, active: Readonly<Ref<boolean>>) {
  const { settings } = canvas
  const assets = useAssetLibrary(canvas)
  const characters = useCharacterSaving(canvas)
  // files may have come, gone or changed on other canvases and in documents; an upload goes on when its canvas has gone
  const isShown = () => active.value && settings.sidePanel === 'assets'
  watch([active, () => currentFileWork().length], () => void (isShown() && assets.reload()))
  watch(filesDone, () => void (isShown() && assets.reloadSoon()))
  onNameChange(change => {
    if (change.directory === canvas.directory() && (isShown() || settings.savedAsset))
      void assets.reloadSoon()
  })

  const openCharacters = () => void (active.value && (settings.showCharacters = true))
  useEventListener(window, 'quor-canvas-open-character-assets', openCharacters)
  provideCanvasServices({
    openCanvasAssets: () => void (active.value && (settings.sidePanel = 'assets')),
    openCharacterAssets: openCharacters,
    saveNodeToAssets: (name, outputs) => void (outputs.length && (settings.savedAsset = { name, outputs })),
    registerCanvasCharacters: characters.registerNodes,
  })

  return { assets, characters }
}
