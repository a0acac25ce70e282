import type { Page } from '#renderer/frame/start-page'

/** What the address can ask for; the first row that applies wins. Each page loads when it is first needed. */
const pages: ({ applies: (query: URLSearchParams) => boolean } & Page)[] = [
  {
    applies: query => Boolean(query.get('directorShare')),
    load: () => import('#renderer/director/share/director-share-page.vue'),
  },
  { applies: query => query.has('library'), load: () => import('#renderer/library/inspiration-library.vue') },
  { applies: query => query.has('canvas'), load: () => import('#renderer/canvas/app/canvas-page.vue') },
  { applies: () => true, load: () => import('#renderer/studio/studio-page.vue') },
]

export function choosePage(query: URLSearchParams): Page {
  return pages.find(({ applies }) => applies(query))!
}
