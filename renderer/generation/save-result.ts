import { failure } from '#contracts/errors'
import { pause } from '#contracts/pause'
import { assetExtension } from '#contracts/workspace/asset-name'
import { ensureFolder, unlessExists, type WorkspaceFileClient } from '#renderer/files'

const TRIES = 3

/** Saves a result that the main process hasn't saved itself. A try whose reply was lost leaves no second file. */
export async function saveGenerationOutput(
  files: WorkspaceFileClient,
  { url, mime, folder = '' }: { url: string; mime: string; folder?: string },
  signal?: AbortSignal,
) {
  const directory = folder.replace(/\/+$/, '') || 'assets'
  const path = `${directory}/${crypto.randomUUID()}.${assetExtension(mime) || 'png'}`
  let bytes: Blob | undefined
  for (let attempt = 1; ; attempt++) {
    try {
      await ensureFolder(files, directory, signal)
      bytes ??= await files.read(url, signal)
      await files.write(path, bytes, true, signal).catch(async error => {
        unlessExists(error)
        if (!(await haveSameBytes(await files.read(path, signal), bytes!))) throw error
      })
      return path
    } catch (cause) {
      signal?.throwIfAborted()
      if (attempt === TRIES)
        throw failure('生成已完成，但素材未能保存到画布；请从生成历史找回结果，不要重复生成', 500, { cause })
      await pause(400 * attempt, signal)
    }
  }
}

async function haveSameBytes(a: Blob, b: Blob) {
  if (a.size !== b.size) return false
  const [left, right] = await Promise.all([a, b].map(async file => new Uint8Array(await file.arrayBuffer())))
  return left!.every((byte, index) => byte === right![index])
}
