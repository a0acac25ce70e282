import { failure } from '#contracts/errors'
import { isFruitless } from '#contracts/generation/generation-rules'
import { msg, type Message } from '#contracts/i18n/message'
import { clearCanvasMediaTask } from '#creative-core/canvas-media'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { isOthersJob } from '#renderer/canvas/node-kit/generation/job/job'
import { dropJob, noteJob, noteOthersJob } from '#renderer/canvas/node-kit/generation/job/open-job'
import { generationPendingError, type FollowedRequest, type GenerationFailure } from '#renderer/generation'
import { translateUi, userErrorText } from '#renderer/i18n'
import { mergeRemakeSegments } from './media/merge-segments.ts'
import type { PartOffer } from './quote-run.ts'
import { archived, hasAllOutputs, hasPaidWork, preparedFiles, runFolder, whatIsReady } from './remake-run.ts'
import {
  assertAssets,
  assertSource,
  MATERIAL_CHANGED,
  partFolder,
  partOrder,
  revisionOf,
  type RemakeWork,
} from './remake-work.ts'

export type RemakeStart = Required<Pick<FollowedRequest, 'onStatus' | 'shouldCancel'>> & {
  /** The parts that may be ordered, by id. */
  agreed: ReadonlyMap<string, PartOffer>
  /** Brings in what the main process has written into the canvas file. */
  takeStored: () => Promise<void>
  tell: (status: Message | string) => void
  show: (result: MediaValue) => void
}

const MISFIT = '重拍结果时长与所选片段相差太多，未能拼回原视频，可在历史记录中找到它'

/** Fetches what is under way, orders what was agreed to, one part after another, and merges once all are there. */
export async function generateParts(work: RemakeWork, start: RemakeStart) {
  const run = () => work.data.segmentRemakeRun!
  const { id } = run()
  try {
    run().phase = 'generating'
    await work.persist()
    for (const index of run().parts.keys()) {
      const part = run().parts[index]!
      if (part.output || (!part.taskRequestId && !start.agreed.has(part.id))) continue
      start.tell(msg`正在处理片段 ${index + 1}/${run().parts.length}`)
      await generatePart(work, start, index)
    }
    if (!hasAllOutputs(run())) throw failure(whatIsReady(run()), 409)
    await merge(work, start)
    await work.persist()
  } catch (error) {
    if (run()?.id === id && run().phase !== 'complete') run().phase = 'paused'
    const told = error as GenerationFailure
    // the service tells what became of one part's credits, but others are paid for
    if (run()?.parts.some(({ output }) => output) && told.errorExplanation)
      told.errorExplanation = { ...told.errorExplanation, billing: '' }
    throw told
  }
}

/** The job's id is in the canvas file before it is ordered, and stays there until its end is known. */
async function generatePart(work: RemakeWork, start: RemakeStart, index: number) {
  const { client, signal, data } = work
  const run = () => data.segmentRemakeRun!
  const part = () => run().parts[index]!
  const runId = run().id
  const outputDirectory = partFolder(work, run(), part().id)
  const offer = start.agreed.get(part().id)
  let task = offer ? undefined : part().taskRequestId // another account's may be ordered anew
  let hasEnded = false

  const followed: FollowedRequest = {
    outputDirectory,
    shouldCancel: start.shouldCancel,
    onStatus(phase, ...more) {
      hasEnded = isFruitless({ status: phase })
      start.onStatus(phase, ...more)
    },
    async onTask(id) {
      if (id === task) return
      if (task) throw generationPendingError(undefined, task)
      // once something is paid for, the run's own copy of the film is what counts
      if (!hasPaidWork(run())) await assertSource(work)
      await assertAssets(work, run(), preparedFiles(run()))
      const { prompt } = offer!
      if (prompt !== part().prompt) delete run().configurationKey
      noteJob(part(), { taskRequestId: (task = id), prompt })
      part().state = 'pending'
      await work.persist()
    },
  }
  const order = () => ({
    ...partOrder(work, run(), { ...part(), prompt: offer!.prompt }),
    ...followed,
    expectedQuote: offer!.quote,
  })

  /** Every job is noted by the main process before it goes out: one of which it knows nothing was never ordered. */
  async function resume(id: string) {
    return client.resumeVideo(id, followed, signal).catch(async (error: GenerationFailure) => {
      if (error.status !== 404 || (await client.findVideoTask(outputDirectory, signal))) throw error
      hasEnded = true
      throw failure('未找到可取回的原任务，可以重新配置后生成。', 410)
    })
  }

  try {
    const [result, ...more] = await (task ? resume(task) : client.generateVideo(order(), signal))
    await work.step(start.takeStored())
    if (!result || more.length) throw failure('重拍任务未返回唯一片段，请从生成历史取回结果', 502)
    if ((part().taskRequestId ?? part().completedRequestId) !== task)
      throw generationPendingError(undefined, task!)
    Object.assign(part(), {
      output: { url: result.path, mimeType: result.mimeType },
      completedRequestId: task,
      state: 'complete',
    })
    clearCanvasMediaTask(part(), task!)
    delete part().error
  } catch (error) {
    if (run()?.id === runId && !part().output) {
      const { generationPending } = error as GenerationFailure
      if (task && isOthersJob(error as GenerationFailure)) noteOthersJob(task)
      if (task && hasEnded && !generationPending) dropJob(part(), task)
      const state = part().taskRequestId ? 'pending' : 'failed'
      Object.assign(part(), { state, error: userErrorText(error) })
    }
    throw error
  }
  await recordOutputs(work)
  await work.persist()
}

async function recordOutputs(work: RemakeWork) {
  const run = () => work.data.segmentRemakeRun!
  for (const { output } of run().parts) {
    if (!output || run().assetRevisions[output.url]) continue
    const revision = await revisionOf(work, output.url)
    if (!revision) throw failure(MATERIAL_CHANGED, 409)
    run().assetRevisions[output.url] = revision
  }
}

async function merge(work: RemakeWork, { tell, show, onStatus }: RemakeStart) {
  const run = () => work.data.segmentRemakeRun!
  await recordOutputs(work)
  const source = run().source.file.url
  const parts = run().parts.map(({ id, start, end, output }) => ({ id, start, end, path: output!.url }))
  const assertInputs = () => assertAssets(work, run(), [source, ...parts.map(({ path }) => path)])
  await assertInputs()
  run().phase = 'merging'
  tell('正在拼回原视频')
  onStatus('saving', null, '')
  await work.persist()

  const output = `${runFolder(work.nodeId, run())}/result-${crypto.randomUUID()}.mp4`
  const misfits = await work.step(
    mergeRemakeSegments(await work.ffmpeg(), { source, parts, output, audio: run().audio }, work.signal),
  )
  if (misfits.length === parts.length) {
    // trying again would end the same: the user gets what was paid for, and the node is free again
    show({ ...run().parts[0]!.output! })
    work.data.segmentRemakeHistory = archived(work.data.segmentRemakeHistory, run())
    delete work.data.segmentRemakeRun // which ends the work, so it saves no more: the canvas does, as after any change
    throw failure(MISFIT, 502)
  }
  await assertInputs()
  const result = { url: output, mimeType: 'video/mp4' }
  Object.assign(run(), { result, phase: 'complete' })
  for (const part of run().parts) if (misfits.includes(part.id)) part.error = translateUi(MISFIT)
  show({ ...result })
}
