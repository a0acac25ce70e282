import { freeName, takenPaths } from '#contracts/workspace/asset-name'
import { underFreeName } from '#contracts/workspace/under-free-name'
import type { WorkspaceFileClient } from '#renderer/files'

/** For many new files: `make` gets a path for each that nothing has, like "a (2).png", also while others write. */
export async function freePlaces(files: Pick<WorkspaceFileClient, 'list'>) {
  const look = async () => takenPaths((await files.list()).entries)
  let taken = await look()
  return <Result>(wanted: string, make: (path: string) => Promise<Result>) =>
    underFreeName(async refused => {
      if (refused) taken = await look()
      return freeName(wanted, taken)
    }, make)
}
