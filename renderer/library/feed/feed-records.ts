import type { LibraryWork } from '#renderer/library/library-media'

export type FeedMedia = 'image' | 'video'
export type FeedSource = 'all' | 'archive' | 'showcase'

/** A film's stream, with the texts of its playlists, and its file. */
export type Playback = { fallback?: string; adaptive?: { master: string; manifest: string; low: string } }

/** A work as the gallery shows it. Lists of texts hold the Chinese one, then the English one. */
export type FeedItem = LibraryWork & {
  source?: 'archive' | 'showcase'
  prompt_text?: string
  translations?: Record<string, string | undefined>
  /** The prompt in the reader's language, as far as there is one. */
  localized_prompt?: string
  title?: string[]
  summary?: string[]
  category?: string[]
  tool?: string
  /** It has no media of its own. */
  linkOnly?: boolean
  playback?: Playback
  originalWorkUrl?: string
  authorProfileUrl?: string
}

export type ItemsPage = {
  items: FeedItem[]
  total: number
  partial?: boolean
  media?: string
  source?: string
}

export type LibraryCatalog = {
  tools: { tool: string; count: number }[]
  tags: { value: string; label_zh: string; label_en: string }[]
  partial?: boolean
}

export const toolOf = ({ tool }: FeedItem) => (tool && tool !== 'None' ? tool : '')
export const isShowcase = ({ source, tweet_id }: FeedItem) =>
  source ? source === 'showcase' : tweet_id.startsWith('showcase:')
