/*
 * Connects outside agents with the pages that the current owner has open. callPage picks the one
 * page of a project, works out which canvas the call is meant for, and hands it over. Ordinary
 * calls wait in a queue that belongs to the connection, while stops and media work are sent at
 * once. Losing the connection or aborting the signal ends the wait, and the error then says
 * whether the call had already gone out.
 */
import type { ServerResponse } from 'node:http'
import type { PageConnection, PageIdentity, PageOutcome, Wire } from '#agent-core/page-line/page-connection'
import type { PageLine } from '#agent-core/page-line/page-line'
import { toolFailureText } from '#agent-core/tool-failure'
import { captureCanvasControlTarget, isCanvasStop, isMediaWork } from '#contracts/agent/canvas-control'
import { CANVAS_TOOLS, PROJECT_TOOLS } from '#contracts/agent/canvas-tools'
import { failure } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import type { JsonRecord } from '#contracts/json'
import { untilAborted } from '#contracts/until-aborted'
import { t } from '#runtime-core/translation'
import type { CallPlace } from './known-places.ts'

export type McpPages = ReturnType<typeof createMcpPages>

const EVENTS: Wire = {
  headers: {
    'content-type': 'text/event-stream; charset=utf-8',
    'cache-control': 'no-cache, no-transform',
    connection: 'keep-alive',
    'x-accel-buffering': 'no',
  },
  // In an event stream a blank line ends the event. The heartbeat below starts with a colon, which
  // makes it a comment that the page's event handlers do not see.
  write: message => `data: ${JSON.stringify(message)}\n\n`,
  heartbeat: ': keepalive\n\n',
  heartbeatMs: 20_000,
}

export const severalPages = () => failure('检测到多个画布页面，请关闭多余的页面，只保留一个后再试', 409)

/** Outside agents at the line to the open pages. A page gets one of their calls at a time; those that stop something go past the others. */
export function createMcpPages(line: PageLine, currentOwner: () => string) {
  // Weak keys let a queue disappear together with its connection. The waiting count covers calls
  // whose turn has not come.
  const turns = new WeakMap<PageConnection, { inTurn: ReturnType<typeof createQueue>; waiting: number }>()
  // The owner is asked for anew on each use, so after a change of account the former owner's pages
  // drop out at once.
  const all = () => line.all().filter(({ page }) => page.owner === currentOwner())
  const inProject = (project: string) => all().filter(({ page }) => page.project === project)
  const awaitsConfirmation = (project: string) => line.awaitsConfirmation(currentOwner(), project)
  const isReady = ({ state, hasStrayCalls, page }: PageConnection) =>
    !!state?.ready && !hasStrayCalls && !awaitsConfirmation(page.project)

  function turnOf(connection: PageConnection) {
    const turn = turns.get(connection) ?? { inTurn: createQueue(), waiting: 0 }
    turns.set(connection, turn)
    return turn
  }

  function pageFor(project: string, isStop: boolean) {
    // A second match is refused rather than guessed at. With no match, the error tells a page open
    // on another project from no page at all.
    const [connection, second] = inProject(project)
    if (!connection && all().length)
      throw failure('当前打开的项目与 MCP 配置不一致，请打开配置对应的项目，或重新复制 MCP 配置', 409)
    if (!connection) throw failure('请先打开Quorvex画布并在设置中开启 MCP，保持应用运行', 409)
    if (second) throw severalPages()
    // A stop needs no more than a known state, since it has to get through while the page is busy.
    // Other calls need a ready page with no stray or unconfirmed work.
    if (!(isStop ? connection.state : isReady(connection)))
      throw failure('画布正在同步状态或等待旧操作结束，请稍后重新读取应用状态', 409)
    return connection
  }

  async function handOver(
    connection: PageConnection,
    call: Parameters<PageConnection['call']>[0],
    signal: AbortSignal,
  ) {
    const outcome = Promise.withResolvers<PageOutcome>()
    let isSent = false
    async function send() {
      // A call given up while it waited is dropped here unsent, and the queue moves on.
      if (signal.aborted || connection.lost.aborted) return
      isSent = true
      const { answer, ended } = connection.call(call, signal)
      outcome.resolve(answer)
      // The answer goes to the caller as soon as it comes, but the turn lasts until the page has
      // ended the call. Without this wait the next call could start beside one that is still
      // running.
      await ended
    }
    const turn = turnOf(connection)
    function sendInTurn() {
      // Counts down even for a call that was given up, so such calls show as queued until their
      // turn comes.
      turn.waiting--
      return send()
    }
    // These skip the queue and are not counted as waiting.
    if (isCanvasStop(call) || isMediaWork(call)) void send()
    else {
      turn.waiting++
      void turn.inTurn(sendInTurn)
    }
    const given = AbortSignal.any([signal, connection.lost])
    // isSent is read when the wait fails, not when it begins, so the message fits what had
    // happened by then.
    return untilAborted(outcome.promise, given).catch(reason => {
      throw failure(interruption(toolFailureText(reason), isSent), 409)
    })
  }

  return {
    /** In the order in which they came. */
    all,
    /** The connections without those that a page still has in the project that it has left. */
    current: () =>
      all().filter((one, _, list) => one === list.findLast(({ page }) => page.viewId === one.page.viewId)),
    inProject,
    isReady,
    drop: (connection: PageConnection, reason: string) => line.drop(connection, failure(reason, 409)),
    hasUnconfirmedCalls: (project: string) =>
      awaitsConfirmation(project) || inProject(project).some(({ hasStrayCalls }) => hasStrayCalls),
    forget: (project: string) => line.forget(page => page.project === project),
    /** Once the page has ended what outside agents have asked of it. */
    idle: (connection: PageConnection) => turnOf(connection).inTurn.idle(),

    connect(page: PageIdentity, response: ServerResponse) {
      if (inProject(page.project).some(other => other.page.connectionId === page.connectionId))
        throw failure('控制连接已存在，请使用新的连接标识', 409)
      // Compares within one project. The same view may still have a connection under the project
      // it left, which current filters out.
      if (inProject(page.project).some(other => other.page.viewId === page.viewId))
        throw failure('页面控制连接已存在，请等待原连接关闭', 409)
      line.connect(page, response, EVENTS).send({ type: 'ready' })
    },

    /** Has the page carry out a tool on what the user sees. Afterwards the place names the canvas on which that was. */
    async callPage(place: CallPlace, name: string, args: JsonRecord, signal: AbortSignal) {
      const isStop = isCanvasStop({ name, args })
      const connection = pageFor(place.project, isStop)
      // pageFor has made sure of the state, for stops as well as for other calls.
      const { directory, canvasId } = connection.state!
      // The canvas that the place knows goes before the one on screen: with 'a' known and 'b'
      // shown, the call is aimed at 'a'.
      const target = captureCanvasControlTarget({ directory, canvasId: place.knownCanvas ?? canvasId })
      if (needsNoCanvas(name)) delete target.expectedCanvasId
      const outcome = await handOver(connection, { name, args, ...target, outside: true }, signal)
      // Comes before the error check, so the place is brought up to date even when the tool
      // failed.
      if (typeof outcome.canvasId === 'string') place.canvasId = outcome.canvasId
      // Compared with undefined, so an error of null is still a failure and gets the general text.
      if (outcome.error !== undefined) throw failure(String(outcome.error || '画布操作失败'))
      return outcome.result ?? null
    },

    describe(connection: PageConnection) {
      const { page, state, running } = connection
      return {
        id: page.connectionId,
        projectId: page.project,
        ready: isReady(connection),
        directory: state?.directory ?? null,
        canvasId: state?.canvasId ?? null,
        panel: state?.panel ?? 'canvas',
        busy: running.length > 0 || awaitsConfirmation(page.project),
        queued: turnOf(connection).waiting,
      }
    },
  }
}

/**
 * A name in neither list gives undefined, so its call keeps the expected canvas.
 */
const needsNoCanvas = (name: string) =>
  [...CANVAS_TOOLS, ...PROJECT_TOOLS].find(tool => tool.name === name)?.needsNoCanvas

const interruption = (reason: string, isSent: boolean) =>
  isSent
    ? t`${reason}；已下发操作的结果待确认，可能已经保存；请先读取画布、节点或任务状态，不要直接重复执行`
    : t`${reason}；操作尚未下发到画布，未执行`
