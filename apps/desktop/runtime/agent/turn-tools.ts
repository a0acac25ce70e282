/*
 * Assembles the tools a model may call and decides where each call is carried out. For a turn, one
 * ordered list is built from file, web, library, media, quote, catalog and computer tools, and
 * each executor in it is wrapped in toolFiles.run. Canvas calls take another way: they go to the
 * page through onCanvas, except the image tool, which is answered here. Both ways get their file
 * access from mediaSource.
 */
import type { CreateTools, TurnToolOptions } from '#agent-core/agent-services'
import { ASK_USER_TOOL } from '#agent-core/prompts/ask-user'
import { FILE_TOOLS } from '#agent-core/prompts/file-tools'
import type { DurableAgentOptions } from '#agent-core/scopes/durable-options'
import { createSharedTools } from '#agent-core/web/shared-tools'
import { CANVAS_TOOLS } from '#contracts/agent/canvas-tools'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import { inspectCanvasImages } from '#media-core/agent-tools/canvas-images'
import { pageResultForModel } from '#media-core/agent-tools/director-preview'
import { createMediaTools, createProbeMediaTool } from '#media-core/agent-tools/media-tools'
import { AUDIO_SILENCE_TOOL, canvasImageToolDefinition } from '#media-core/agent-tools/tool-texts'
import { createVideoReviewTool } from '#media-core/agent-tools/video-review'
import { createWorkspaceImageTool } from '#media-core/agent-tools/workspace-image'
import { createWorkspaceCatalogTools } from '#runtime/mcp/catalog-tools'
import type { ToolServices } from '#runtime/services'
import { createWorkspaceFilesCore } from '#workspace-core/tools/workspace-files-core'
import { libraryTools, quoteTools } from './service-tools.ts'

/** The project's files as a tool may see them. */
export const mediaSource = ({ toolFiles, media }: ToolServices, signal?: AbortSignal) => ({
  workspaceFiles: toolFiles.files,
  signal,
  ensureMediaTools: media.ensureTools,
})

/** What the agent can do in the main process, in the order in which a model is told. */
async function toolRows(services: ToolServices, options: TurnToolOptions): Promise<AgentToolDefinition[]> {
  const { toolFiles, media, web, computer } = services
  // Carries the signal of the whole turn to the tools built from it. The ffmpeg variant below adds
  // a beforeExecute step for the probe and media tools.
  const source = mediaSource(services, options.signal)
  const ffmpeg = { ...source, beforeExecute: media.ensureTools }
  const files = createWorkspaceFilesCore(source)
  return [
    ASK_USER_TOOL,
    { ...FILE_TOOLS.list, execute: args => files.list(args) },
    { ...FILE_TOOLS.read, execute: args => files.read(args) },
    { ...FILE_TOOLS.write, execute: args => files.write(args) },
    ...createSharedTools(web),
    ...libraryTools(services),
    createProbeMediaTool(ffmpeg),
    createWorkspaceImageTool(source),
    createVideoReviewTool(source),
    ...createMediaTools(ffmpeg),
    {
      ...AUDIO_SILENCE_TOOL,
      // The path is located through the workspace files before media gets it. The signal is that
      // of this single call, not the one in options.
      execute: async ({ path }, { signal }) =>
        media.silence(await toolFiles.files.locate(String(path)), { signal }),
    },
    ...quoteTools(services),
    ...createWorkspaceCatalogTools(services),
    ...(await computer.tools(options)),
  ]
}

export function createTurnTools(services: ToolServices): CreateTools {
  // The list is built anew for each set of options, because the signal and the computer's tools
  // depend on them. A definition without execute passes through as it is: wrapping it would make
  // it look like a tool that can be run here.
  return async options =>
    (await toolRows(services, options)).map(({ execute, ...tool }) =>
      execute
        ? { ...tool, execute: (args, context) => services.toolFiles.run(() => execute(args, context)) }
        : tool,
    )
}

/** What the agent can do on a canvas. The page carries it out; pictures are read here. */
export function createCanvasTools(
  services: ToolServices,
): Pick<DurableAgentOptions, 'canvasTools' | 'runCanvasTool'> {
  return {
    canvasTools: [...CANVAS_TOOLS, canvasImageToolDefinition],
    // The image tool also receives onCanvas, so it can still ask the page while it reads files
    // here. For other names the page answers first, and its result is then put into the form for
    // the model.
    runCanvasTool: async (call, onCanvas, { signal }) =>
      call.name === canvasImageToolDefinition.name
        ? inspectCanvasImages(call.args, onCanvas, mediaSource(services, signal))
        : pageResultForModel(call, await onCanvas(call.name, call.args)),
  }
}
