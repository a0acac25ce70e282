/*
 * Uploads a body by PUT through XMLHttpRequest, which reports progress on the way up, and shapes
 * the outcome like a reply of `fetch`. A reply with any status resolves, with `ok` telling
 * success; a broken connection or an abort rejects.
 */
import { failure } from '#contracts/errors'
import { addWorkspaceHeaders } from '#renderer/requests'
import type { FileReply } from './file-reply.ts'

/** Sends a file as `fetch` would, and tells how much of it has left, in percent. */
export async function uploadWithProgress(
  address: string,
  headers: HeadersInit,
  body: Blob,
  signal: AbortSignal | undefined,
  onProgress: (percent: number) => void,
): Promise<FileReply> {
  const all = new Headers(headers)
  await addWorkspaceHeaders(address, all)
  // The abort listener isn't attached yet, so an abort during the wait above must be caught here.
  signal?.throwIfAborted()
  const request = new XMLHttpRequest()
  const abort = () => request.abort()
  signal?.addEventListener('abort', abort, { once: true })
  try {
    return await new Promise((resolve, reject) => {
      request.open('PUT', address)
      for (const [name, value] of all) request.setRequestHeader(name, value)
      request.upload.onprogress = ({ loaded, total }) => {
        // A total of 0 gives no percentage. With 50 of 200 bytes sent, it reports 25.
        if (total) onProgress(Math.round((loaded / total) * 100))
      }
      request.onload = () => {
        const { status, responseText } = request
        resolve({ ok: status >= 200 && status < 300, status, text: async () => responseText })
      }
      request.onerror = () => reject(failure('上传连接中断，请重试', 503))
      request.onabort = () => reject(new DOMException('aborted', 'AbortError'))
      request.send(body)
    })
  } finally {
    signal?.removeEventListener('abort', abort)
  }
}
