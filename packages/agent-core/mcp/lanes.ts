import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'

/**
 * `read` overtakes whatever changes something, `look` doesn't. `write` changes a canvas or a project's files, `switch`
 * the project. `work` may take long and leaves the canvas alone; so does `film`, which ends with its page.
 */
export type Lane = 'read' | 'look' | 'write' | 'switch' | 'work' | 'film'

/** A call of an outside agent, from when it comes until it has ended. */
export type LaneCall = {
  lane: Lane
  agent: string
  /** Its own agent's earlier calls no longer hold it up. */
  isInLine?: boolean
  hasBegun?: boolean
  /** Its agent has been told that it goes on, and knows that when it makes the next. */
  isToldOf?: boolean
}

const MOST_CALLS = 32

/**
 * Whether a call that comes now has to wait until one that came before has ended, or at least until it has begun.
 *
 * Writes take turns among all agents. Work finds what its own agent has done before it, and no later write waits for it.
 * A change of project holds all, and begins once its own agent's work before it has found its place.
 */
export function waitsFor(call: LaneCall, earlier: LaneCall): 'end' | 'begin' | undefined {
  const isOwn = earlier.agent === call.agent
  const changes = earlier.lane === 'write' || earlier.lane === 'switch'
  if (earlier.lane === 'switch' && earlier.hasBegun) return 'end'
  if (call.lane === 'read' || earlier.lane === 'read') return undefined
  if (call.lane === 'write') return changes ? 'end' : undefined
  if (call.lane === 'switch') return changes || earlier.lane === 'film' ? 'end' : isOwn ? 'begin' : undefined
  return isOwn && earlier.lane !== 'look' && (changes || !earlier.isToldOf) ? 'end' : undefined
}

/**
 * Gives the calls of all outside agents their turns. A call joins the line of all once its own agent's earlier ones let
 * it: nobody else waits for what a server that an agent has started holds up.
 */
export function createLanes() {
  const underWay = new Map<LaneCall, Record<'begin' | 'end', PromiseWithResolvers<void>>>()

  function assertRoom({ lane }: LaneCall) {
    const taken = [...underWay.keys()].filter(call => groupOf(call.lane) === groupOf(lane)).length
    if (taken >= MOST_CALLS) throw failure('画布待处理命令较多，请等待当前操作完成', 429)
  }

  return async function inLane<Result>(call: LaneCall, signal: AbortSignal, work: () => Promise<Result>) {
    const earlier = (isMeant: (other: LaneCall) => boolean) =>
      [...underWay].map(([other, steps]) => {
        const step = other !== call && isMeant(other) && waitsFor(call, other)
        return step && steps[step].promise
      })
    assertRoom(call)
    const own = earlier(({ agent }) => agent === call.agent)
    const steps = { begin: Promise.withResolvers<void>(), end: Promise.withResolvers<void>() }
    underWay.set(call, steps)
    try {
      await untilAborted(Promise.all(own), signal)
      const inLine = earlier(({ agent, isInLine }) => agent !== call.agent && isInLine === true)
      call.isInLine = true
      await untilAborted(Promise.all(inLine), signal)
      call.hasBegun = true
      steps.begin.resolve()
      return await work()
    } finally {
      underWay.delete(call)
      steps.begin.resolve()
      steps.end.resolve()
    }
  }
}

const groupOf = (lane: Lane) => {
  if (lane === 'read') return 'read'
  return lane === 'write' || lane === 'switch' ? 'write' : 'work'
}
