import { fetchPublicText, type PageReading } from './public-text.ts'
import {
  type PublicFetchSettings,
  type PublicRequest,
  readResponseBytes,
  withPublicResponse,
} from './public-response.ts'
import { createWebSearch, type WebSearchSettings } from './web-search.ts'

export type WebSettings = PublicFetchSettings & {
  apiKey?: WebSearchSettings['apiKey']
  searchEndpoint?: string
  /** Carries the searches alone: their endpoint is a setting, and needs no pinned connection. */
  searchFetch?: WebSearchSettings['fetchImpl']
}

export type WebTools = ReturnType<typeof createWebTools>

/** The main process's client of the public web. */
export function createWebTools(settings: WebSettings = {}) {
  const { fetchImpl, beforeRequest, apiKey, searchEndpoint, searchFetch = fetchImpl } = settings
  return {
    fetchPublicText: (address: unknown, signal?: AbortSignal, reading?: PageReading) =>
      fetchPublicText(settings, address, signal, reading),
    searchWeb: createWebSearch({ endpoint: searchEndpoint, fetchImpl: searchFetch, apiKey, beforeRequest }),
    /** The reply at the end of all redirects; the caller judges and reads it. */
    fetchPublicResponse: (address: unknown, request: PublicRequest = {}) =>
      withPublicResponse(settings, address, request, async ({ response, url }) => ({ response, url })),
    readResponseBytes,
  }
}
