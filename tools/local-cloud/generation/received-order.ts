/*
 * Reduces an order to plain data that can be compared: settings stay as they came, while source
 * pictures and the mask become size and hash. The same content thus gives the same record wherever
 * its file lies.
 */
import { readFile } from 'node:fs/promises'
import { digest } from '#tools/local-cloud/frame/state'
import type { ImageInput } from './image-order.ts'
import type { Order } from './order.ts'
import type { VideoInput } from './video-order.ts'

/** An order as it came, with a fingerprint in place of each file. */
export type ReceivedOrder = Awaited<ReturnType<typeof receivedOrder>>

export async function receivedOrder(
  input: Partial<ImageInput> & Partial<VideoInput> & { requestId: string },
  { plan }: Order,
) {
  const { referenceFiles: _files, references: _inline, edit, ...settings } = input
  // Only picture plans are read for files; any other gives no references and no mask.
  const { sources = [], mask = null } = plan.kind === 'image' ? plan : {}
  return {
    ...settings,
    references: await Promise.all(sources.map(fingerprint)),
    mask: mask ? await fingerprint(mask) : null,
    boxes: edit?.annotations.map(({ box }) => box) ?? [],
  }
}

async function fingerprint(file: string) {
  const bytes = await readFile(file)
  return { size: bytes.length, sha256: digest(bytes) }
}
