/*
 * Prepares the files and the record of a segment remake before anything is ordered. The run is put
 * together apart from the node: the source is copied and cut, references are copied, and the
 * revision of each file is noted in `assetRevisions`. Only when this has succeeded is the run put
 * on the node and persisted, and files no longer needed are removed after that. A ready run with
 * the same source and ranges lends its cuts to the new one.
 */
import { failure } from '#contracts/errors'
import type { ReferenceHistoryEntry } from '#contracts/generation/reference-history'
import { copyData } from '#renderer/canvas/core/graph/stored-records'
import { assertEditMaterials } from '#renderer/canvas/tools/video/rules/edit-material'
import {
  remakeModels,
  type RemakeRange,
  type SegmentRemakeDraft,
} from '#renderer/canvas/tools/video/rules/remake-draft'
import { cutRemakeSegment } from './media/cut-segment.ts'
import { normalizeRemakeRanges } from './remake-ranges.ts'
import {
  archived,
  configurationKeys,
  hasPaidWork,
  isUnfinished,
  keyOf,
  preparedFiles,
  referenceCopies,
  runFolder,
  type RemakeConfiguration,
  type RemakeRequest,
  type SegmentRemakeRun,
} from './remake-run.ts'
import {
  assertAssets,
  assertSource,
  MATERIAL_CHANGED,
  partFolder,
  revisionOf,
  type RemakeWork,
} from './remake-work.ts'
import { splitSegmentPrompts } from './segment-prompt.ts'

/**
 * Gives the node a run that is ready to be ordered, on copies of its own of all that it needs. What is cut already is
 * used again, and paid work is never replaced. Where it fails, nothing is left of it.
 */
export async function prepareRun(
  work: RemakeWork,
  configuration: RemakeConfiguration,
  referenceHistory: ReferenceHistoryEntry[],
) {
  const { data, nodeId, files } = work
  const { draft, request, audio } = configuration
  const ranges = normalizeRemakeRanges(draft.ranges, draft.source.duration)
  if (!remakeModels([work.model]).length) throw failure('当前模型不支持片段重拍')
  // An unfinished run stays as it is, and the caller finds it still on the node.
  if (isUnfinished(data.segmentRemakeRun)) return
  await assertSource(work)
  const prompts = splitSegmentPrompts(request.prompt, ranges)

  // Kept apart from `run`, which is changed below, so that the two lists of files can be compared
  // afterwards.
  const before = copyData(data.segmentRemakeRun)
  const isReused = before !== undefined && isCutFor(before, draft, ranges)
  const { model, ratio, resolution, parameters, generateAudio } = request
  const run: SegmentRemakeRun = {
    ...(isReused ? copyData(before) : emptyRun(draft)),
    ...{ model, ratio, resolution, parameters, generateAudio, audio, referenceHistory },
    ...configurationKeys(configuration),
  }
  // what can't be removed is only a file that nothing names
  const remove = (paths: string[]) => Promise.allSettled(paths.map(path => files.discard(path, true)))
  // The paths that `one` has recorded and `other` hasn't. After a failure these are the new
  // copies; after success, the replaced ones.
  const notIn = (other: SegmentRemakeRun, one: SegmentRemakeRun) =>
    Object.keys(one.assetRevisions).filter(path => !(path in other.assetRevisions))
  try {
    if (!isReused) await cutParts(work, run, ranges)
    await copyReferences(work, run, request)
    await assertAssets(work, run, preparedFiles(run))
    // Looked at again because the node may have got an unfinished run during the awaited work, and
    // that one must not be replaced.
    if (isUnfinished(data.segmentRemakeRun)) throw failure('画布节点已变化，请重新操作', 409)
  } catch (error) {
    // A reused run still shares files with the one on the node, so only what was added may go. A
    // new run's folder can go as a whole.
    await remove(isReused ? notIn(before, run) : [runFolder(nodeId, run)])
    throw error
  }

  // The prompts follow the order of the ranges, and so do the parts, whether just cut or matched
  // by `isCutFor`.
  run.parts.forEach((part, index) => (part.prompt = prompts[index]!))
  if (before?.phase === 'complete') data.segmentRemakeHistory = archived(data.segmentRemakeHistory, before)
  data.segmentRemakeRun = run
  await work.persist()
  // Old files go only after the new run is persisted; were that to fail first, the stored run
  // would still need them. The folder of a run with paid work stays.
  if (isReused) await remove(notIn(run, before))
  else if (before && !hasPaidWork(before)) await remove([runFolder(nodeId, before)])
}

function isCutFor(run: SegmentRemakeRun, { source }: SegmentRemakeDraft, ranges: RemakeRange[]) {
  // Parts hold more than a range does, so they are reduced to the same three fields. The source is
  // compared by `draftSourcePath`, as the run's own `source` points to its copy.
  const cut = run.parts.map(({ id, start, end }) => ({ id, start, end }))
  return (
    run.phase === 'ready' &&
    run.assetRevisions !== undefined &&
    keyOf([run.draftSourcePath, run.draftSourceRevision, run.source.nodeId, run.source.handle, cut]) ===
      keyOf([source.file.url, source.revision, source.nodeId, source.handle, ranges])
  )
}

/**
 * The source is copied because `cutParts` overwrites its path and revision, which must not reach
 * the draft.
 */
const emptyRun = ({ source }: SegmentRemakeDraft) => ({
  id: crypto.randomUUID(),
  source: copyData(source),
  draftSourcePath: source.file.url,
  draftSourceRevision: source.revision,
  assetRevisions: {},
  parts: [],
  phase: 'ready' as const,
  references: { images: [], audios: [] },
})

/**
 * Keeps the dot: `clip.MOV` gives `.MOV`. A name without an extension gives undefined, and the
 * callers choose what to use then.
 */
const extensionOf = (path: string) => /\.[a-z\d]+$/i.exec(path)?.[0]

/**
 * Cuts from the run's own copy, so a later change to the user's file can't reach the parts.
 */
async function cutParts(work: RemakeWork, run: SegmentRemakeRun, ranges: RemakeRange[]) {
  const { source } = run
  const original = `${runFolder(work.nodeId, run)}/original${extensionOf(source.file.url) ?? '.mp4'}`
  source.revision = await keepCopy(work, run, source.file.url, source.revision, original)
  source.file.url = original

  const ffmpeg = await work.ffmpeg()
  for (const range of ranges) {
    const input = { url: `${partFolder(work, run, range.id)}/input.mp4`, mimeType: 'video/mp4' }
    const clip = await work.step(cutRemakeSegment(ffmpeg, original, range, input.url, work.signal))
    const { size, revision } = await work.step(work.files.stat(input.url, work.signal))
    // A clip that the model wouldn't take throws here, before it is recorded, and `prepareRun`
    // then removes the new folder.
    assertEditMaterials(work.model, {
      source: {
        ...clip,
        kind: 'video',
        sizeBytes: size,
        format: 'mp4',
        codec: 'h264',
        mimeType: input.mimeType,
      },
    })
    run.assetRevisions[input.url] = revision
    run.parts.push({ ...range, input, prompt: '', state: 'ready' })
  }
}

async function copyReferences(work: RemakeWork, run: SegmentRemakeRun, { images, audios }: RemakeRequest) {
  // Keyed by path, so a file that is referenced twice is copied once and both entries point to the
  // same copy.
  const revisions = new Map<string, string>()
  for (const { path } of [...images, ...audios]) {
    const revision = await revisionOf(work, path)
    if (!revision) throw failure(MATERIAL_CHANGED, 409)
    revisions.set(path, revision)
  }
  // Covers the lists as well as the revisions: the same files in another order are copied again.
  const fingerprint = keyOf([{ images, audios }, [...revisions]])
  if (fingerprint === run.referenceFingerprint) return

  // Only the records go here. The files stay until `prepareRun` has persisted the new run, since
  // the old one still names them.
  for (const path of referenceCopies(run)) delete run.assetRevisions[path]
  const copies = new Map<string, string>()
  for (const [path, revision] of revisions) {
    // A fresh name for each copy keeps it from overwriting one that the earlier run uses.
    const copy = `${runFolder(work.nodeId, run)}/references/${crypto.randomUUID()}${extensionOf(path) ?? ''}`
    await keepCopy(work, run, path, revision, copy)
    copies.set(path, copy)
  }
  const copied = (list: typeof images) =>
    list.map(({ path, mimeType }) => ({ url: copies.get(path)!, mimeType }))
  run.references = { images: copied(images), audios: copied(audios) }
  run.referenceFingerprint = fingerprint
}

/** Gives the copy's revision, which the run has recorded by then. */
async function keepCopy(
  work: RemakeWork,
  run: SegmentRemakeRun,
  path: string,
  revision: string,
  copy: string,
) {
  const { files, step, signal } = work
  await step(files.copy(path, copy, signal, { revision }))
  return (run.assetRevisions[copy] = (await step(files.stat(copy, signal))).revision)
}
