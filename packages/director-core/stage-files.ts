import { NEW_REVISION } from '#director-document/contract/fields'
import type { Owner } from './tables.ts'

export type LocatedFile = {
  revision: string
  mime: string
  size: number
  diskPath: string | null
  bytes: Uint8Array | null
}

/** What the director needs of the projects' files. All of it checks its paths. */
export type StageFiles = {
  locate(userId: string, path: string, project: string): Promise<LocatedFile>
  read(userId: string, path: string, project: string): Promise<{ revision: string; bytes: Buffer }>
  writeBytes(
    userId: string,
    file: { path: string; mime: string; bytes: Uint8Array; revision: string | null; project: string },
  ): Promise<unknown>
}

export const statusOf = (error: unknown) => (error as { status?: number } | undefined)?.status

/** Nothing in place of a file that isn't there. */
export const unlessMissing = <File>(reading: Promise<File>) =>
  reading.catch((error: unknown) => (statusOf(error) === 404 ? undefined : Promise.reject(error)))

export async function revisionOf(files: StageFiles, { userId, projectId }: Owner, path: string) {
  return (await unlessMissing(files.locate(userId, path, projectId)))?.revision ?? NEW_REVISION
}

export async function readJsonFile(files: StageFiles, { userId, projectId }: Owner, path: string) {
  const file = await unlessMissing(files.read(userId, path, projectId))
  return file && { revision: file.revision, value: JSON.parse(file.bytes.toString()) as unknown }
}
