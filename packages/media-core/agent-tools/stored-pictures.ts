import { hash } from 'node:crypto'
import { basename } from 'node:path'
import type { Message } from '@earendil-works/pi-ai'
import { LRUCache } from 'lru-cache'
import { fileDigest } from '#runtime-core/file-digest'
import { type ImagePart, type LocatedFile, type MediaSource, textPart } from './model-media.ts'
import { NOTES } from './tool-texts.ts'
import { readWorkspaceImage } from './workspace-image.ts'

// A conversation's log names its pictures; only a request to a model holds them. With the pictures themselves in it, each
// message would have the log read, copied and archived with many megabytes.

/** No base64 begins like this. */
const MARK = 'project-file:'
const REFERENCE = /^project-file:([\da-f]{64}):(.+)$/s

/** As models get them, by the digest of their files: every step of a turn asks for all of them again. */
const ready = new LRUCache<string, ImagePart>({
  maxSize: 64 * 1024 * 1024,
  sizeCalculation: ({ data }) => data.length,
})

/** A picture for a model, and what stands for it in the log. */
export async function readPicture(source: MediaSource, path: string) {
  const digest = await digestOf(await source.workspaceFiles.locate(path))
  const image = ready.get(digest) ?? (await readWorkspaceImage(source, path))
  ready.set(digest, image)
  return { image, reference: { ...image, data: `${MARK}${digest}:${path}` } satisfies ImagePart }
}

/**
 * The messages of one request, with the pictures that they name. What has gone or changed since is told in words, and so
 * is that there are pictures, to a model that takes none: the next one may see them.
 */
export async function withPictures(
  messages: readonly Message[],
  source: MediaSource,
  { supportsImages }: { supportsImages: boolean },
): Promise<Message[]> {
  return Promise.all(
    messages.map(async message => {
      if (message.role !== 'user' || !Array.isArray(message.content)) return message
      if (!supportsImages) return { ...message, content: inWords(message.content) }
      if (!message.content.some(isReference)) return message
      return { ...message, content: await Promise.all(message.content.map(part => shown(part, source))) }
    }),
  )
}

type Part = Extract<Exclude<Message, { role: 'system' }>, { role: 'user' }>['content'][number] & object

const isReference = (part: Part) => part.type === 'image' && part.data.startsWith(MARK)

/** Many models that take no pictures refuse a message in parts as well. */
function inWords(content: readonly Part[]) {
  const texts = content.flatMap(part => (part.type === 'text' ? part.text : []))
  return [...texts, ...(texts.length < content.length ? [NOTES.textOnlyModel] : [])].join('\n\n')
}

async function shown(part: Part, source: MediaSource): Promise<Part> {
  const [, digest, path] = (part.type === 'image' && REFERENCE.exec(part.data)) || []
  if (!digest || !path) return part
  const found = await readPicture(source, path).catch(() => void source.signal?.throwIfAborted())
  return found?.reference.data === (part as ImagePart).data
    ? found.image
    : (textPart(NOTES.unreadImage(basename(path))) as Part)
}

/** Most files lie under the digest of their content. */
async function digestOf({ diskPath, bytes }: LocatedFile) {
  const name = diskPath && basename(diskPath)
  if (name && /^[\da-f]{64}$/.test(name)) return name
  return bytes ? hash('sha256', bytes) : fileDigest(diskPath!, 'sha256', 'hex')
}
