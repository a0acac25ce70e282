import {
  parseWorkspaceUrl,
  workspaceFileReference,
  type ReferenceScope,
} from '#contracts/workspace/workspace-reference'
import {
  encodeAddressPart,
  findMarkdownPath,
  isAbsoluteAddress,
  relativeMarkdownPath,
} from './markdown-path.ts'
import { markdownPlaces } from './markdown-places.ts'

export type RebaseOptions = {
  /** Where the file that had this path is now. */
  mapPath?: (path: string) => string
  /** Whose file addresses are rewritten; none are without it. */
  scope?: ReferenceScope
}

/** Rewrites the addresses in a document that moves, so that each still means the same file. */
export function rebaseMarkdownPaths(text: string, from: string, to: string, options: RebaseOptions = {}) {
  if (from === to && !options.mapPath) return text
  const { mapPath = (path: string) => (path === from ? to : path), scope } = options
  const mark = text.startsWith('\ufeff') ? 1 : 0
  let result = text.slice(0, mark)
  let written = mark
  for (const { url, start, end, html } of markdownPlaces(text.slice(mark))) {
    const rebased = rebaseAddress(url, { from, to, mapPath, scope })
    if (rebased === undefined) continue
    result += text.slice(written, start + mark) + (html ? rebased.replaceAll('&', '&amp;') : rebased)
    written = end + mark
  }
  return result + text.slice(written)
}

/** The same for one address, as somebody holds it who copies what it stands in. */
export const rebaseMarkdownAddress = (address: string, from: string, to: string) =>
  rebaseAddress(address, { from, to, mapPath: path => path }) ?? address

type Move = { from: string; to: string; mapPath: (path: string) => string; scope?: ReferenceScope }

/** The new address; undefined when it stays as written, also where it never led to a file. */
function rebaseAddress(address: string, { from, to, mapPath, scope }: Move) {
  if (isAbsoluteAddress(address)) return scope && rebaseFileUrl(address, mapPath, scope)
  const path = findMarkdownPath(address, from)
  const mapped = path && mapPath(path)
  if (!mapped || findMarkdownPath(address, to) === mapped) return
  return relativeMarkdownPath(mapped, to) + encodeSuffix(/[?#][^]*/.exec(address)?.[0] ?? '')
}

function rebaseFileUrl(address: string, mapPath: Move['mapPath'], scope: ReferenceScope) {
  const reference = workspaceFileReference(address, scope)
  const mapped = reference?.sameScope ? mapPath(reference.path) : reference?.path
  const url = parseWorkspaceUrl(address, scope)
  if (!url || !mapped || mapped === reference?.path) return
  url.searchParams.set('path', mapped)
  url.searchParams.delete('v') // told caches the version of the file at the old path
  return encodeSuffix(address.startsWith('/') ? url.pathname + url.search + url.hash : url.href)
}

const encodeSuffix = (text: string) => text.replace(/[\s"'`<>\\()[\]]/g, encodeAddressPart)
