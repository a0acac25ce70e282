import type { Page } from '#renderer/shell'

/** Stands in for a page that isn't built yet. */
const firstScreen = () => import('#renderer/shell/frame/first-screen.vue')

/** What the address can ask for; the first row that applies wins. Each page loads when it is first needed. */
const pages: ({ applies: (query: URLSearchParams) => boolean } & Page)[] = [
  { applies: query => Boolean(query.get('directorShare')), load: firstScreen },
  { applies: query => query.has('library'), load: firstScreen },
  { applies: () => true, load: firstScreen },
]

export function choosePage(query: URLSearchParams): Page {
  return pages.find(({ applies }) => applies(query))!
}
