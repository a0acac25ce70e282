import type { Span } from '#renderer/documents/literal-matches'
import { workspaceRefFromUrl } from '#renderer/files'

/** Where a document names the project's files. They aren't called otherwise because a word in it is replaced. */
export async function findFileAddresses(
  text: string,
  path: string,
  isThere: (path: string) => boolean,
): Promise<Span[]> {
  const [{ allMarkdownPlaces }, { findMarkdownPath }] = await Promise.all([
    import('#creative-core/markdown/markdown-places'),
    import('#creative-core/markdown/markdown-path'),
  ])
  return allMarkdownPlaces(text).filter(
    ({ url }) => workspaceRefFromUrl(url) ?? isThere(findMarkdownPath(url, path) ?? ''),
  )
}
