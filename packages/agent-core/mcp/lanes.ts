import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'

const MOST_CALLS = 32

function assertRoom(taken: number) {
  if (taken >= MOST_CALLS) throw failure('画布待处理命令较多，请等待当前操作完成', 429)
}

/** The order of all outside agents' calls: writes take turns, reads run beside them, and a change of project holds both. */
export function createLanes() {
  const admitted = { read: 0, write: 0 }
  let writes: Promise<unknown> = Promise.resolve()
  let switching: Promise<unknown> | undefined

  return async function inLane<Result>(
    kind: 'read' | 'write' | 'switch',
    signal: AbortSignal,
    work: () => Promise<Result>,
  ) {
    const lane = kind === 'read' ? 'read' : 'write'
    assertRoom(admitted[lane])
    admitted[lane]++
    const done = Promise.withResolvers<void>()
    const earlier = writes
    if (lane === 'write') writes = earlier.then(() => done.promise)
    try {
      await untilAborted(Promise.resolve(lane === 'write' ? earlier : switching), signal)
      if (kind === 'switch') switching = done.promise
      return await work()
    } finally {
      admitted[lane]--
      done.resolve()
    }
  }
}
