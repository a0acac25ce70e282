import { shallowReactive, watch } from 'vue'
import { assetDisplayName } from '#contracts/workspace/asset-name'
import { onNameChange, workspaceRefFromUrl } from '#renderer/files'

type MediaFile = { url?: string; mime?: string }

/** The user may have deleted it since, such as with its canvas. */
export const isGone = async (url: string) => (await ask(url))?.status === 404
const ask = (url: string) => fetch(url, { method: 'HEAD', cache: 'no-store' }).catch(() => undefined)

/** What project files are called, by their addresses: downloads take these names. Nothing is left of those in `gone`. */
export function useFileNames(files: () => readonly MediaFile[]) {
  const names = shallowReactive<Record<string, string>>({})
  const gone = shallowReactive(new Set<string>())

  async function read() {
    for (const { url, mime = '' } of files()) {
      const file = workspaceRefFromUrl(url)
      if (!url || !file) continue
      const { path } = file
      names[url] ??= assetDisplayName({ path, mime })
      const reply = await ask(url)
      if (reply?.status === 404) gone.add(url)
      const displayName = decodeURIComponent(reply?.headers.get('x-quor-display-name') ?? '')
      names[url] = assetDisplayName({ path, mime, displayName })
    }
  }

  const addresses = () =>
    files()
      .map(({ url }) => url)
      .join()
  watch(addresses, read, { immediate: true })
  onNameChange(({ path }) => path && void read())
  return { names, gone }
}
