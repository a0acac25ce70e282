/*
 * Describes the file access that the director's stores are handed, and adds two readers on top of
 * it that treat a missing file as an ordinary case.
 */
import { unlessMissing } from '#contracts/errors'
import { NEW_REVISION } from '#director-document/contract/fields'

type LocatedFile = {
  revision: string
  mime: string
  size: number
  diskPath: string | null
  bytes: Uint8Array | null
}

/** What the director needs of the projects' files. All of it checks its paths. */
export type StageFiles = {
  locate(path: string, project: string): Promise<LocatedFile>
  read(path: string, project: string): Promise<{ revision: string; bytes: Buffer }>
  writeBytes(file: {
    path: string
    mime: string
    bytes: Uint8Array
    revision: string | null
    project: string
  }): Promise<unknown>
}

/**
 * A missing file gets NEW_REVISION, so callers can compare revisions without asking first whether
 * it exists.
 */
export async function revisionOf(files: StageFiles, projectId: string, path: string) {
  return (await files.locate(path, projectId).catch(unlessMissing))?.revision ?? NEW_REVISION
}

export async function readJsonFile(files: StageFiles, projectId: string, path: string) {
  // Missing gives undefined, but broken JSON throws.
  const file = await files.read(path, projectId).catch(unlessMissing)
  return file && { revision: file.revision, value: JSON.parse(file.bytes.toString()) as unknown }
}
