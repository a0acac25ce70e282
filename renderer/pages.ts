import type { Page } from '#renderer/frame/start-page'

/** Stands in for a page that isn't built yet. */
const firstScreen = () => import('#renderer/frame/first-screen.vue')

/** What the address can ask for; the first row that applies wins. Each page loads when it is first needed. */
const pages: ({ applies: (query: URLSearchParams) => boolean } & Page)[] = [
  { applies: query => Boolean(query.get('directorShare')), load: firstScreen },
  { applies: query => query.has('library'), load: firstScreen },
  { applies: query => query.has('canvas'), load: () => import('#renderer/canvas/app/canvas-page.vue') },
  { applies: () => true, load: () => import('#renderer/studio/studio-page.vue') },
]

export function choosePage(query: URLSearchParams): Page {
  return pages.find(({ applies }) => applies(query))!
}
