import { freeName } from '#contracts/workspace/asset-name'
import { downloadBlob } from '#renderer/kit'

export type ArchiveEntry = { name: string; read: () => Promise<Blob | string> | string }

/** Offers files as one archive. They are stored as they are, and read one by one. */
export async function saveArchive(name: string, entries: readonly ArchiveEntry[]) {
  const { downloadZip } = await import('client-zip')
  const taken = new Set<string>()
  let problem: unknown
  async function* contents() {
    try {
      for (const entry of entries) yield { name: freeName(entry.name, taken), input: await entry.read() }
    } catch (error) {
      problem = error // thrown from here, it would arrive as a failed fetch
    }
  }
  const archive = await downloadZip(contents()).blob()
  if (problem) throw problem
  downloadBlob(archive, name)
}
