import { toolFailureText } from '#agent-core/tool-failure'
import { toolOutput } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { DEFAULT_PROJECT_ID, withWorkspaceProject } from '#runtime-core/request-project'
import type { McpRequestAccess } from './activity.ts'
import { createLanes } from './lanes.ts'
import { createOwnTools, type McpParts } from './own-tools.ts'
import { severalPages } from './pages.ts'
import { laneOf } from './tool-traits.ts'

/** One request at the endpoint, as its tool calls see it. */
export type McpCaller = {
  access: McpRequestAccess
  /** The project that its address is bound to, or "". */
  explicitProject: string
  /** Tells agents apart, as far as that can be done without sessions. */
  identity: string
  signal: AbortSignal
  assertAuthorized(): Promise<void>
}

type ToolCall = { name: string; args: JsonRecord; id: string | number; signal: AbortSignal }

/** Gives each call its turn, its project and whoever carries it out. */
export function createToolCalls(parts: McpParts) {
  const { pages, activity, source, catalogue } = parts
  const inLane = createLanes()
  const ownTools = createOwnTools(parts)
  const cancellable = new Map<AbortController, string>()
  const keyOf = ({ identity }: McpCaller, id: unknown) => JSON.stringify([identity, id])

  function resolveCallProject(name: string, { explicitProject }: McpCaller) {
    if (explicitProject || name === 'listProjects') return explicitProject || DEFAULT_PROJECT_ID
    const open = pages.all().map(({ page }) => page.projectId)
    const choices = catalogue.needsPage(name) ? open.length : new Set(open).size
    if (choices > 1 && name !== 'getAppState' && name !== 'getToolCatalog') throw severalPages()
    return open[0] ?? DEFAULT_PROJECT_ID
  }

  async function carryOut({ name, args, id, signal }: ToolCall, project: string, isBound: boolean) {
    const own = ownTools[name]
    if (own) return own(args, { project, isBound, signal })
    if (catalogue.needsPage(name))
      return source.forModel({ name, args }, await pages.callPage(project, name, args, signal))
    const isMeant = (tool: { name: string }) => tool.name === name
    const tool =
      [...source.server(signal), ...source.stores].find(isMeant) ??
      (await source.host({ signal })).find(isMeant)
    if (!tool?.execute) throw failure('设备访问尚未开启或授权已撤销，请在设置中开启后重试', 403)
    return tool.execute(args, { signal, toolCallId: String(id) })
  }

  function execute(call: ToolCall, caller: McpCaller) {
    const project = (caller.access.projectId = resolveCallProject(call.name, caller))
    return activity.execute(project, async ended => {
      const signal = AbortSignal.any([ended, call.signal])
      await caller.assertAuthorized()
      signal.throwIfAborted()
      const isBound = caller.explicitProject !== ''
      const result = await withWorkspaceProject(project, () =>
        source.run(() => carryOut({ ...call, signal }, project, isBound)),
      )
      signal.throwIfAborted()
      await caller.assertAuthorized()
      return result
    })
  }

  return {
    /** Never fails: whatever goes wrong is the tool's result. */
    async call(call: ToolCall, caller: McpCaller) {
      const cancelled = new AbortController()
      cancellable.set(cancelled, keyOf(caller, call.id))
      const signal = AbortSignal.any([cancelled.signal, caller.signal, call.signal])
      try {
        const result = await inLane(laneOf(catalogue.definitionOf(call.name), call.args), signal, () =>
          execute({ ...call, signal }, caller),
        )
        return { content: toolOutput(result).content }
      } catch (error) {
        return { isError: true, content: [{ type: 'text' as const, text: toolFailureText(error) }] }
      } finally {
        cancellable.delete(cancelled)
      }
    },

    /** A cancellation is a request of its own. Two agents that look alike may use the same id: then nothing is stopped. */
    cancel(caller: McpCaller, id: unknown) {
      const [meant, second] = [...cancellable].filter(([, key]) => key === keyOf(caller, id))
      if (!second) meant?.[0].abort(failure('MCP 调用已取消', 499))
    },
  }
}
