import { msg, type Message } from '#contracts/i18n/message'
import { isRecord, type JsonRecord } from '#contracts/json'
import type { ReferenceHistoryEntry } from '#contracts/generation/reference-history'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { openJob } from '#renderer/canvas/node-kit/generation/job/open-job'
import type { RemakeRange, SegmentRemakeDraft } from '#renderer/canvas/tools/video/rules/remake-draft'

/** Whose sound the remade stretches have. */
export type RemakeAudio = 'original' | 'generated'

export type RemakePart = RemakeRange & {
  /** The stretch as it was cut out. */
  input: MediaValue
  /** The words that it was ordered with; before that, those of the node when the run was prepared. */
  prompt: string
  state: 'ready' | 'pending' | 'complete' | 'failed'
  /** Its job, until the result has been fetched. */
  taskRequestId?: string
  /** What the part said of another account's job, whose place its own has taken. */
  replacedTask?: JsonRecord
  completedRequestId?: string
  output?: MediaValue
  error?: string
}

/**
 * A remake as the canvas file keeps it. The main process writes finished parts into it too, and taking those in gives
 * the node another object: read it from the node after every wait.
 */
export type SegmentRemakeRun = {
  id: string
  /** With the run's own copy of the video. */
  source: SegmentRemakeDraft['source']
  draftSourcePath: string
  draftSourceRevision: string
  /** Of all files that the run owns, by path. */
  assetRevisions: Record<string, string>
  parts: RemakePart[]
  phase: 'ready' | 'generating' | 'paused' | 'merging' | 'complete'
  model: string
  ratio: string
  resolution: string
  parameters: JsonRecord
  audio: RemakeAudio
  generateAudio: boolean
  /** The run's own copies. */
  references: Record<'images' | 'audios', MediaValue[]>
  referenceFingerprint?: string
  referenceHistory?: ReferenceHistoryEntry[]
  /** Of the settings and words that the parts were ordered with; absent once one was ordered with others. */
  configurationKey?: string
  paidInputKey: string
  result?: MediaValue
}

type SentFile = { path: string; mimeType: string }

/** What the node's settings ask of every stretch. */
export type RemakeRequest = Pick<
  SegmentRemakeRun,
  'model' | 'ratio' | 'resolution' | 'parameters' | 'generateAudio'
> &
  Record<'images' | 'videos' | 'audios', SentFile[]> & { prompt: string }

export type RemakeConfiguration = { draft: SegmentRemakeDraft; request: RemakeRequest; audio: RemakeAudio }

/** Keys are kept in the canvas file and compared as texts, so the order of members must not matter. */
export const keyOf = (value: unknown) =>
  JSON.stringify(value, (_, inner: unknown) =>
    isRecord(inner)
      ? Object.fromEntries(
          Object.keys(inner)
            .sort()
            .map(key => [key, inner[key]]),
        )
      : inner,
  )

export const configurationKeys = ({ draft, request, audio }: RemakeConfiguration) => ({
  configurationKey: keyOf([draft, request, audio]),
  paidInputKey: keyOf([draft, request]),
})

/** All that the price depends on. */
export const quoteKey = ({ draft, request }: RemakeConfiguration) =>
  keyOf([draft, { ...request, prompt: '' }])

/** Stays the same while the run makes progress. The words belong to the order: `configurationKey` has them. */
export function contentFingerprint(run: SegmentRemakeRun) {
  const { id, source, model, ratio, resolution, parameters, audio, generateAudio, references } = run
  const parts = run.parts.map(({ id, start, end, input }) => [id, start, end, input])
  const files = preparedFiles(run).map(path => [path, run.assetRevisions[path]])
  return keyOf([
    id,
    source,
    files,
    model,
    ratio,
    resolution,
    parameters,
    audio,
    generateAudio,
    references,
    parts,
  ])
}

/** What a price is for. */
export const runKey = (run: SegmentRemakeRun) =>
  keyOf([contentFingerprint(run), unsentParts(run).map(({ id }) => id)])

/** Also those that another account has ordered: whoever is signed in can wait for it, or order them anew. */
export const unsentParts = ({ parts }: SegmentRemakeRun) =>
  parts.filter(part => !part.output && !openJob(part.taskRequestId))

/** The part whose result is still to be fetched. */
export const partInFlight = (run?: SegmentRemakeRun) =>
  run?.parts.find(part => openJob(part.taskRequestId) && !part.output)

/** Whoever has paid for it. */
export const hasPaidWork = ({ parts }: SegmentRemakeRun) =>
  parts.some(({ output, taskRequestId }) => output || taskRequestId)
export const hasAllOutputs = (run?: SegmentRemakeRun) =>
  Boolean(run?.parts.length && run.parts.every(({ output }) => output))

/** The film was made with these very settings and words, so there's nothing to pay. */
export const isMadeWith = (run: SegmentRemakeRun | undefined, configurationKey: string) =>
  run?.phase === 'complete' && run.configurationKey === configurationKey

/** Paid work that isn't a video yet: nothing may take its place. */
export const isUnfinished = (run?: SegmentRemakeRun) =>
  run !== undefined && run.phase !== 'complete' && hasPaidWork(run)

/** What is there of an unfinished run that waits for the user; nothing while a part is still to be fetched. */
export function whatIsReady(run?: SegmentRemakeRun): Message | string {
  if (!isUnfinished(run) || partInFlight(run)) return ''
  const ready = run!.parts.filter(({ output }) => output).length
  if (ready === run!.parts.length) return '重拍片段已全部就绪，拼回原视频不再扣积分。'
  return msg`重拍片段已就绪 ${ready}/${run!.parts.length}，生成其余片段后会拼回原视频。`
}

/** Words still matter: something is to be ordered, and nothing is under way. */
export const takesWords = (run?: SegmentRemakeRun) =>
  !isUnfinished(run) || (unsentParts(run!).length > 0 && !partInFlight(run))

export const referenceCopies = ({ references }: SegmentRemakeRun) =>
  [...references.images, ...references.audios].map(({ url }) => url)

export const preparedFiles = (run: SegmentRemakeRun) => [
  run.source.file.url,
  ...run.parts.map(({ input }) => input.url),
  ...referenceCopies(run),
]

export const runFolder = (nodeId: string, { id }: Pick<SegmentRemakeRun, 'id'>) =>
  `${nodeAssetFolder(nodeId)}/segment-remake/${id}`

/** The history with the run as it is now; each result is in it once. */
export function archived(history: unknown, run: SegmentRemakeRun): SegmentRemakeRun[] {
  const earlier: SegmentRemakeRun[] = Array.isArray(history) ? history : []
  const isKept = earlier.some(({ id, result }) => id === run.id && result?.url === run.result?.url)
  return isKept ? earlier : [...earlier, JSON.parse(JSON.stringify(run))]
}
