import { failure } from '#contracts/errors'
import { fillPlain, type Message } from '#contracts/i18n/message'

const codes: Record<number, string> = { 404: 'ENOENT', 409: 'EEXIST' }

/** A failure of the file client. Plug-ins read it by its `response`, as HTTP libraries shape theirs. */
export function workspaceFileError(text: string | Message, status = 404) {
  const message = typeof text === 'string' ? text : fillPlain(text)
  const code = codes[status] ?? 'EIO'
  return failure(message, status, { code, response: { status, data: { message, data: { code } } } })
}
