/*
 * Supplies what quick open offers. One function reads the project once into a sorted list of files
 * and canvas texts; the other narrows that list for a query without reading anything, and keeps
 * its order within each group.
 */
import { isAppFile, mayBeCanvas } from '#contracts/workspace/project-layout'
import { isWithin } from '#contracts/workspace/workspace-path'
import type { DocumentScope } from '#renderer/documents/document-scope'
import { fewAtATime } from '#renderer/documents/few-at-a-time'
import { fileSelection, pathOf, type DocumentSelection } from '#renderer/documents/resources'
import { searchTerms } from '#renderer/documents/search-terms'
import { readFileHeader } from '#renderer/files'

const MOST_RESULTS = 10_000
const byPath = new Intl.Collator('zh-CN', { numeric: true })

/** The project's files by path, with each canvas replaced by its texts. One that can't be read is reported, and skipped. */
export async function listWorkspaceNodeFiles(
  { files, host }: DocumentScope,
  signal: AbortSignal,
  report: (path: string, error: unknown) => void,
) {
  const { entries } = await files.list('', signal)
  const listed = entries.filter(
    entry => entry.type === 'file' && !isWithin(entry.path, 'assets') && !isAppFile(entry),
  )
  // The limit applies to files before canvases are opened, so the result can be longer than
  // MOST_RESULTS.
  const found = await fewAtATime(
    listed.slice(0, MOST_RESULTS),
    async ({ path, name, revision }): Promise<DocumentSelection[]> => {
      try {
        signal.throwIfAborted()
        // The header is read only where the path allows a canvas; other files are listed without
        // being read.
        if (!mayBeCanvas(path) || !(await readFileHeader(files, path))?.isCanvas)
          return [fileSelection(path, name)]
        const nodes = await host.listTextNodes(path, signal, revision)
        return nodes.map(({ nodeId, label }) => ({ canvasPath: path, nodeId, label }))
      } catch (error) {
        // Once cancelled, the whole listing rejects, so a cancellation isn't reported as an
        // unreadable file.
        signal.throwIfAborted()
        report(path, error)
        return []
      }
    },
  )
  // The numeric order puts "shot 2" before "shot 10".
  return found.flat().sort((one, other) => byPath.compare(pathOf(one), pathOf(other)))
}

/** Those whose name begins with the query come first. */
export function matchingCandidates(candidates: readonly DocumentSelection[], query: string) {
  const terms = searchTerms(query)
  const { first = [], later = [] } = Object.groupBy(candidates, candidate => {
    const label = candidate.label.toLowerCase()
    const text = `${label} ${pathOf(candidate).toLowerCase()}`
    // Terms may match in the label or the path, in any order. The group 'none' is never taken out,
    // which drops its candidates.
    if (!terms.every(term => text.includes(term))) return 'none'
    return label.startsWith(query.toLowerCase()) ? 'first' : 'later'
  })
  return [...first, ...later]
}
