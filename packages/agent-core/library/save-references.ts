/*
 * Fetches chosen pictures and writes them as new project files, all or none. Pictures are saved
 * one after another, and each finished one is remembered with its revision. If a later one fails
 * or the caller stops, the finished ones are removed again by that revision, and the error names
 * any that remain.
 */
import { hash } from 'node:crypto'
import { failure, type StatusError } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { LibraryImage, LibraryItem } from '#contracts/library/library-records'
import { translate } from '#runtime-core/translation'
import { fetchLibraryReferenceImage, type ReferenceSources } from './fetch-reference.ts'

/** What saving needs of the guarded project files. */
export type ReferenceFiles = {
  path(path: unknown): string
  writeBytes(file: {
    path: string
    mime: string
    bytes: Uint8Array
    revision: null
  }): Promise<{ revision: string }>
  mutate(removal: { operation: 'remove'; path: string; revision: string; discard: true }): Promise<unknown>
}

/** `index` is its place among all pictures of the page. */
export type ReferenceCandidate = { index: number; itemId: string; image: LibraryImage }
export type SavedReference = Awaited<ReturnType<typeof saveLibraryReference>>

type Saving = { files: ReferenceFiles; sources: ReferenceSources; signal?: AbortSignal }

/** What models write where they mean to name no folder. */
const NO_FOLDER = /^(|default|root|none|null|undefined|auto|\.|\.\/|\/)$/i

/**
 * Pictures without any address are dropped before numbering. If the first item has two pictures
 * and the second has one, they are 0, 1 and 2; if one of the first two has no address, the second
 * item's picture is 1.
 */
export const referenceCandidates = (items: readonly LibraryItem[]): ReferenceCandidate[] =>
  items
    .flatMap(item =>
      item.images.filter(image => image.local || image.url).map(image => ({ itemId: item.id, image })),
    )
    .map((candidate, index) => ({ ...candidate, index }))

/** Makes new project files of all these pictures, or of none. */
export async function saveLibraryReferences(
  saving: Saving,
  chosen: ReferenceCandidate[],
  outputDirectory: unknown,
) {
  const wanted = String(outputDirectory ?? '').trim()
  // an ordinary folder: what lies among the nodes' own files no agent can remove again
  const folder = NO_FOLDER.test(wanted) ? translate('参考图片') : wanted.replace(/\/$/, '')
  // Stands before the `try`: a folder refused here has no files to take back.
  const directory = saving.files.path(folder)
  const saved: SavedReference[] = []
  try {
    // One at a time, so that `saved` holds exactly the files written when something fails.
    for (const candidate of chosen) saved.push(await saveLibraryReference(saving, candidate, directory))
    // Catches an abort that came during the last write, which would otherwise leave files for a
    // caller who has gone.
    saving.signal?.throwIfAborted()
    return saved
  } catch (error) {
    const left = await takeBack(saving, saved)
    if (!left.length) throw error
    const { message, status = 500 } = error as Partial<StatusError>
    const reason = message || '参考图保存失败'
    throw failure(msg`${reason}；以下本次文件未能回滚，请手动清理：${left.join('、')}`, status, {
      cause: error,
    })
  }
}

async function saveLibraryReference(
  { files, sources, signal }: Saving,
  { index, itemId, image }: ReferenceCandidate,
  directory: string,
) {
  signal?.throwIfAborted()
  const { bytes, mime, source } = await fetchLibraryReferenceImage(sources, image, signal)
  // The same picture of the same item gives the same 12 characters each time. The random part
  // after it keeps a second saving from meeting the first one's file.
  const origin = hash('sha256', [source, itemId, image.id, image.index].join('\n')).slice(0, 12)
  // `image/png` gives `png` and `image/svg+xml` gives `svgxml`. With nothing left it is `bin`.
  const ending = mime.slice('image/'.length).replace(/[^a-z\d]/g, '') || 'bin'
  const path = `${directory}/reference-${origin}-${crypto.randomUUID()}.${ending}`
  const { revision } = await files.writeBytes({ path, mime, bytes, revision: null })
  return {
    index,
    itemId,
    imageId: image.id,
    imageIndex: image.index,
    path,
    mime,
    bytes: bytes.length,
    revision,
    source,
  }
}

/** Gives the paths that are still there. */
async function takeBack({ files }: Saving, saved: SavedReference[]) {
  const left: string[] = []
  // Newest first. A failed removal is noted and the others are still tried.
  for (const { path, revision } of saved.toReversed())
    await files.mutate({ operation: 'remove', path, revision, discard: true }).catch((error: StatusError) => {
      // A 404 means that the file is already gone, which is what was wanted.
      if (error.status !== 404) left.push(path)
    })
  return left
}
