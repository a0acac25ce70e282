import { shallowReactive, watch } from 'vue'
import { assetDisplayName } from '#contracts/workspace/asset-name'
import { onNameChange, workspaceRefFromUrl } from '#renderer/files'

type MediaFile = { url?: string; mime?: string }

/** What project files are called, by their addresses: downloads take these names. */
export function useFileNames(files: () => readonly MediaFile[]) {
  const names = shallowReactive<Record<string, string>>({})

  async function read() {
    for (const { url, mime = '' } of files()) {
      const file = workspaceRefFromUrl(url)
      if (!url || !file) continue
      const { path } = file
      names[url] ??= assetDisplayName({ path, mime })
      const reply = await fetch(url, { method: 'HEAD', cache: 'no-store' }).catch(() => undefined)
      const displayName = decodeURIComponent(reply?.headers.get('x-quor-display-name') ?? '')
      names[url] = assetDisplayName({ path, mime, displayName })
    }
  }

  const addresses = () =>
    files()
      .map(({ url }) => url)
      .join()
  watch(addresses, read, { immediate: true })
  onNameChange(read)
  return names
}
