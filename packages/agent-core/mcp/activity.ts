/*
 * Keeps track of open requests and running tools so that they can be ended together, for everyone
 * or for one project. Ending aborts the tools and then the requests, and its promise waits for the
 * tools to settle. Removing a project adds a mark that makes `assertProjectOpen` refuse it until
 * the removal is finished or cancelled.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { failure, type StatusError } from '#contracts/errors'
import type { McpOptions } from './mcp-options.ts'
import type { PageConnection } from '#agent-core/page-line/page-connection'
import type { McpPages } from './pages.ts'

export type McpActivity = ReturnType<typeof createMcpActivity>

/** One request at the endpoint. A call moves it to the project that it works on. */
export type McpRequestAccess = { projectId: string; revoked?: StatusError; abort(reason: unknown): void }
type McpToolExecution = { projectId: string; controller: AbortController; done: Promise<unknown> }

const REMOVAL_WAIT_MS = 30_000
export const STOPPING = 'MCP 服务正在关闭，请稍后重试'
export const ACCESS_CHANGED = 'MCP 授权已关闭或更新，请重新连接'

/** What outside agents are doing just now, and the ways to end it. */
export function createMcpActivity({ assertProjectAccess }: McpOptions, pages: McpPages) {
  const requests = new Set<McpRequestAccess>()
  const executions = new Set<McpToolExecution>()
  const closing = new Set<string>()
  let stopping = false

  function assertRunning() {
    if (stopping) throw failure(STOPPING, 503)
  }

  async function assertProjectOpen(project: string) {
    await assertProjectAccess(project)
    // Checked after the wait, since the service may have begun to stop meanwhile.
    assertRunning()
    if (closing.has(project)) throw failure('项目正在关闭，请稍后重试', 409)
  }

  /** Resolves when the tools have ended. */
  function revoke(reason: StatusError, { project = '', toTools = reason } = {}) {
    // An empty project means all of them.
    const isMeant = ({ projectId }: { projectId: string }) => !project || projectId === project
    const running = [...executions].filter(isMeant)
    for (const { controller } of running) controller.abort(toTools)
    // The first reason stays: a request revoked again is aborted with the reason it already had.
    for (const request of [...requests].filter(isMeant)) request.abort((request.revoked ??= reason))
    // Tools that fail because of the abort don't make this reject.
    return Promise.allSettled(running.map(({ done }) => done))
  }

  async function endAll(message: string, status: number) {
    const ended = revoke(failure(message, status))
    // Pages that the chat's agent uses stay connected. Removing a project drops those too.
    for (const connection of pages.all().filter(isOnlyOurs)) pages.drop(connection, message)
    await ended
  }

  function assertAllConfirmed(project: string) {
    if (pages.hasUnconfirmedCalls(project))
      throw failure('项目仍有断线前的操作待确认，项目未删除；请等待原页面操作结束并重新连接后再试', 409)
  }

  async function vacate(project: string) {
    const connections = pages.inProject(project)
    const idle = connections.map(pages.idle)
    const toTools = failure('项目正在删除，操作已取消', 409)
    const ended = revoke(failure('项目正在删除，本次调用已取消，请重新发起', 409), { project, toTools })
    // Gives false once the tools have ended and the pages are idle, or true after 30 seconds. The
    // timer doesn't keep the process alive.
    const isLate = await Promise.race([
      Promise.all([ended, ...idle]).then(() => false),
      delay(REMOVAL_WAIT_MS, true, { ref: false }),
    ])
    if (isLate) throw failure('项目操作尚未停止，项目未删除，请稍后重试', 409)
    // Asked again, because a call may have lost its page during the wait. Both refusals come
    // before any page is dropped.
    assertAllConfirmed(project)
    for (const connection of connections) pages.drop(connection, '项目正在删除，画布连接已关闭')
  }

  return {
    requests,
    assertRunning,
    assertProjectOpen,

    async execute<Result>(projectId: string, work: (signal: AbortSignal) => Promise<Result>) {
      const controller = new AbortController()
      const execution = { projectId, controller, done: work(controller.signal) }
      executions.add(execution)
      // Taken off the list on success and failure alike, or later removals would go on aborting a
      // finished call.
      return execution.done.finally(() => executions.delete(execution))
    },

    // Doesn't wait for the tools, and unlike `stop` leaves the service open to new calls.
    disconnectUser: () => void endAll(ACCESS_CHANGED, 401),

    stop() {
      stopping = true
      return endAll('MCP 服务已停止', 503)
    },

    /** Ends all work in the project, and refuses more until one of the two answers is called. */
    async prepareProjectRemoval(project: string) {
      await assertProjectOpen(project)
      assertAllConfirmed(project)
      // Set only after the checks, so a refused removal changes nothing, but before the work is
      // ended, so that no new work gets past `assertProjectOpen` meanwhile.
      closing.add(project)
      const cancel = () => void closing.delete(project)
      // A failed attempt opens the project again, though the calls it aborted stay cancelled.
      await vacate(project).catch(error => {
        cancel()
        throw error
      })
      return {
        cancel,
        async finish() {
          pages.forget(project)
          cancel()
        },
      }
    },
  }
}

/** The chat's agent works over the others too. */
const isOnlyOurs = ({ page }: PageConnection) => page.key === undefined
