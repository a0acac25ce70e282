/*
 * Takes a tool call from a request to its result. `call` queues it in a lane; once its turn comes,
 * `projectOf` settles the project, `execute` refuses what rests on a wrong idea of the open
 * project, and `carryOut` picks the tool. `turn` and `visit` are shared between the queued work
 * and the code that answers for it, while `cancellable` lets a separate cancel request reach a
 * call still awaiting its answer. Errors from the work become tool results too, which name the
 * place if one was reached.
 */
import { toolFailureText } from '#agent-core/tool-failure'
import { movedAway } from '#contracts/agent/canvas-control'
import { toolOutput } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import { withWorkspaceProject } from '#runtime-core/http/request-project'
import type { McpRequestAccess } from './activity.ts'
import { type CallPlace, createKnownPlaces } from './known-places.ts'
import { createLanes, type LaneCall } from './lanes.ts'
import { createLongCalls } from './long-calls.ts'
import { createOwnTools, type McpParts } from './own-tools.ts'
import { severalPages } from './pages.ts'
import { laneOf } from './tool-traits.ts'

/** One request at the endpoint, as its tool calls see it. */
export type McpCaller = {
  access: McpRequestAccess
  /** The project that its address is bound to, or "". */
  explicitProject: string
  /** Tells agents apart. */
  identity: string
  signal: AbortSignal
  assertAuthorized(): Promise<void>
}

/**
 * `signal` changes on the way down: `call` puts in one that it can stop itself, and `execute`
 * joins that with the end of the activity.
 */
type ToolCall = { name: string; args: JsonRecord; id: string | number; signal: AbortSignal }

/** Gives each call its turn, its project and whoever carries it out. */
export function createToolCalls(parts: McpParts) {
  const { options, pages, activity, source, catalogue } = parts
  const inLane = createLanes()
  const longCalls = createLongCalls(options)
  const ownTools = createOwnTools(parts, longCalls)
  // Keyed by controller rather than by agent and id, so that two calls with the same key both stay
  // visible: `cancel` has to see the second.
  const cancellable = new Map<AbortController, string>()
  const places = createKnownPlaces()
  // JSON keeps the types of ids apart: for identity "a", id 1 gives `["a",1]` and id "1" gives
  // `["a","1"]`.
  const keyOf = ({ identity }: McpCaller, id: unknown) => JSON.stringify([identity, id])
  // at another address an agent knows another project
  const agentOf = (caller: McpCaller) => keyOf(caller, caller.explicitProject)

  async function projectOf(name: string, { explicitProject }: McpCaller) {
    if (explicitProject) return explicitProject
    const open = pages.current().map(({ page }) => page.project)
    // Two open pages of one project count as 2 for a tool that needs a page, since either could be
    // meant, but as 1 for other tools.
    const choices = catalogue.needsPage(name) ? open.length : new Set(open).size
    if (choices > 1 && !catalogue.definitionOf(name).needsNoProject) throw severalPages()
    return open[0] ?? options.lastProject()
  }

  async function carryOut({ name, args, id, signal }: ToolCall, place: CallPlace, isBound: boolean) {
    const own = ownTools[name]
    if (own) return own(args, { place, isBound, signal })
    if (catalogue.needsPage(name))
      return source.forModel({ name, args }, await pages.callPage(place, name, args, signal))
    const isMeant = (tool: { name: string }) => tool.name === name
    // The host is asked only if neither the server nor the stores know the name, so theirs win
    // over a tool of the device.
    const tool =
      [...source.server(signal), ...source.stores].find(isMeant) ??
      (await source.host({ signal })).find(isMeant)
    if (!tool?.execute) throw failure('设备访问尚未开启或授权已撤销，请在设置中开启后重试', 403)
    return tool.execute(args, { signal, toolCallId: String(id) })
  }

  async function execute(call: ToolCall, caller: McpCaller, place: CallPlace) {
    const { project } = place
    // Set before the refusals below, so that the access names the project even when the call is
    // turned down.
    caller.access.projectId = project
    const isBound = caller.explicitProject !== ''
    // Both refusals come before the activity starts, so the tool hasn't run. An address that names
    // its project is exempt: which page is open doesn't move it.
    if (!isBound && place.isMistaken && catalogue.readsNodes(call))
      throw nodesElsewhere((await options.assertProjectAccess(project)).name)
    if (!isBound && place.isUnknown && (await catalogue.changesProject(call)))
      throw movedAway((await options.assertProjectAccess(project)).name, 'switchProject')
    return activity.execute(project, async ended => {
      const signal = AbortSignal.any([ended, call.signal])
      await caller.assertAuthorized()
      signal.throwIfAborted()
      const result = await withWorkspaceProject(project, () =>
        source.run(() => carryOut({ ...call, signal }, place, isBound)),
      )
      // A tool may finish in spite of an abort, or after authorization was withdrawn. Its result
      // is then withheld, but nothing here undoes what it changed.
      signal.throwIfAborted()
      await caller.assertAuthorized()
      return result
    })
  }

  return {
    greet: (caller: McpCaller) => places.greet(agentOf(caller)),

    /** Never fails: whatever goes wrong is the tool's result. Its last part names project and canvas. */
    async call(call: ToolCall, caller: McpCaller) {
      const cancelled = new AbortController()
      cancellable.set(cancelled, keyOf(caller, call.id))
      // of a call that outlives its request, only its agent's own word is the end
      const asked = AbortSignal.any([cancelled.signal, caller.signal, call.signal])
      // `AbortSignal.any` can't be unlinked from its sources, hence a controller of its own:
      // `outlived` takes the listener off, and `stop` can still abort the work afterwards.
      const stopped = new AbortController()
      const { signal } = stopped
      const stop = () => stopped.abort(asked.reason)
      // A signal that has already aborted fires no further event.
      if (asked.aborted) stop()
      asked.addEventListener('abort', stop)
      const agent = agentOf(caller)
      // Asked for when the call comes in, not when its turn comes, as calls ahead of it may move
      // the agent meanwhile.
      const belief = places.beliefOf(agent)
      const turn: LaneCall = { lane: laneOf(catalogue.definitionOf(call.name), call.args), agent }
      // Filled in the lane, read outside it. If the call fails before its project is settled,
      // `place` stays empty and the answer has no part about it.
      const visit: { place?: CallPlace; hasWorked?: boolean } = {}
      try {
        const work = inLane(turn, signal, async () => {
          const place = (visit.place = places.enter(belief, await projectOf(call.name, caller)))
          const result = await execute({ ...call, signal }, caller, place)
          // Once `outlived` has run, the agent has had its answer without this result, so the work
          // no longer counts as seen by it.
          visit.hasWorked = (turn.lane === 'write' || turn.lane === 'switch') && !turn.isToldOf
          if (visit.hasWorked) places.leave(agent, belief, place, true) // before those that wait for it begin
          return result
        })
        const result = await longCalls.answer(work, {
          place: () => visit.place,
          stop: reason => stopped.abort(reason),
          outlived() {
            turn.isToldOf = true
            asked.removeEventListener('abort', stop)
          },
        })
        return { content: [...toolOutput(result).content, ...named(visit.place)] }
      } catch (error) {
        return { isError: true, content: [textPart(toolFailureText(error)), ...named(visit.place)] }
      } finally {
        // whoever only asks for a node doesn't look at where it was looked for
        if (visit.place && !visit.hasWorked && !catalogue.readsNodes(call))
          places.leave(agent, belief, visit.place, false)
        // The entry goes with the answer: if the work outlives that, this id cancels nothing from
        // then on.
        cancellable.delete(cancelled)
      }
    },

    /** A cancellation is a request of its own. Two agents that look alike may use the same id: then nothing is stopped. */
    cancel(caller: McpCaller, id: unknown) {
      const [meant, second] = [...cancellable].filter(([, key]) => key === keyOf(caller, id))
      // The reason passes through `asked` and `stop` to the signal that the tool was given.
      if (!second) meant?.[0].abort(failure('MCP 调用已取消', 499))
    },
  }
}

const nodesElsewhere = (project: string) =>
  failure(
    msg`用户现在打开的是项目“${project}”，没有在其中查找节点。请先用 ${'switchProject'} 切换，或用 ${'getCanvas'} 读取现在打开的画布`,
    409,
  )

const textPart = (text: string) => ({ type: 'text' as const, text })
/**
 * JSON drops undefined fields: project "p1" without a canvas gives `{"projectId":"p1"}`.
 */
const named = (place?: CallPlace) =>
  place ? [textPart(JSON.stringify({ projectId: place.project, canvasId: place.canvasId ?? undefined }))] : []
