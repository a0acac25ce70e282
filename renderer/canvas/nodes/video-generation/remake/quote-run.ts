import { failure } from '#contracts/errors'
import type { GenerationQuote } from '#contracts/generation/generation-records'
import type { ReferenceHistoryEntry } from '#contracts/generation/reference-history'
import { totalPoints } from '#renderer/canvas/node-kit/generation/job/held-quote'
import { prepareRun } from './prepare-run.ts'
import {
  archived,
  configurationKeys,
  hasAllOutputs,
  preparedFiles,
  runKey,
  unsentParts,
  type RemakeConfiguration,
} from './remake-run.ts'
import { assertAssets, partOrder, type RemakeWork } from './remake-work.ts'

/** What it costs to finish a run. */
export type RunPrice = {
  points: number
  /** Of the parts that are still to be ordered, by id. */
  quotes: ReadonlyMap<string, GenerationQuote | undefined>
  runKey: string
}

/** Brings the node's run up to date with its configuration, and asks the price of each part that is still missing. */
export async function quoteRun(
  work: RemakeWork,
  configuration: RemakeConfiguration,
  referenceHistory: ReferenceHistoryEntry[],
): Promise<RunPrice> {
  work.check()
  await takeOtherSound(work, configuration)
  await prepareRun(work, configuration, referenceHistory)

  const run = work.data.segmentRemakeRun!
  const price = { points: 0, quotes: new Map<string, GenerationQuote | undefined>(), runKey: runKey(run) }
  const orders = unsentParts(run).map(part => [part.id, partOrder(work, run, part)] as const)
  if (orders.length) await assertAssets(work, run, preparedFiles(run))
  for (const [id, order] of orders) {
    const { points = NaN, quote } = await work.step(work.client.estimateVideo(order, work.signal))
    if (!(points >= 0 && points < Infinity)) throw failure('当前参数报价失败，请稍后重试', 503)
    price.points = totalPoints(price.points + points)
    price.quotes.set(id, quote)
  }
  return price
}

/** Where all clips are there and only the sound is to be another, they are merged again and nothing is paid. */
async function takeOtherSound({ data, persist }: RemakeWork, configuration: RemakeConfiguration) {
  const run = data.segmentRemakeRun
  const keys = configurationKeys(configuration)
  if (
    !run ||
    !hasAllOutputs(run) ||
    run.paidInputKey !== keys.paidInputKey ||
    run.audio === configuration.audio
  )
    return
  data.segmentRemakeHistory = archived(data.segmentRemakeHistory, run)
  Object.assign(run, keys, { audio: configuration.audio, phase: 'paused' })
  await persist()
}
