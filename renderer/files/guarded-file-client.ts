/*
 * Puts path checks in front of a file client's methods and hands on what passes. Reads accept an
 * address of the client's own project and reduce it to its plain path, whereas changes must name
 * that path outright. Methods that take a whole folder along test for protected files with the
 * tree check, and those that make something new also test the place itself. The list has no path
 * to check, so its result is filtered instead.
 */
import { assertOpenPlace } from '#contracts/workspace/project-layout'
import { isProtectedWorkspacePath, isProtectedWorkspaceTree } from '#contracts/workspace/workspace-path'
import { workspaceFileReference } from '#contracts/workspace/workspace-reference'
import { currentScopeProject, DEFAULT_PROJECT, normalizeWorkspaceOwner } from '#renderer/scope'
import type { WorkspaceFileClient } from './file-client-types.ts'
import { workspaceFileError } from './file-error.ts'

/** Keeps a client to its own project and away from the file that holds the user's keys: nodes and plug-ins use it. */
export function guardWorkspaceFileClient(
  client: WorkspaceFileClient,
  directory: string,
): WorkspaceFileClient {
  // Taken once, when the client is made: a later switch to another project doesn't change what
  // this client counts as its own.
  const scope = {
    owner: normalizeWorkspaceOwner(directory),
    project: currentScopeProject(),
    defaultProject: DEFAULT_PROJECT,
    origin: location.origin,
  }
  // Builds a check that returns the plain path or throws.
  const allowed = (isProtected: (path: string) => boolean) => (path: string) => {
    const reference = workspaceFileReference(path, scope)
    // Only an explicit false refuses here. Text that yields no reference goes on and is tested as
    // a path.
    if (reference?.sameScope === false) throw workspaceFileError('不能访问其他账号或项目的文件', 403)
    const plain = reference?.path ?? path
    // The test gets the path from within the address, since the address as a whole needn't look
    // like a protected path.
    if (isProtected(plain)) throw workspaceFileError('供应商配置只能在设置中管理', 403)
    return plain
  }
  const file = allowed(isProtectedWorkspacePath)
  /** What moves or goes takes its folder's files along. */
  const tree = allowed(isProtectedWorkspaceTree)
  /** Only reads follow addresses: one that named a file to change would get past whoever has looked at the path. */
  const plain = (check: (path: string) => string) => (path: string) => {
    // An address that resolves to "a/b.png" differs from that path, so it fails here with 422
    // although a read would take it.
    if (check(path) !== path) throw workspaceFileError('文件路径无效', 422)
    return path
  }
  const [changedFile, changedTree] = [plain(file), plain(tree)]
  const newPlace = (path: string) => {
    assertOpenPlace(path)
    return changedTree(path)
  }

  // The spread comes first, so that the entries below replace the client's own methods.
  return {
    ...client,
    async list(...request) {
      const list = await client.list(...request)
      return { ...list, entries: list.entries.filter(({ path }) => !isProtectedWorkspacePath(path)) }
    },
    // Being async, these turn a failed check into a rejected promise, as callers of a promise
    // expect.
    stat: async (path, ...rest) => client.stat(file(path), ...rest),
    read: async (path, ...rest) => client.read(file(path), ...rest),
    readText: async (path, ...rest) => client.readText(file(path), ...rest),
    readTextSnapshot: async (path, ...rest) => client.readTextSnapshot(file(path), ...rest),
    readBytesSnapshot: async (path, ...rest) => client.readBytesSnapshot(file(path), ...rest),
    readJson: async (path, ...rest) => client.readJson(file(path), ...rest),
    readSnapshot: async (path, ...rest) => client.readSnapshot(file(path), ...rest),
    readImageSize: async (path, ...rest) => client.readImageSize(file(path), ...rest),

    // Without async, a failed check throws at once from the call.
    fileName: (path, ...rest) => client.fileName(file(path), ...rest),
    watchName: (path, ...rest) => client.watchName(file(path), ...rest),
    renameDisplayName: async (path, ...rest) => client.renameDisplayName(file(path), ...rest),
    url: path => client.url(file(path)),
    watchUrl: (path, ...rest) => client.watchUrl(file(path), ...rest),
    acquireUrl: path => client.acquireUrl(file(path)),
    acquirePreviewUrl: (path, ...rest) => client.acquirePreviewUrl(file(path), ...rest),

    // An exclusive write is checked as a new place, any other as a change to a file.
    write: async (path, data, exclusive, ...rest) =>
      client.write(exclusive ? newPlace(path) : changedFile(path), data, exclusive, ...rest),
    writeText: async (path, ...rest) => client.writeText(changedFile(path), ...rest),
    writeJson: async (path, ...rest) => client.writeJson(changedFile(path), ...rest),
    mkdir: async (path, ...rest) => client.mkdir(newPlace(path), ...rest),
    saveCanvas: async (path, ...rest) => client.saveCanvas(changedFile(path), ...rest),

    rename: async (path, target, ...rest) => client.rename(changedTree(path), newPlace(target), ...rest),
    // The source is only read, so unlike that of a rename it may be an address.
    copy: async (path, target, ...rest) => client.copy(tree(path), newPlace(target), ...rest),
    // All copies are checked before the client is called: one refused path stops the whole batch.
    async copyBatch(copies, signal) {
      const checked = copies.map(({ path, target, revision }) => ({
        path: tree(path),
        target: newPlace(target),
        revision,
      }))
      return client.copyBatch(checked, signal)
    },
    trash: async (path, ...rest) => client.trash(changedTree(path), ...rest),
    discard: async (path, ...rest) => client.discard(changedTree(path), ...rest),
    remove: async (path, ...rest) => client.remove(changedTree(path), ...rest),
    keep: async (path, ...rest) => client.keep(changedFile(path), ...rest),
    removeCanvas: async (path, ...rest) => client.removeCanvas(changedTree(path), ...rest),
  }
}
