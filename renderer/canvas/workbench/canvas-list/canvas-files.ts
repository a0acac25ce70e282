import { failure, statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { takenPaths } from '#contracts/workspace/asset-name'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { lastSegment } from '#contracts/workspace/workspace-path'
import type { CanvasListEntry } from '#renderer/canvas/core/services/canvas-services'
import { readFileHeader, type WorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { canvasPath, checkCanvasName, isCanvasFolder } from './canvas-names.ts'

/** The project's canvases, by name as people count: 2 comes before 10. And the folders that can hold some. */
export async function listCanvasFiles(files: WorkspaceFileClient) {
  const { entries } = await files.list()
  // a file that was stored empty is none; one that is empty only on the disk was damaged
  const paths = entries.filter(({ type, size }) => type === 'file' && size > 0).map(({ path }) => path)
  return {
    canvases: (await canvasesAmong(files, paths))
      .map(canvasEntry)
      .sort((one, other) => byName.compare(one.name, other.name)),
    folders: entries
      .filter(({ type, path }) => type === 'directory' && isCanvasFolder(path))
      .map(({ path }) => path),
  }
}

export async function canvasesAmong(files: WorkspaceFileClient, paths: readonly string[]) {
  const possible = paths.filter(mayBeCanvas)
  const found = await Promise.all(possible.map(path => isCanvasFile(files, path)))
  return possible.filter((_, index) => found[index])
}

const byName = new Intl.Collator('zh-CN', { numeric: true })
const canvasEntry = (path: string): CanvasListEntry => ({
  id: path,
  name: lastSegment(path).slice(0, -'.json'.length),
})

/** A canvas whose content the disk has lost counts as well, so that the user hears of it and can delete it. */
export async function isCanvasFile(files: WorkspaceFileClient, path: string) {
  const header = await readFileHeader(files, path)
  return !header || header.isCanvas || header.isEmpty
}

type NewCanvas = {
  folder?: string
  /** The next free number where there is none. */
  name?: string
  /** The project has none yet. Another page may make its first at the same moment, and that one will do. */
  first?: boolean
}

/** Makes an empty canvas, never over another file. */
export async function createCanvasFile(
  files: WorkspaceFileClient,
  { folder = '', name, first = false }: NewCanvas = {},
): Promise<CanvasListEntry> {
  const listed = async () => takenPaths((await files.list()).entries)
  const taken = await listed()
  const empty = {
    quorvexCanvas: true,
    schemaVersion: 1,
    nodes: [],
    edges: [],
    viewport: { x: 0, y: 0, zoom: 1 },
  }
  const write = async (path: string) => {
    if (taken.has(path.toLowerCase())) return false
    try {
      await files.writeJson(path, empty, true)
      return true
    } catch (error) {
      // what was refused for another reason would be so under every name
      if (statusOf(error) !== 409 || !(await listed()).has(path.toLowerCase())) throw error
      return false
    }
  }
  if (name !== undefined) {
    const path = canvasPath(folder, checkCanvasName(name))
    if (!(await write(path))) throw failure('同名画布已存在，请换个名称后重试', 409)
    return canvasEntry(path)
  }
  for (let number = 1; ; number++) {
    const path = canvasPath(folder, translateUi(msg`画布${number}`))
    if ((await write(path)) || (first && (await isCanvasFile(files, path)))) return canvasEntry(path)
  }
}
