import type { FeedWork } from '#contracts/api/library'

export type FeedMedia = 'image' | 'video'
export type FeedSource = 'all' | 'archive' | 'showcase'

export type FeedItem = FeedWork & {
  /** The prompt in the reader's language, as far as there is one. */
  localized_prompt?: string
}

export const toolOf = ({ tool }: FeedItem) => (tool && tool !== 'None' ? tool : '')
export const isShowcase = ({ source, tweet_id }: FeedItem) =>
  source ? source === 'showcase' : tweet_id.startsWith('showcase:')
