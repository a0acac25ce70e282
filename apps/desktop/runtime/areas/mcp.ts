/*
 * Connects the MCP interface to the runtime's services and adds the routes that show and change
 * access to it. A request goes to the interface first and reaches the settings only if it was not
 * handled there. Withdrawn access and a change of account both lead to the same disconnect.
 */
import { createMcpApi } from '#agent-core/mcp/mcp-api'
import { mcpAccessApi } from '#contracts/api/mcp'
import { failure, type StatusError } from '#contracts/errors'
import type { Area } from '#runtime-core/http/routes'
import { pageRoutes } from '#runtime/api-routes'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'
import { workspaceOwner } from '#runtime/workspace-owner'

/** Ordinary clients give up after a minute, and would cancel the work with it. */
const ANSWER_MS = 45_000

/** Agents outside the app, and the switch that lets them in. */
export function createMcpArea(services: RuntimeServices): Area {
  const { address, options, store, cloud, toolFiles, pageLine, mcpAccess: access } = services

  // Checks the files one after another and stops once it has enough, so a large project is not
  // examined to its end. A file that disappears after the listing is skipped.
  async function canvasFiles(project: string, most: number) {
    const paths: string[] = []
    for (const entry of await toolFiles.files.list(project)) {
      if (paths.length === most) break
      if (await toolFiles.isCanvasFile(entry, project).catch(unlessGone)) paths.push(entry.path)
    }
    return paths
  }

  const mcp = createMcpApi({
    issuer: address,
    database: store,
    line: pageLine,
    lastProject: () => store.lastOpenedProject(),
    website: options.origin,
    // Language and account are functions because both can change while the area lives.
    locale: () => cloud.language || 'zh-CN',
    account: () => cloud.account,
    owner: () => workspaceOwner(cloud),
    isEnabled: access.isEnabled,
    isAccessToken: access.isAccessToken,
    // Where the native side offers no admitAgent, nobody is vouched for.
    vouchFor: async (client, signal) => options.native.admitAgent?.(client, signal) ?? false,
    listProjects: () => store.projects(),
    assertProjectAccess: project => store.project(project),
    canvasFiles,
    answerWithin: () => options.answerAgentsWithin ?? ANSWER_MS,
    // The tools are loaded when they are first asked for, not when the runtime starts.
    tools: async () => (await import('#runtime/mcp/tool-source')).createToolSource(services),
  })
  services.projectHolders.add(mcp)
  access.onWithdrawn(mcp.disconnectUser)

  const settings = routeTable(
    pageRoutes(mcpAccessApi, {
      read: access.status,
      renewToken: access.renewToken,
      setEnabled({ enabled }) {
        // A text such as "false" would count as true, so only a real boolean gets through.
        if (typeof enabled !== 'boolean') throw failure('请求格式无效', 400)
        return access.setEnabled(enabled)
      },
    }),
  )

  return {
    ...mcp,
    accountChanged: mcp.disconnectUser,
    // This has to follow the spread, because it replaces the handle that came with mcp.
    handle: async (...call) => (await mcp.handle(...call)) || settings(...call),
  }
}

/**
 * False makes the caller skip the file. Any other error is thrown again, so that a real failure
 * does not pass for a missing file.
 */
function unlessGone(error: StatusError) {
  if (error.status === 400 || error.status === 404 || error.code === 'ENOENT') return false
  throw error
}
