import type { JsonRecord } from '#contracts/json'

export type Translations = Record<string, string>

/** `local` is a path among the library's own files, `url` a public address; either may be missing. */
export type LibraryImage = { id: string; index: number; url: string; local: string | null }
export type LibraryVideo = LibraryImage & { poster: string | null }

/** A work of the inspiration library: a collected post of the archive, or a case of the showcase. */
export type LibraryItem = {
  source: 'archive' | 'showcase'
  id: string
  author: string
  /** The model that made it. */
  tool: string
  prompt: string
  translations?: Translations
  sourceUrl: string
  images: LibraryImage[]
  videos: LibraryVideo[]
  [detail: string]: unknown
}

/** One release of the showcase. Its search index has the same form, with every film's prompt. */
export type ShowcaseCatalog = {
  schema: 1
  version: string
  films: ShowcaseWork[]
  /** `category` is the Chinese label and the English one. */
  themes: { id: string; category: string[] }[]
  /** Works that only point to a page elsewhere. */
  linkedWorks?: ShowcaseWork[]
}

export type ShowcaseWork = {
  id: string
  title: string[]
  category: string[]
  summary?: string | string[]
  theme?: string
  model?: string
  creator?: string
  sourceId?: string
  sourceUrl?: string
  caseUrl?: string
  poster?: string
  video?: string
  playback?: JsonRecord
  prompt?: string
  translations?: Translations
  /** Of a linked work. */
  media?: 'image' | 'video'
  createdAt?: string
}

/** By a post's id. An entry counts only for the prompt whose SHA-256 it names. */
export type ArchiveTranslations = Record<string, { sourceSha256: string; 'zh-Hans': string; en: string }>
