import { msg } from '#contracts/i18n/message'
import { freeName } from '#contracts/workspace/asset-name'
import { downloadBlob } from '#renderer/kit'
import { leave, runFileWork, tellLeft, type FileWork, type LeftFiles } from './file-work.ts'

export type ArchiveEntry = { name: string; read: (signal: AbortSignal) => Promise<Blob | string> | string }

/**
 * Offers files as one archive. They are stored as they are, and read one by one. What can't be read is named, and the
 * others come all the same.
 */
export async function saveArchive(name: string, entries: readonly ArchiveEntry[]) {
  const { downloadZip } = await import('client-zip')
  const left: LeftFiles = new Map()
  const taken = new Set<string>()
  async function* contents(work: FileWork) {
    const read = async (entry: ArchiveEntry) => entry.read(work.signal)
    for (const entry of entries) {
      const input = await read(entry).catch(error => leave(left, entry, error, work))
      if (input !== undefined) yield { name: freeName(entry.name, taken), input }
      work.done++
    }
  }
  const pack = (work: FileWork) =>
    downloadZip(contents(work))
      .blob()
      .catch(error => {
        work.signal.throwIfAborted() // thrown in there, it arrives as a failed fetch
        throw error
      })
  const archive = await runFileWork('正在准备下载', entries.length, pack)
  if (left.size < entries.length) downloadBlob(archive, name)
  tellLeft(left, (names, reason) => msg`下载的文件里缺少 ${names}：${reason}`)
}
