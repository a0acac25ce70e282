/*
 * Walks a file tree for `find` and `grep` and gathers the matching paths or lines. The main loop
 * takes entries from one queue, tests them, and has `enter` append a folder's children to that
 * same queue. Results and skip counters live in one `progress` object, which is reported along the
 * way and becomes the final answer. The walk ends when the queue runs out, the result limit is met
 * or the time is up.
 */
import { type Dirent, opendirSync, statSync } from 'node:fs'
import { basename, join, posix } from 'node:path'
import { failure } from '#contracts/errors'
import { readSearchableText, snippetOf } from './searchable-text.ts'
import {
  nothingFound,
  SEARCH_TIME_MS,
  type SearchProgress,
  type SearchRequest,
  searchResult,
} from './search-result.ts'

/** `relative` leads there from the root, with slashes; the root's own is empty. */
type Entry = { path: string; relative: string; folder: boolean; depth: number }

const MAX_DEPTH = 64
const REPORT_EVERY_MS = 200
/**
 * Compared with a child's name before its kind is looked at, so such an entry is not matched
 * either. The root is exempt: a search that starts in node_modules does run.
 */
const NOT_ENTERED = new Set(['.git', 'node_modules', '.Trash'])

/** Walks breadth first within the request's budgets. It blocks, and so belongs in a thread of its own. */
export function searchFiles(request: SearchRequest, report: (progress: SearchProgress) => void) {
  const { tool, root, limit, maxEntries } = request
  const expression = tool === 'grep' ? expressionOf(request) : null
  const isWanted = globTest(expression ? request.glob : request.pattern, request.ignoreCase)
  const queue: Entry[] = [{ path: root, relative: '', folder: isFolder(root), depth: 0 }]
  const progress = nothingFound(root)
  // These are the very objects inside `progress`. Filling them in place is what makes finds show
  // up in reports and in the result.
  const { results, skipped } = progress
  const began = Date.now()
  let reported = 0
  let overflowed = false

  function reportNowAndThen() {
    if (Date.now() - reported <= REPORT_EVERY_MS) return
    reported = Date.now()
    report(progress)
  }

  function enter({ path, relative, depth }: Entry) {
    if (depth >= MAX_DEPTH) return void skipped.directories++
    try {
      for (const child of childrenOf(path)) {
        reportNowAndThen()
        const { name } = child
        const folder = child.isDirectory()
        // A link is counted but never followed, so links can't lead the walk round in circles.
        if (child.isSymbolicLink()) skipped.symlinks++
        else if (NOT_ENTERED.has(name)) skipped.directories++
        else if (folder || child.isFile()) {
          // The queue never shrinks, so its length counts the root and the entries already visited
          // too. With `maxEntries` 3, the root and two children fit, and a third child sets the
          // flag. A tree that fits exactly doesn't set it. What is already queued is still
          // searched.
          overflowed ||= queue.length >= maxEntries
          if (overflowed) return
          queue.push({
            path: join(path, name),
            relative: relative ? `${relative}/${name}` : name,
            folder,
            depth: depth + 1,
          })
        }
      }
    } catch {
      skipped.unreadable++
    }
  }

  function grep(path: string, wanted: RegExp) {
    const file = readSearchableText(path)
    if ('skipped' in file) return void skipped[file.skipped]++
    const lines = file.text.split(/\r?\n/)
    for (let index = 0; index < lines.length && results.length < limit; index++) {
      const match = wanted.exec(lines[index]!)
      if (match) results.push(`${path}:${index + 1}: ${snippetOf(match)}`)
    }
  }

  // An array's iterator also reaches items pushed during the loop. A copy of the queue would end
  // the walk at the root.
  for (const entry of queue) {
    if (Date.now() - began >= SEARCH_TIME_MS) return searchResult(progress, 'scanLimit')
    reportNowAndThen()
    progress.scanned++
    if (!expression && isWanted(entry)) results.push(entry.path)
    if (expression && !entry.folder && isWanted(entry)) grep(entry.path, expression)
    if (results.length >= limit) return searchResult(progress, 'resultLimit')
    if (entry.folder) enter(entry)
  }
  return searchResult(progress, overflowed ? 'scanLimit' : null)
}

function expressionOf({ pattern, literal, ignoreCase }: SearchRequest) {
  try {
    return new RegExp(
      literal ? pattern.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&') : pattern,
      ignoreCase ? 'i' : '',
    )
  } catch {
    throw failure('搜索表达式无效；按普通文字搜索时请设置 literal: true。')
  }
}

/** A glob may mean an entry's name or its path from the root. */
function globTest(glob: string, ignoreCase: boolean) {
  const fold = (text: string) => (ignoreCase ? text.toLowerCase() : text)
  const matches = (name: string) => posix.matchesGlob(fold(name), fold(glob))
  return ({ path, relative, depth }: Entry) =>
    !glob || matches(basename(path)) || (depth > 1 && matches(relative))
}

function isFolder(root: string) {
  let status
  try {
    status = statSync(root)
  } catch {
    throw failure('无法访问搜索位置，请核对路径和系统访问权限。')
  }
  if (!status.isDirectory() && !status.isFile()) throw failure('搜索位置必须是普通文件或文件夹。')
  return status.isDirectory()
}

/** One by one: a folder can hold millions. */
function* childrenOf(path: string): Generator<Dirent> {
  const folder = opendirSync(path)
  try {
    for (let child; (child = folder.readSync());) yield child
  } finally {
    // Runs as well when the caller leaves its loop early, as `enter` does on overflow.
    folder.closeSync()
  }
}
