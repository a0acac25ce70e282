import { ref, shallowRef, watch } from 'vue'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { untilNextRun } from '#renderer/kit'
import { readPngChunks } from './read-png-chunks.ts'
import type { SourceImage } from './settings-issue.ts'

/** Reads what a model must know of the one picture that it starts from. Nothing is read without a `source`. */
export function useSourceImage(source: () => MediaValue | undefined) {
  const workspaceFiles = useCanvasService('workspaceFiles')
  const original = shallowRef<SourceImage>()
  const reading = ref(false)
  const changes = ref(0)

  async function read(path: string, signal: AbortSignal): Promise<SourceImage | undefined> {
    const files = workspaceFiles()
    const bytes = new Uint8Array(await (await files.read(path, signal)).arrayBuffer())
    const png = readPngChunks(bytes)
    if (png) return { format: 'png', pixels: png.pixels, hasAlpha: png.hasAlpha }
    if (bytes[0] !== 0xff || bytes[1] !== 0xd8) return
    const size = await files.readImageSize(path, signal)
    return size && { format: 'jpeg', pixels: size.width * size.height, hasAlpha: false }
  }

  watch(
    () => [source()?.url, changes.value] as const,
    async ([path], _before, onCleanup) => {
      original.value = undefined
      reading.value = Boolean(path)
      if (!path) return
      const signal = untilNextRun()
      onCleanup(workspaceFiles().watchUrl(path, () => changes.value++))
      // one that can't be read has no known size, and the settings say what is missing
      const found = await read(path, signal).catch(() => undefined)
      if (signal.aborted) return
      original.value = found
      reading.value = false
    },
    { immediate: true },
  )
  return { original, reading }
}
