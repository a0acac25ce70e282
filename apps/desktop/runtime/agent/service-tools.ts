/*
 * Binds two shared tool sets to the services of this process. Library tools get the library, its
 * sources and the project's files; quote tools get callbacks, so models and estimates are fetched
 * only when a tool asks for them.
 */
import { createLibraryTools } from '#agent-core/library/library-tools'
import { createQuoteTools } from '#agent-core/quotes/quote-tools'
import type { GenerationEstimate } from '#contracts/generation/generation-records'
import type { MediaModel } from '#contracts/models/media-models'
import { projectNow } from '#runtime-core/http/request-project'
import type { ToolServices } from '#runtime/services'

// What agents ask of the cloud service, those of the chat and those from outside alike.

export const libraryTools = ({ library, libraryPictures, web, toolFiles }: ToolServices) =>
  createLibraryTools({
    library,
    sources: { ...libraryPictures, web },
    workspaceFiles: toolFiles.files,
  })

export const quoteTools = ({ cloud, tasks }: ToolServices) =>
  createQuoteTools({
    models: async signal =>
      ((await cloud.json('/api/ai/media/models', { signal })) as { data: MediaModel[] }).data,
    // projectNow() runs at each estimate, not when the tools are built, so the call names the
    // project that is current then.
    estimate: async (kind, order) => (await tasks.estimate(projectNow(), kind, order)) as GenerationEstimate,
  })
