import { shallowReactive } from 'vue'
import type { LocaleCatalog } from '#contracts/i18n/message'

type Fetcher = () => Promise<LocaleCatalog>

/** Tables of translations by language. A view that looked into one is drawn again when the table arrives. */
export function createCatalogs(
  fetchers: Readonly<Record<string, Fetcher>>,
  arrived: (language: string, table: LocaleCatalog) => void = () => {},
) {
  const tables = shallowReactive(new Map<string, LocaleCatalog>())
  const loads = new Map<string, Promise<void>>()

  async function fetchTable(language: string, fetcher: Fetcher) {
    try {
      const table = await fetcher()
      tables.set(language, table)
      arrived(language, table)
    } catch {
      // the language stays on its fallbacks until it is asked for again
    } finally {
      loads.delete(language)
    }
  }

  return {
    of: (language: string) => tables.get(language),

    /** Settles when the table is there or can't be had; one fetch at a time for each language. */
    load(language: string): Promise<void> {
      const fetcher = fetchers[language]
      if (tables.has(language) || !fetcher) return Promise.resolve()
      const load = loads.get(language) ?? fetchTable(language, fetcher)
      loads.set(language, load)
      return load
    },
  }
}

/** Names the fetchers that a glob found by the language their file is called after. */
export function byLanguage(modules: Record<string, Fetcher>) {
  return Object.fromEntries(
    Object.entries(modules).map(([path, fetcher]) => {
      const name = path.slice(path.lastIndexOf('/') + 1, -'.json'.length)
      return [name === 'zhTw' ? 'zh-TW' : name, fetcher]
    }),
  )
}
