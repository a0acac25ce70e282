import type { JsonRecord } from '#contracts/json'
import { get, post, text } from './endpoint.ts'

type Source = { /** Below the library's public files. */ local?: string | null; url?: string | null }
export type LibraryImage = Source
export type LibraryVideo = Source & { poster?: string | null; index?: number | null }

/** A work of the inspiration library, as far as its pictures and clips go. */
export type LibraryWork = { tweet_id: string; images?: LibraryImage[]; videos?: LibraryVideo[] }

/** A film's stream, with the texts of its playlists, and its file. */
export type Playback = { fallback?: string; adaptive?: { master: string; manifest: string; low: string } }

/** A work as the gallery gets it. Lists of texts hold the Chinese one, then the English one. */
export type FeedWork = LibraryWork & {
  source?: 'archive' | 'showcase'
  prompt_text?: string
  translations?: Record<string, string | undefined>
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

/** `partial`: something couldn't be read. */
type Page<Work> = { items: Work[]; total: number; partial?: boolean }
export type FeedPage = Page<FeedWork> & { media?: string; source?: string }

type FeedQuery = {
  limit: number
  offset: number
  sort: string
  q?: string
  tool?: string
  tag?: string
  media: string
  source?: string
  /** Reads the showcase anew. */
  fresh?: boolean
}

export type LibraryCatalog = {
  tools: { tool: string; count: number }[]
  tags: { value: string; label_zh: string; label_en: string }[]
  partial?: boolean
}

type StoredVideo = { path: string; mimeType: string; duration: number; width: number; height: number }

/** The inspiration library, which the cloud service offers to everybody. */
export const libraryApi = {
  items: get('/api/library/items').takes<FeedQuery>().gives<FeedPage>(),
  catalog: get('/api/library/catalog', { media: text }).gives<LibraryCatalog>(),
  /** Works of the archive by their ids, with commas between them, as the archive has them. */
  posts: get('/api/prompts').takes<{ ids: string; limit: number }>().gives<Page<JsonRecord>>(),
  /** A clip of a work. */
  video: get('/api/library/videos/:id/:index').takes<{ id: string; index: number }>().gives(),
  /** Any picture of the web, through our server. */
  image: get('/api/imagine/image', { url: text }).gives(),
}

export const libraryImportApi = {
  /** Stores a video of the library in the project. The sources are addresses of one and the same. */
  video: post('/api/library/import-video').takes<{ sources: string[] }>().gives<StoredVideo>(),
}
