import type { ServerResponse } from 'node:http'
import { isCanvasStop } from '#contracts/agent/canvas-control'
import { type CanvasFileView, toolWorkspaceStatePaths } from '#contracts/agent/canvas-messages'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { McpPageState } from '#contracts/mcp/control-messages'
import { PageConnection, type PageIdentity } from './page-connection.ts'

export type McpPages = ReturnType<typeof createMcpPages>

type View = Pick<PageIdentity, 'owner' | 'projectId' | 'viewId'>

/** What a page that has dropped may still be working on. It lasts until all its calls are confirmed, and a while more. */
type RetainedView = {
  page: PageIdentity
  paths: string[]
  calls: Set<string>
  silent: boolean
  changed: number
}

const RETAINED_MS = 30_000
export const severalPages = () => failure('检测到多个画布页面，请关闭多余的页面，只保留一个后再试', 409)

/** The pages that take outside agents' calls, and what is left of those that did. */
export function createMcpPages(currentOwner: () => string) {
  const connections = new Set<PageConnection>()
  const retained = new Map<string, RetainedView>()

  const keyOf = ({ owner, projectId, viewId }: View) => JSON.stringify([owner, projectId, viewId])
  const isIn = (project: string, page: PageIdentity) =>
    page.projectId === project && page.owner === currentOwner()
  const inProject = (project: string) => [...connections].filter(({ page }) => isIn(project, page))
  const ofView = (view: View) => [...connections].find(({ page }) => keyOf(page) === keyOf(view))

  function retainedIn(project: string) {
    for (const [key, { calls, changed }] of retained)
      if (!calls.size && Date.now() - changed > RETAINED_MS) retained.delete(key)
    return [...retained.values()].filter(({ page }) => isIn(project, page))
  }

  const awaitsConfirmation = (project: string) => retainedIn(project).some(({ calls }) => calls.size)
  const isReady = ({ state, hasStrayCalls, page }: PageConnection) =>
    !!state && !hasStrayCalls && !awaitsConfirmation(page.projectId)

  function drop(connection: PageConnection, reason = '画布连接已断开') {
    if (!connections.delete(connection)) return
    const { page, state, running } = connection
    const earlier = retainedIn(page.projectId).find(view => view.page.viewId === page.viewId)
    retained.set(keyOf(page), {
      page,
      paths: [...new Set([...(earlier?.paths ?? []), ...toolWorkspaceStatePaths(state)])],
      calls: new Set([...(earlier?.calls ?? []), ...running]),
      silent: !state,
      changed: Date.now(),
    })
    connection.close(reason)
  }

  return {
    /** In the order in which they came. */
    all: () => [...connections],
    inProject,
    isReady,
    drop,
    hasUnconfirmedCalls: (project: string) =>
      awaitsConfirmation(project) || inProject(project).some(one => one.hasStrayCalls),

    connect(page: PageIdentity, response: ServerResponse) {
      if (inProject(page.projectId).some(other => other.page.id === page.id))
        throw failure('控制连接已存在，请使用新的连接标识', 409)
      if (ofView(page)) throw failure('页面控制连接已存在，请等待原连接关闭', 409)
      const connection = new PageConnection(page, response)
      connections.add(connection)
      response.once('close', () => drop(connection))
    },

    report(connection: PageConnection, revision: number, state: McpPageState) {
      if (revision <= connection.revision) return
      Object.assign(connection, { revision, state })
      const key = keyOf(connection.page)
      const calls = retained.get(key)?.calls
      if (!calls?.size || state.executingCalls?.every(id => !calls.has(id))) retained.delete(key)
    },

    /** The page says that a call has ended whose result was lost. */
    settle(view: View, callId: string) {
      const connection = ofView(view)
      if (connection?.running.includes(callId)) connection.settledCalls.add(callId)
      connection?.finish(callId, { error: '画布操作已完成，但结果未回传，请重新读取画布或节点状态确认' })
      const left = retained.get(keyOf(view))
      if (left?.calls.delete(callId)) Object.assign(left, { silent: false, changed: Date.now() })
    },

    async callPage(project: string, name: string, args: JsonRecord, signal: AbortSignal) {
      const [connection, second] = inProject(project)
      if (!connection && connections.size)
        throw failure('当前打开的项目与 MCP 配置不一致，请打开配置对应的项目，或重新复制 MCP 配置', 409)
      if (!connection) throw failure('请先打开Quorvex画布并在设置中开启 MCP，保持应用运行', 409)
      if (second) throw severalPages()
      if (!(isCanvasStop({ name, args }) ? connection.state : isReady(connection)))
        throw failure('画布正在同步状态或等待旧操作结束，请稍后重新读取应用状态', 409)
      return connection.call(name, args, signal)
    },

    describe(connection: PageConnection) {
      const { page, state, running, queue } = connection
      return {
        id: page.id,
        projectId: page.projectId,
        ready: isReady(connection),
        directory: state?.directory ?? null,
        canvasId: state?.canvasId ?? null,
        panel: state?.panel ?? 'canvas',
        busy: running.length > 0 || awaitsConfirmation(page.projectId),
        queued: queue.length,
      }
    },

    fileViews: (project: string): CanvasFileView[] => [
      ...inProject(project).map(({ state, running }) => ({
        paths: toolWorkspaceStatePaths(state),
        uncertain: !state,
        busy: running.length > 0,
      })),
      ...retainedIn(project).map(({ paths, silent, calls }) => ({
        paths,
        uncertain: silent || calls.size > 0,
      })),
    ],

    /** Lets go of what pages have left that can no longer change anything. */
    forget(isMeant: (page: PageIdentity) => boolean) {
      for (const [key, { page }] of retained) if (isMeant(page)) retained.delete(key)
    },
  }
}
