import { filesApi, type MutationReply, type WorkspaceMutation } from '#contracts/api/files'
import type { FileConnection } from './file-connection.ts'
import { readReply } from './file-reply.ts'
import { jsonBlob } from './json-blob.ts'

/** Every other change waits for a write. Whoever wrote tries again, and finds out whether this one has arrived. */
const LONGEST_WRITE_MS = 30_000
const isWrite = ({ operation }: WorkspaceMutation) => operation === 'write' || operation === 'saveCanvas'

/**
 * Asks the server for one change, after those before it. Without a revision it presents the one that this page saw last.
 * `confirm` reads the proof out of the reply and remembers the new revisions before the next change starts.
 */
export function mutate<Result>(
  { known, namedProject, request }: FileConnection,
  mutation: WorkspaceMutation,
  confirm: (reply: MutationReply) => Result | Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  return known.inTurn(async () => {
    signal?.throwIfAborted()
    const { revision = known.revisions.get(mutation.path) ?? null } = mutation
    const body = await jsonBlob({ project: namedProject, ...mutation, revision })
    const signals = [signal ?? [], isWrite(mutation) ? AbortSignal.timeout(LONGEST_WRITE_MS) : []].flat()
    const init = { method: 'POST', body, signal: AbortSignal.any(signals) }
    return confirm((await readReply(await request(filesApi.change.path, init))) as MutationReply)
  })
}
