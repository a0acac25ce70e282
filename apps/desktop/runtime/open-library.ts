/*
 * Builds the parts of the inspiration library from the cloud gateway and the caller's fetch. The
 * showcase keeps its content under cache/showcase in the data directory and supplies the library
 * with its catalog and archive translations. Showcase files and pictures share one fetcher, while
 * the library itself uses `requestFetch`.
 */
import { join } from 'node:path'
import type { ReferenceSources } from '#agent-core/library/fetch-reference'
import { createInspirationLibrary, type InspirationLibrary } from '#agent-core/library/inspiration-library'
import { type ArchiveVideo, createArchiveVideo } from '#cloud-client/archive-video'
import type { CloudGateway } from '#cloud-client/cloud-gateway'
import { ShowcaseContent } from '#cloud-client/showcase-content'
import type { DesktopRuntimeOptions } from './desktop-runtime.ts'

/** The inspiration library, which is open to everybody: nothing here sends the account's cookie. */
export type Library = {
  showcase: ShowcaseContent
  library: InspirationLibrary
  archiveVideo: ArchiveVideo
  /** Where its pictures come from. */
  libraryPictures: Omit<ReferenceSources, 'web'>
}

export function openLibrary(
  { directory, requestFetch }: DesktopRuntimeOptions,
  cloud: CloudGateway,
): Library {
  // For the archive's address and root an empty value counts as unset, because `||` skips it; the
  // asset address is passed on as it is.
  const { KVT_ARCHIVE_API_URL, KVT_ARCHIVE_ROOT, KVT_REPO_ROOT, KVT_ARCHIVE_ASSET_BASE_URL } = process.env
  const fetchFile = (path: string, signal?: AbortSignal) => cloud.publicFile(path, { signal })
  const showcase = new ShowcaseContent({ directory: join(directory, 'cache', 'showcase'), fetchFile })
  return {
    showcase,
    archiveVideo: createArchiveVideo(cloud, requestFetch),
    library: createInspirationLibrary({
      archiveUrl: KVT_ARCHIVE_API_URL || cloud.origin,
      fetchImpl: requestFetch,
      // Given as functions, so the showcase is asked when the library calls them, not once at
      // opening.
      archiveTranslations: () => showcase.archiveTranslations(),
      showcaseRoot: promptsNotNeeded => (promptsNotNeeded ? showcase.catalog() : showcase.searchCatalog()),
    }),
    libraryPictures: {
      archiveRoot: KVT_ARCHIVE_ROOT || KVT_REPO_ROOT || process.cwd(),
      archiveAssetUrl: KVT_ARCHIVE_ASSET_BASE_URL,
      showcaseAssetFetch: fetchFile,
    },
  }
}
