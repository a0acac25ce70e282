/*
 * Offers `find` and `grep` as tools and runs each search in a worker. A call's arguments become a
 * bounded `SearchRequest`, which waits for its turn in the shared pool and then goes to the
 * thread. The thread's reports are kept here, so that a search cut off by the timer can still
 * answer with what it had found.
 */
import { availableParallelism } from 'node:os'
import { type DeviceTool, jsonResult } from '#adapters/computer/device-tool'
import { localPath } from '#adapters/computer/local-path'
import { descriptions } from '#adapters/computer/tool-texts'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { runWorker } from '#runtime-core/run-worker'
import { createPool } from './pool.ts'
import {
  nothingFound,
  SEARCH_TIME_MS,
  type SearchProgress,
  type SearchRequest,
  type SearchResult,
  searchResult,
} from './search-result.ts'

const MAX_RESULTS = 500
const MAX_ENTRIES = 200_000

const common = {
  pattern: { type: 'string', minLength: 1 },
  path: { type: 'string' },
  limit: { type: 'integer', minimum: 1, maximum: MAX_RESULTS },
  maxEntries: { type: 'integer', minimum: 1, maximum: MAX_ENTRIES },
  ignoreCase: { type: 'boolean' },
}
const properties = {
  find: common,
  grep: { ...common, literal: { type: 'boolean' }, glob: { type: 'string' } },
}

/** One for the whole process, and it leaves a core to the window. */
const inPool = createPool(Math.min(4, Math.max(1, availableParallelism() - 1)))

/** `find` and `grep` on this device. */
export function localSearchTools(cwd: string): DeviceTool[] {
  return (['find', 'grep'] as const).map(name => ({
    name,
    replay: 'safe',
    description: descriptions[name],
    parameters: {
      type: 'object',
      properties: properties[name],
      required: ['pattern'],
      additionalProperties: false,
    },
    async execute(_callId, args, signal) {
      const request = requestOf(name, cwd, args)
      // The signal is needed twice: the pool uses it to give up waiting, the thread to stop work.
      // The time limit starts inside the callback, so waiting for a turn costs a search none of
      // its ten seconds.
      return jsonResult(await inPool(() => searchInThread(request, signal), signal))
    },
  }))
}

function requestOf(tool: SearchRequest['tool'], cwd: string, args: JsonRecord): SearchRequest {
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  // Missing, zero or non-numeric values fall back to `usual`; others are rounded down and clamped.
  // For `limit`, 0 gives 100, -5 gives 1, 2.7 gives 2 and 9999 gives 500.
  const count = (value: unknown, usual: number, most: number) =>
    Math.min(most, Math.max(1, Math.floor(Number(value) || usual)))
  if (!text(args.pattern)) throw failure('请填写要搜索的 pattern。')
  return {
    tool,
    root: localPath(cwd, text(args.path)),
    pattern: text(args.pattern),
    limit: count(args.limit, 100, MAX_RESULTS),
    maxEntries: count(args.maxEntries, 20_000, MAX_ENTRIES),
    ignoreCase: args.ignoreCase === true,
    literal: args.literal === true,
    glob: text(args.glob),
  }
}

/** The thread keeps to the time itself, but not inside an expression that never ends: its last report counts then. */
async function searchInThread(request: SearchRequest, signal: AbortSignal) {
  const timer = AbortSignal.timeout(SEARCH_TIME_MS)
  let progress = nothingFound(request.root)
  try {
    return await runWorker<SearchResult, SearchProgress>(
      import.meta.resolve('#adapters/computer/search/search-worker'),
      request,
      {
        signal: AbortSignal.any([signal, timer]),
        onProgress: value => (progress = value),
        unanswered: () => failure('搜索进程意外结束，请缩小范围后重试。', 500),
      },
    )
  } catch (error) {
    // Only the timer's own reason becomes a partial result. The caller's abort and other failures
    // are passed on.
    if (timer.aborted && error === timer.reason) return searchResult(progress, 'scanLimit')
    throw error
  }
}
