import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'

const MOST_CALLS = 32

function assertRoom(taken: number) {
  if (taken >= MOST_CALLS) throw failure('画布待处理命令较多，请等待当前操作完成', 429)
}

/**
 * The order of all outside agents' calls: writes take turns, and so does work on media beside them; reads wait for
 * neither, and a change of project holds all.
 */
export function createLanes() {
  const admitted = { read: 0, write: 0, media: 0 }
  const last: Record<'write' | 'media', Promise<unknown>> = {
    write: Promise.resolve(),
    media: Promise.resolve(),
  }
  let switching: Promise<unknown> | undefined

  return async function inLane<Result>(
    kind: 'read' | 'write' | 'media' | 'switch',
    signal: AbortSignal,
    work: () => Promise<Result>,
  ) {
    const lane = kind === 'switch' ? 'write' : kind
    assertRoom(admitted[lane])
    admitted[lane]++
    const done = Promise.withResolvers<void>()
    // work on media would end with its project
    const earlier = lane !== 'read' && Promise.all([last[lane], kind === 'switch' && last.media])
    if (earlier) last[lane] = earlier.then(() => done.promise)
    try {
      await untilAborted(Promise.all([earlier, lane !== 'write' && switching]), signal)
      if (kind === 'switch') switching = done.promise
      return await work()
    } finally {
      admitted[lane]--
      done.resolve()
    }
  }
}
