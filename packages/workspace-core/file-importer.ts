import { createReadStream } from 'node:fs'
import type { StreamedWrite } from './file-types.ts'

type ImportFileOptions = Omit<StreamedWrite, 'path' | 'mime' | 'stream' | 'signal' | 'revision'>

/** The short form of a streamed write for a file of this device; it overwrites unless told otherwise. */
export const fileImporter =
  <Reply>(writeStream: (write: StreamedWrite) => Promise<Reply>) =>
  (path: string, mime: string, source: string, signal?: AbortSignal, options?: ImportFileOptions) =>
    writeStream({
      overwrite: true,
      ...options,
      path,
      mime,
      signal,
      stream: createReadStream(source),
    })
