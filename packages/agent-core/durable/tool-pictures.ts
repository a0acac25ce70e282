// i18n-ignore-file: models read this
import { hash } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import type { Message, ToolResultMessage } from '@earendil-works/pi-ai'
import type { ToolContentPart } from '#contracts/agent/tool-definition'
import { mapAsync } from '#contracts/sequential'
import { writeFileAtomic } from '#runtime-core/atomic-file'

/** No base64 begins like this. */
const MARK = 'tool-picture:'
const REFERENCE = /^tool-picture:([\da-f]{64})$/
/** After the last request that held them. */
const KEPT_MS = 30 * 24 * 60 * 60_000

const GONE = '这张图片已不再保留；需要画面时请重新查看。'

type Part = ToolResultMessage['content'][number]

/**
 * Screenshots, frames and whatever else tools have shown to a model. The log names them by their digest; they lie in
 * a folder beside it, and only a request holds them.
 */
export function createToolPictures(folder: string) {
  let ready: Promise<unknown> | undefined

  async function prepare() {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    for (const name of await readdir(folder)) {
      const path = join(folder, name)
      if ((await stat(path)).mtimeMs < Date.now() - KEPT_MS) await rm(path, { force: true })
    }
  }

  async function named(part: ToolContentPart): Promise<ToolContentPart> {
    if (part.type !== 'image') return part
    const bytes = Buffer.from(part.data, 'base64')
    const digest = hash('sha256', bytes)
    await (ready ??= prepare())
    await writeFileAtomic(join(folder, digest), bytes)
    return { ...part, data: MARK + digest }
  }

  async function shown(part: Part): Promise<Part> {
    const [, digest] = (part.type === 'image' && REFERENCE.exec(part.data)) || []
    if (!digest) return part
    const path = join(folder, digest)
    const bytes = await readFile(path).catch(() => undefined)
    if (!bytes) return { type: 'text', text: GONE }
    await utimes(path, new Date(), new Date()).catch(() => {}) // it is only kept for less long
    return { ...part, data: bytes.toString('base64') } as Part
  }

  return {
    /** A tool's answer as the log keeps it. With a full disk, the log has to hold the pictures. */
    keep: (content: ToolContentPart[]) => mapAsync(content, named).catch(() => content),
    /** The messages of one request, with what tools have shown. */
    fill: (messages: readonly Message[]) =>
      mapAsync(messages, async message =>
        message.role === 'toolResult'
          ? { ...message, content: await mapAsync(message.content, shown) }
          : message,
      ),
  }
}
