import { failure } from '#contracts/errors'
import type { GenerationQuote } from '#contracts/generation/generation-records'
import type { ReferenceHistoryEntry } from '#contracts/generation/reference-history'
import { totalPoints } from '#renderer/canvas/node-kit/generation/job/held-quote'
import type { SegmentRemakeDraft } from '#renderer/canvas/tools/video/rules/remake-draft'
import { isSamePrompt } from './default-prompt.ts'
import { prepareRun } from './prepare-run.ts'
import {
  archived,
  configurationKeys,
  hasAllOutputs,
  isMadeWith,
  isUnfinished,
  preparedFiles,
  quoteKey,
  runKey,
  unsentParts,
  type RemakeConfiguration,
  type RemakeRequest,
  type SegmentRemakeRun,
} from './remake-run.ts'
import { assertAssets, partOrder, type RemakeWork } from './remake-work.ts'
import { splitSegmentPrompts } from './segment-prompt.ts'

/** What the user agrees to for one part. */
export type PartOffer = { prompt: string; quote?: GenerationQuote }

/** What it costs to finish a run. */
export type RunPrice = {
  points: number
  /** For the parts that are still to be ordered, by id. */
  offers: ReadonlyMap<string, PartOffer>
  runKey: string
}

/** Brings the node's run up to date with its configuration, and asks the price of each part that is still missing. */
export async function quoteRun(
  work: RemakeWork,
  configuration: RemakeConfiguration,
  referenceHistory: ReferenceHistoryEntry[],
): Promise<RunPrice> {
  work.check()
  await recogniseRun(work, configuration)
  if (!isMadeWith(work.data.segmentRemakeRun, configurationKeys(configuration).configurationKey))
    await prepareRun(work, configuration, referenceHistory)

  const run = work.data.segmentRemakeRun!
  const price = { points: 0, offers: new Map<string, PartOffer>(), runKey: runKey(run) }
  const unsent = unsentParts(run)
  const prompts = unsent.length ? splitSegmentPrompts(configuration.request.prompt, run.parts) : []
  const orders = unsent.map(part => {
    const prompt = prompts[run.parts.indexOf(part)]!
    return { id: part.id, prompt, order: partOrder(work, run, { ...part, prompt }) }
  })
  if (orders.length) await assertAssets(work, run, preparedFiles(run))
  for (const { id, prompt, order } of orders) {
    const { points = NaN, quote } = await work.step(work.client.estimateVideo(order, work.signal))
    if (!(points >= 0 && points < Infinity)) throw failure('当前参数报价失败，请稍后重试', 503)
    price.points = totalPoints(price.points + points)
    price.offers.set(id, { prompt, quote })
  }
  return price
}

/**
 * Where all clips are there and were ordered as the node is now, nothing is to be paid. If only the sound is to be another,
 * they are merged again. Until they are merged at all it is free, whatever the words have become.
 */
async function recogniseRun({ data, persist }: RemakeWork, configuration: RemakeConfiguration) {
  const run = data.segmentRemakeRun
  const keys = configurationKeys(configuration)
  if (!run || !hasAllOutputs(run) || run.configurationKey === keys.configurationKey) return
  const isSame = run.configurationKey
    ? run.paidInputKey === keys.paidInputKey
    : wasOrderedAs(run, configuration)
  const hasOtherSound = run.audio !== configuration.audio
  if (!isSame && !(hasOtherSound && isUnfinished(run))) return
  if (hasOtherSound) {
    data.segmentRemakeHistory = archived(data.segmentRemakeHistory, run)
    Object.assign(run, { audio: configuration.audio, phase: 'paused' })
  }
  if (isSame) Object.assign(run, keys)
  else delete run.configurationKey
  await persist()
}

/** Part by part: they may have been ordered one after another, each with the words of its time. */
function wasOrderedAs({ paidInputKey, parts }: SegmentRemakeRun, configuration: RemakeConfiguration) {
  const [draft, request] = JSON.parse(paidInputKey) as [SegmentRemakeDraft, RemakeRequest]
  if (quoteKey({ ...configuration, draft, request }) !== quoteKey(configuration)) return false
  const prompts = splitSegmentPrompts(configuration.request.prompt, parts)
  return parts.every(({ prompt }, index) => isSamePrompt(prompt, prompts[index]!))
}
