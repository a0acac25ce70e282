import { isRecord } from '#contracts/json'
import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import { bindingOf, type StoryboardAttempt } from './storyboard-bindings.ts'
import {
  normalizeStoryboard,
  STORYBOARD_TYPE,
  type StoryboardDocument,
  type StoryboardOutputBinding,
} from './storyboard-document.ts'

/** In copies, in place: what was copied together stays bound together, and to nothing else. */
export function remapStoryboardCopies(
  nodes: readonly CanvasNode[],
  edges: readonly CanvasEdge[],
  newIds: ReadonlyMap<string, string>,
  newRevision: (revision: string) => string = () => crypto.randomUUID(),
) {
  for (const { data } of edges) {
    if (!isRecord(data) || !data.storyboardOwner) continue
    data.storyboardOwner = newIds.get(data.storyboardOwner as string)
    if (!data.storyboardOwner)
      for (const field of ['storyboardOwner', 'kind', 'key', 'relation']) delete data[field]
  }
  for (const { type, data = {} } of nodes) {
    const binding = bindingOf({ data })
    const owner = binding && newIds.get(binding.owner)
    if (owner) data.storyboardBinding = { ...binding, owner }
    else delete data.storyboardBinding
    // a job stays with the node that ordered it; what came of it tells whether the shot has changed since
    const attempt = data.storyboardAttempt as Partial<StoryboardAttempt> | undefined
    if (!owner || attempt?.status !== 'succeeded') delete data.storyboardAttempt
    delete data.storyboardSplitSucceeded
    if (type !== STORYBOARD_TYPE) continue
    const board = normalizeStoryboard(data.storyboard)
    data.storyboard = copiedBoard({ ...board, revision: newRevision(board.revision) }, newIds)
  }
}

function copiedBoard(board: StoryboardDocument, newIds: ReadonlyMap<string, string>): StoryboardDocument {
  const follow = <Entry extends { nodeId: string }>(entry: Entry) =>
    newIds.has(entry.nodeId) ? [{ ...entry, nodeId: newIds.get(entry.nodeId)! }] : []
  const meant = <Entry extends StoryboardOutputBinding>({ syncedReferences, ...entry }: Entry) => ({
    ...entry,
    ...(syncedReferences && {
      // one that isn't copied still leads into the copy
      syncedReferences: syncedReferences.map(each => ({
        ...each,
        source: newIds.get(each.source) ?? each.source,
      })),
    }),
  })
  const followAll = (entries: StoryboardDocument['images']) =>
    Object.fromEntries(
      Object.entries(entries).flatMap(([key, entry]) => follow(entry).map(copy => [key, meant(copy)])),
    )
  return normalizeStoryboard({
    ...board,
    sourceNodeId: newIds.get(board.sourceNodeId ?? ''),
    references: board.references.flatMap(follow),
    shots: board.shots.map(shot => ({ ...shot, references: shot.references.flatMap(follow) })),
    images: followAll(board.images),
    videos: followAll(board.videos),
    asideVideos: board.asideVideos.flatMap(follow).map(meant),
  })
}
