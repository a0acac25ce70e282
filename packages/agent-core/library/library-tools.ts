/*
 * Joins the tool definitions to the library and to the saving of pictures. A search runs first,
 * and the picture numbers in the arguments refer to the page it has just found, so saving needs
 * the same query and offset that showed those numbers.
 */
import type { ExecutableAgentTool } from '#contracts/agent/tool-definition'
import { libraryDisplayItem } from '#contracts/library/library-display-item'
import { chooseLibraryReferences } from './choose-references.ts'
import type { ReferenceSources } from './fetch-reference.ts'
import type { InspirationLibrary } from './inspiration-library.ts'
import { readLibraryMedia, readLibraryQuery } from './library-query.ts'
import { catalogTool, searchTool } from './library-tool-texts.ts'
import { referenceCandidates, type ReferenceFiles, saveLibraryReferences } from './save-references.ts'

export type LibraryToolsOptions = {
  library: InspirationLibrary
  sources: ReferenceSources
  /** The guarded files. Each execution must run in its own `run`, or a failed one can't take its files back. */
  workspaceFiles: ReferenceFiles
}

/** The inspiration library for agents, who are told no author's name. */
export function createLibraryTools(options: LibraryToolsOptions): ExecutableAgentTool[] {
  const { library, sources, workspaceFiles: files } = options
  return [
    {
      ...searchTool,
      async execute(args = {}, { signal } = {}) {
        const found = await library.search(readLibraryQuery(args), signal)
        const answer = { ...found, items: found.items.map(libraryDisplayItem) }
        // Built from the library's own items, not the display items, since saving needs each
        // picture's `local` or `url`.
        const candidates = referenceCandidates(found.items)
        const chosen = chooseLibraryReferences(args, candidates.length).map(index => candidates[index]!)
        // Without a chosen picture the call ends here and writes nothing.
        if (!chosen.length) return answer

        const saved = await saveLibraryReferences({ files, sources, signal }, chosen, args.outputDirectory)
        // The model isn't told where a picture was fetched from.
        const told = saved.map(({ source: _source, ...reference }) => reference)
        // `true` is answered with one object, while a count or a list of numbers gets an array,
        // even for one picture.
        return {
          ...answer,
          ...(args.saveReference === true ? { savedReference: told[0] } : { savedReferences: told }),
        }
      },
    },
    {
      ...catalogTool,
      execute: (args = {}, { signal } = {}) => library.catalog(readLibraryMedia(args.media), signal),
    },
  ]
}
