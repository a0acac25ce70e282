import { CANVAS_TOOLS, PROJECT_TOOLS } from '#contracts/agent/canvas-tools'
import type { AgentToolDefinition, ToolTraits } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import type { McpToolSource } from './mcp-options.ts'
import {
  forOutsideAgents,
  GROUP_LABELS,
  NEED_CONFIRMATION,
  QUOTE_NODE_TOOL,
  SELF_TOOLS,
} from './tool-texts.ts'
import { laneOf, toldTraits } from './tool-traits.ts'

export type ToolCatalogue = ReturnType<typeof createToolCatalogue>

/** Which tools outside agents are offered. `isBound`: their address names a project. */
export function createToolCatalogue(source: McpToolSource) {
  // nobody has to wait for a film to be cut before looking at a canvas; what changes a canvas is waited for in the page
  const canvas = [...CANVAS_TOOLS, source.canvasImages, QUOTE_NODE_TOOL].map(tool =>
    forOutsideAgents({ ...tool, overtakesWrites: tool.readOnly }),
  )
  const projects = PROJECT_TOOLS.map(forOutsideAgents)
  const server = [...SELF_TOOLS, ...source.server()].map(forOutsideAgents)
  const own = [...canvas, ...projects, ...server]
  /** The device's tools; they are there long before the first call. */
  let device: readonly AgentToolDefinition[] = []
  void source.host({ catalogOnly: true }).then(tools => {
    device = tools.map(tool => ({ ...tool, takesLong: !tool.bringsFiles }))
  })
  const pageFree = ['listProjects', ...names(server)]

  async function hostTools(isBound: boolean) {
    const tools = [...source.stores, ...(await source.host({ catalogOnly: true }))]
    const taken = new Set(names(own))
    for (const { name } of tools) {
      if (taken.has(name)) throw failure(msg`重复的 MCP 工具：${name}`, 500)
      taken.add(name)
    }
    return tools.filter(({ crossesProjects }) => !isBound || !crossesProjects).map(forOutsideAgents)
  }

  const needsPage = (name: string) => names(own).includes(name) && !pageFree.includes(name)

  const entry = (tool: AgentToolDefinition, group: string) => ({
    name: tool.name,
    group,
    source: group === 'host' ? 'desktop' : 'mcp',
    ...toldTraits(tool),
    requiresOpenCanvas: needsPage(tool.name),
  })

  return {
    needsPage,
    /** Whether a call may change the project in which it works. */
    async changesProject({ name, args }: { name: string; args: JsonRecord }) {
      const tool = [...own, ...source.stores].find(known => known.name === name)
      const lane = tool && laneOf(tool, args)
      if (tool) return !tool.readOnly && !tool.crossesProjects && lane !== 'read' && lane !== 'switch'
      const onDevice = await source.host({ catalogOnly: true })
      return onDevice.some(known => known.name === name && known.bringsFiles)
    },
    /** Whether a call asks for certain nodes, which lie in the project that its agent knows. */
    readsNodes: ({ name, args }: { name: string; args: JsonRecord }) =>
      canvas.some(tool => tool.name === name && tool.readOnly) &&
      ['nodeIds', 'nodeId', 'groupId'].some(key => args[key] !== undefined),
    definitionOf: (name: string): ToolTraits & { name: string } =>
      [...own, ...source.stores, ...device].find(tool => tool.name === name) ?? { name },
    list: async (isBound: boolean) => [...own, ...(await hostTools(isBound))],

    /** What the list of tools doesn't tell. */
    async describe(isBound: boolean) {
      const host = await hostTools(isBound)
      const groups = {
        canvas: canvas.map(tool => entry(tool, 'canvas')),
        projects: projects.map(tool => entry(tool, needsPage(tool.name) ? 'canvas' : 'server')),
        server: server.filter(({ name }) => name !== 'getToolCatalog').map(tool => entry(tool, 'server')),
        host: host.map(tool => entry(tool, 'host')),
      }
      return {
        groups: Object.entries(GROUP_LABELS).map(([id, label]) => ({
          id,
          label,
          tools: groups[id as keyof typeof groups],
        })),
        policies: {
          quoteOnly: names([...own, ...host].filter(({ quotes }) => quotes)),
          requiresUserConfirmation: NEED_CONFIRMATION,
          pageFree: [...pageFree, ...names(host)],
          denied: ['provider credentials', 'raw canvas JSON overwrite'],
          oauthScope: 'mcp',
          authentication: 'oauth-or-token',
        },
      }
    },
  }
}

const names = (tools: readonly AgentToolDefinition[]) => tools.map(({ name }) => name)
