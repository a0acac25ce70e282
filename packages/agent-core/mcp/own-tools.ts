/*
 * Builds the table of tools that are answered here rather than simply passed on to a page. Some
 * read projects and open connections, while others make one or more page calls and combine the
 * answers. They share the caller's place object, which says which project and canvas the agent is
 * working on, and switchProject and getAppState write to it so that later calls aim at the right
 * one.
 */
import { CANVAS_TOOLS } from '#contracts/agent/canvas-tools'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { pause } from '#contracts/pause'
import { translate } from '#runtime-core/translation'
import type { McpActivity } from './activity.ts'
import type { LongCalls } from './long-calls.ts'
import type { McpOptions, McpToolSource } from './mcp-options.ts'
import type { CallPlace } from './known-places.ts'
import type { McpPages } from './pages.ts'
import type { ToolCatalogue } from './tool-catalogue.ts'

export type McpParts = {
  options: McpOptions
  pages: McpPages
  activity: McpActivity
  source: McpToolSource
  catalogue: ToolCatalogue
}

/** `isBound`: the agent's address names the project. */
type OwnTool = (
  args: JsonRecord,
  call: { place: CallPlace; isBound: boolean; signal: AbortSignal },
) => Promise<unknown>

const SWITCH_MS = 120_000
const PAGE_HINTS = {
  none: '现在没有连接的Quorvex画布：请打开目标画布，在设置中开启 MCP，并保持应用运行。',
  several: '检测到多个画布页面：请关闭多余的页面，只保留一个，再调用画布工具。',
}

/** The tools that know of pages, and that the main process answers itself. */
export function createOwnTools(
  { options, pages, activity, source, catalogue }: McpParts,
  longCalls: LongCalls,
): Record<string, OwnTool> {
  return {
    async listProjects() {
      const open = pages.current().map(({ page }) => page.project)
      return {
        projects: (await options.listProjects()).map(project => ({
          ...project,
          isOpen: open.includes(project.id),
        })),
      }
    },

    async switchProject(args, { place, signal }) {
      const { project } = place
      const target = String(args.projectId).trim()
      await activity.assertProjectOpen(target)
      // Taken before the call, because the switch may replace this connection and the loop needs
      // its viewId to recognise the page again.
      const [before] = pages.inProject(project)
      const answer = (await pages.callPage(place, 'switchProject', args, signal)) as JsonRecord
      // Looks every 50 ms, for up to two minutes, for the same page under the target project.
      for (const end = Date.now() + SWITCH_MS; Date.now() < end; await pause(50, signal)) {
        await activity.assertProjectOpen(target)
        const after = pages.inProject(target).find(({ page }) => page.viewId === before?.page.viewId)
        // When the project really changes, the old connection must be gone first. When the target
        // is the present project, the connection may simply stay.
        const isThere = project === target || before?.lost.aborted
        if (!after?.state?.canvasId || !pages.isReady(after) || !isThere) continue
        const { projectId, canvasId, directory, panel } = pages.describe(after)
        // Changes the caller's object instead of making a new one, so whoever holds it sees the
        // new project and canvas.
        Object.assign(place, { project: projectId, canvasId })
        return { ...answer, projectId, canvasId, directory, panel }
      }
      // The page has already accepted the switch, so it may yet succeed. The message therefore
      // asks for a look at the state, not for a repeat.
      throw failure('项目切换结果待确认，请读取应用状态，不要直接重复切换', 409)
    },

    getToolCatalog: (_, { isBound }) => catalogue.describe(isBound),

    async getAppState(_, { place, isBound }) {
      const { project } = place
      const canvasFiles = await options.canvasFiles(project, 50)
      // A bound agent sees the connections of its own project, an unbound one those of the
      // account's open pages. A page without a canvas is listed with no tools.
      const connections = (isBound ? pages.inProject(project) : pages.current())
        .map(pages.describe)
        .map(page => ({ ...page, tools: page.canvasId ? CANVAS_TOOLS.map(({ name }) => name) : [] }))
      // Just the first connection is considered, and the place stays as it was if that one shows
      // another project.
      if (connections[0]?.projectId === project) place.canvasId = connections[0].canvasId
      const hint =
        connections.length === 1
          ? undefined
          : translate(connections.length ? PAGE_HINTS.several : PAGE_HINTS.none)
      return { projectId: project, connections, canvasFiles, hint }
    },

    getCallResult: ({ callId, stop }, { place }) => longCalls.ask(String(callId), stop === true, place),

    async quoteCanvasNode({ nodeId }, { place, signal }) {
      // Asks for the two generating tools alone, so an empty answer means that the node makes
      // neither images nor videos.
      const generates = { nodeIds: [nodeId], names: ['node:generateImage', 'node:generateVideo'] }
      const { nodeTools = [] } = (await pages.callPage(place, 'getNodeTools', generates, signal)) as {
        nodeTools?: unknown[]
      }
      if (!nodeTools.length) throw failure('只有生成图片或视频的节点可以询价')
      const asked = { nodeId, name: 'node:getConfig', args: { quote: true } }
      const answer = await pages.callPage(place, 'nodeTools', asked, signal)
      // callPage gives null when the page returns no result, hence the empty object.
      const { config, estimate } = (answer ?? {}) as { config?: unknown; estimate?: { points?: unknown } }
      const points = estimate?.points ?? null
      // A price of 0 counts as available. A missing one became null above, and neither null nor a
      // string such as '12' is finite here.
      return { nodeId, config, points, pricingAvailable: Number.isFinite(points) }
    },

    // The source decides which page calls it needs, and each goes through callPage with the same
    // place and signal.
    inspectCanvasImages: (args, { place, signal }) =>
      source.canvasImages.run(args, (name, asked) => pages.callPage(place, name, asked, signal), signal),
  }
}
