import type { JsonRecord } from '#contracts/json'
import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import type { FileConnection } from './file-connection.ts'
import { readReply } from './file-reply.ts'
import { jsonBlob } from './json-blob.ts'

export type Mutation = {
  operation: 'write' | 'saveCanvas' | 'rename' | 'copy' | 'remove'
  path: string
  /** The one that this page saw last, unless the caller knows better; null where there must be no file. */
  revision?: string | null
  [field: string]: unknown
}

/** Every other change waits for a write. Whoever wrote tries again, and finds out whether this one has arrived. */
const LONGEST_WRITE_MS = 30_000
const isWrite = ({ operation }: Mutation) => operation === 'write' || operation === 'saveCanvas'

/**
 * Asks the server for one change, after those before it. `confirm` reads the proof out of the reply and remembers the
 * new revisions before the next change starts.
 */
export function mutate<Result>(
  { known, namedProject, request }: FileConnection,
  mutation: Mutation,
  confirm: (reply: JsonRecord) => Result | Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  return known.inTurn(async () => {
    signal?.throwIfAborted()
    const { revision = known.revisions.get(mutation.path) ?? null } = mutation
    const body = await jsonBlob({ project: namedProject, ...mutation, revision })
    const signals = [signal ?? [], isWrite(mutation) ? AbortSignal.timeout(LONGEST_WRITE_MS) : []].flat()
    const init = { method: 'POST', body, signal: AbortSignal.any(signals) }
    return confirm(await readReply(await request(WORKSPACE_FILE_ROUTE, init)))
  })
}
