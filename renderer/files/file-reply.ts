import { isRecord, parseJson, recordOf, type JsonRecord } from '#contracts/json'
import { workspaceFileError } from './file-error.ts'

export const unconfirmed = () => workspaceFileError('文件操作结果尚未确认', 502)

/** A reply of `fetch`, or of an upload that tells its progress. */
export type FileReply = Pick<Response, 'ok' | 'status' | 'text'>

/** The object that a route answered with. A failure becomes an error with the server's text. */
export async function readReply(reply: FileReply): Promise<JsonRecord> {
  const body = parseJson(await reply.text())
  if (reply.ok) {
    if (!isRecord(body)) throw unconfirmed()
    return body
  }
  const { error } = recordOf(body)
  throw workspaceFileError(isFilled(error) ? error : '文件操作失败', reply.status)
}

export function revisionOf(reply: Response) {
  const revision = reply.headers.get('x-workspace-revision')
  if (isFilled(revision)) return revision
  void reply.body?.cancel().catch(() => {}) // nobody will read it
  throw unconfirmed()
}

export const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
