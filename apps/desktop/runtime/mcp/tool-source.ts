import { LOCAL_USER } from '#adapters/store/local-store'
import type { McpToolSource } from '#agent-core/mcp/mcp-options'
import { createSharedTools } from '#agent-core/web/shared-tools'
import { inspectCanvasImages } from '#media-core/agent-tools/canvas-images'
import { pageResultForModel } from '#media-core/agent-tools/director-preview'
import { createMediaTools } from '#media-core/agent-tools/media-tools'
import { canvasImageToolDefinition } from '#media-core/agent-tools/tool-texts'
import { createVideoReviewTool } from '#media-core/agent-tools/video-review'
import { createWorkspaceImageTool } from '#media-core/agent-tools/workspace-image'
import { libraryTools, quoteTools } from '#runtime/agent/service-tools'
import { mediaSource } from '#runtime/agent/turn-tools'
import type { RuntimeServices } from '#runtime/services'
import { createMcpReadTools } from './read-tools.ts'
import { createWorkspaceFilesTool } from './workspace-files-tool.ts'

/** What outside agents can do in the main process, in the order in which they are told. */
export function createToolSource(services: RuntimeServices): McpToolSource {
  const { toolFiles, media, web, computer } = services
  const sourceFor = (signal?: AbortSignal) => mediaSource(services, LOCAL_USER, signal)
  const projectTools = [...createMcpReadTools(services), ...quoteTools(services)]
  return {
    server: signal => [
      createWorkspaceFilesTool(services),
      ...createSharedTools({ userId: LOCAL_USER, webTools: web }),
      ...libraryTools(services, LOCAL_USER),
      ...createMediaTools({ ...sourceFor(signal), beforeExecute: media.ensureTools }),
      createWorkspaceImageTool(sourceFor(signal)),
      createVideoReviewTool(sourceFor(signal)),
    ],
    host: async options => [...projectTools, ...(await computer.tools(LOCAL_USER, options))],
    canvasImages: {
      ...canvasImageToolDefinition,
      run: (args, callPage, signal) => inspectCanvasImages(args, callPage, sourceFor(signal)),
    },
    forModel: pageResultForModel,
    run: toolFiles.run,
  }
}
