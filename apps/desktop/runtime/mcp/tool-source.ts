/*
 * Gathers the tools of the main process into the one object that the MCP side consumes. Store and
 * quote tools are built once, when the source is created, while the server group is built on each
 * call because its media tools are bound to an abort signal. Host tools and the running of tools
 * are passed on to other services.
 */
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
import type { ToolServices } from '#runtime/services'
import { createStoreTools } from './store-tools.ts'
import { createWorkspaceFilesTool } from './workspace-files-tool.ts'

/** What outside agents can do in the main process, in the order in which they are told. */
export function createToolSource(services: ToolServices): McpToolSource {
  const { toolFiles, media, web, computer } = services
  // A media source belongs to one signal, so a new one is made for each use instead of being
  // shared.
  const sourceFor = (signal?: AbortSignal) => mediaSource(services, signal)
  return {
    // The order of this array is the order in which agents are told of the tools. beforeExecute
    // follows the spread so that it takes precedence over a field of that name in the source.
    server: signal => [
      createWorkspaceFilesTool(services),
      ...createSharedTools(web),
      ...libraryTools(services),
      ...createMediaTools({ ...sourceFor(signal), beforeExecute: media.ensureTools }),
      createWorkspaceImageTool(sourceFor(signal)),
      createVideoReviewTool(sourceFor(signal)),
    ],
    stores: [...createStoreTools(services), ...quoteTools(services)],
    host: options => computer.tools(options),
    canvasImages: {
      ...canvasImageToolDefinition,
      // The inspection gets the signal of its own run, so cancelling that run doesn't touch
      // another.
      run: (args, callPage, signal) => inspectCanvasImages(args, callPage, sourceFor(signal)),
    },
    forModel: pageResultForModel,
    run: toolFiles.run,
  }
}
