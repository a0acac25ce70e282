import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { classifyMediaFile } from '#renderer/canvas/node-kit/media/media-kinds'
import type { WorkspaceFileEntry } from '#renderer/files'

/**
 * Everything that a node has ever held, and what it shows now, wherever that lies; in the order in which it came. Numbers
 * in names sort by value.
 */
export function listOutputs(
  files: readonly Pick<WorkspaceFileEntry, 'path' | 'updatedAt'>[],
  { nodeId, mediaType, current }: { nodeId: string; mediaType: 'image' | 'video'; current?: MediaValue },
): MediaValue[] {
  const times = new Map(files.map(({ path, updatedAt }) => [path, Date.parse(updatedAt ?? '') || 0]))
  const timeOf = ({ url }: MediaValue) => times.get(url) ?? Infinity
  const own = files
    .filter(({ path }) => path.startsWith(`${nodeAssetFolder(nodeId)}/`))
    .map(({ path }) => ({ url: path, ...classifyMediaFile({ name: path, type: '' }) }))
    .filter(({ kind }) => kind === mediaType)
    .map(({ url, mimeType }) => ({ url, mimeType }))
  const isListed = !current || own.some(({ url }) => url === current.url)
  return (isListed ? own : [...own, current]).toSorted(
    (one, other) =>
      timeOf(one) - timeOf(other) || one.url.localeCompare(other.url, 'zh-CN', { numeric: true }),
  )
}
