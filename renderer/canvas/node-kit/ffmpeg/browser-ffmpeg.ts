/*
 * Offers ffmpeg as chainable commands in the page. Chain methods append to a command's list of
 * calls; a run or query sends that list with the options and one closing operation, and the events
 * that come back go to the command's listeners or to the query's callback. A command has its own
 * calls, listeners and at most one run at a time, so parallel work needs clones. The factory comes
 * only after the directory has been prepared, and carries the query methods itself.
 */
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import {
  chainMethods,
  queryMethods,
  runMethods,
  type ffmpegBuilderMethods,
  type FfmpegCallRecord,
} from '#contracts/media/ffmpeg'
import { announceNameChange } from '#renderer/files'
import { recordFfmpegCall, serializableCopy } from './call-record.ts'
import { executeFfmpeg, ffmpegError, prepareFfmpeg } from './execute-request.ts'

/**
 * With never as parameter type, listeners of any signature fit.
 */
type Listener = (...args: never[]) => unknown
type QueryCallback<Result = unknown> = (error: unknown, result?: Result) => void
type BuilderMethod = Exclude<
  (typeof ffmpegBuilderMethods)[keyof typeof ffmpegBuilderMethods][number],
  'clone'
>

/** Describes a run of ffmpeg on files of the project. Plug-ins find the other names of the server's tables too. */
export type FfmpegCommand = { [Method in BuilderMethod]: (...args: unknown[]) => FfmpegCommand } & {
  run(): void
  save(path: string): FfmpegCommand
  ffprobe<Result>(options: string[], callback: QueryCallback<Result>): void
  on(event: string, listener: Listener): FfmpegCommand
  once(event: string, listener: Listener): FfmpegCommand
  off(event: string, listener: Listener): FfmpegCommand
  removeAllListeners(event?: string): FfmpegCommand
  kill(signal?: string): FfmpegCommand
  preset(apply: (command: FfmpegCommand) => void): FfmpegCommand
  clone(): FfmpegCommand
}

/** Makes a command on a source, or from options that may name one. */
export type FfmpegCommandFactory = (source?: string | JsonRecord, options?: JsonRecord) => FfmpegCommand

type Workspace = { directory: string; signal?: AbortSignal }

/**
 * ffmpeg for the page. Commands only record their calls; the local server runs them and streams their events back.
 * The signal cancels every command of the factory.
 */
export async function createBrowserFfmpeg(directory: string, signal?: AbortSignal) {
  signal?.throwIfAborted()
  await prepareFfmpeg(directory, signal)
  const factory: FfmpegCommandFactory = (source, options) => {
    // An object in first place is the options, and the second argument is then ignored. A string
    // wins over a source in the options: 'a.mp4' with { source: 'b.mp4' } reads a.mp4.
    const given = source && typeof source === 'object' ? source : { ...options, source }
    return createCommand({ directory, signal }, serializableCopy(given), [])
  }
  const queries = members(queryMethods, (method, args) => {
    // For ffprobe the first argument is the file, which becomes the command's source; only the
    // rest is passed on. The other queries need no source.
    const command = factory(method === 'ffprobe' ? (args.shift() as string) : undefined)
    Reflect.get(command, method)(...args)
  })
  return Object.assign(factory, queries) as FfmpegCommandFactory
}

function createCommand(workspace: Workspace, options: JsonRecord, calls: FfmpegCallRecord[]) {
  const listeners = createListeners()
  // Set from start until the run has settled: it locks the command and is also what kill aborts.
  let running: AbortController | undefined

  function start(method: string, args: unknown[], callback?: QueryCallback) {
    if (running) throw failure('当前 FFmpeg 命令正在执行；并行处理请使用 clone()')
    const { directory } = workspace
    // Recorded before the lock is set, since it throws for arguments that can't be serialized and
    // would otherwise leave the command locked.
    const operation = recordFfmpegCall(method, args)
    const request = { directory, requestId: crypto.randomUUID(), options, calls, operation }
    running = new AbortController()
    // Either kill or the factory's own signal ends the run.
    const signal = AbortSignal.any([running.signal, ...(workspace.signal ? [workspace.signal] : [])])
    // A query reports failure to its callback, a run to its error listeners.
    const fail = callback ?? ((...told: unknown[]) => listeners.emit('error', told))
    // what a listener of the last event throws is the page's own unhandled error
    void executeFfmpeg(request, signal, ({ event, args }) => {
      // The new names are announced before the command's listeners hear of them.
      if (event === 'filenames') for (const path of args[0]) announceNameChange({ directory, path })
      listeners.emit(event, args)
    })
      .finally(() => (running = undefined))
      .then(({ event, args: [first, ...rest] }) => {
        // The lock is already released here, so a callback or listener of the last event can start
        // the same command again.
        if (event === 'error')
          return callback ? callback(ffmpegError(first)) : fail(ffmpegError(first), ...rest)
        if (event === 'result') return callback?.(null, first)
        listeners.emit(event, [first, ...rest])
      }, fail)
  }

  /** Members that give the command back, so that calls can follow one another. */
  const chained = (methods: readonly string[], effect: (method: string, args: unknown[]) => void) =>
    members(methods, (method, args) => {
      effect(method, args)
      return command
    })

  const command = {
    ...chained(chainMethods, (method, args) => {
      // The request under way holds this very array, so a call added now would change it.
      if (running) throw failure('FFmpeg 执行期间不能修改配置')
      // A call that can't be recorded throws before the push and leaves the list as it was.
      calls.push(recordFfmpegCall(method, args))
    }),
    ...chained(runMethods, start),
    ...members(queryMethods, (method, args) => {
      // The callback comes last and is taken off, so that only the real arguments are recorded.
      const callback = args.pop()
      if (typeof callback !== 'function') throw failure('FFmpeg 查询需要回调函数')
      start(method, args, callback as QueryCallback)
    }),
    ...chained(['on', 'addListener', 'once'], (method, [event, listener]) =>
      listeners.add(event, listener, method === 'once'),
    ),
    ...chained(['off', 'removeListener'], (_, [event, listener]) => listeners.remove(event, listener)),
    ...chained(['removeAllListeners'], (_, [event]) => listeners.clear(event)),
    ...chained(['kill'], (_, [name = 'SIGKILL']) => {
      if (name !== 'SIGKILL' && name !== 'SIGTERM') throw failure('浏览器 FFmpeg 仅支持取消任务')
      // Does nothing when no run is under way. Otherwise the run fails with this reason, which
      // reaches listeners as an AbortError.
      running?.abort(new DOMException('FFmpeg 任务已取消', 'AbortError'))
    }),
    ...chained(['preset', 'usingPreset'], (_, [apply]) => {
      if (typeof apply !== 'function') throw failure('浏览器 FFmpeg 预设请使用本地函数')
      // Called at once with the command itself, so the preset's calls land in the list at this
      // point of the chain.
      apply(command)
    }),
    // Unlike the chained members it gives nothing back, and standing after them it replaces any of
    // the same name.
    run: (...args: unknown[]) => start('run', args),
    // The clone gets its own list but no listeners, and isn't running even if this command is.
    clone: () => createCommand(workspace, options, [...calls]), // records never change
  } as FfmpegCommand
  return command
}

/**
 * Turns a table of names into an object of methods that all lead to one function, which is told
 * the name.
 */
const members = (methods: readonly string[], call: (method: string, args: unknown[]) => unknown) =>
  Object.fromEntries(methods.map(method => [method, (...args: unknown[]) => call(method, args)]))

function createListeners() {
  let entries: { event: unknown; listener: (...args: unknown[]) => unknown; once: boolean }[] = []
  const drop = (entry: unknown) => (entries = entries.filter(other => other !== entry))
  return {
    add(event: unknown, listener: unknown, once: boolean) {
      if (typeof listener !== 'function') throw failure('FFmpeg 事件监听器必须是函数')
      entries.push({ event, listener: listener as () => unknown, once })
    },
    // Takes away only the latest match, so a listener added twice stays once. Without a match
    // nothing changes.
    remove: (event: unknown, listener: unknown) =>
      drop(entries.findLast(entry => entry.event === event && entry.listener === listener)),
    // Without an event every listener goes; with one, those of other events stay.
    clear: (event: unknown) =>
      (entries = entries.filter(entry => event !== undefined && entry.event !== event)),
    emit(event: string, args: unknown[]) {
      // A list of its own, so listeners added or removed while it is worked through count from the
      // next event on.
      const listening = entries.filter(entry => entry.event === event)
      // As with Node's emitters, an error that nobody listens for is thrown rather than lost.
      if (event === 'error' && !listening.length) throw args[0]
      for (const entry of listening) {
        // Dropped before the call, so that an event raised from within the listener doesn't reach
        // it a second time.
        if (entry.once) drop(entry)
        entry.listener(...args)
      }
    },
  }
}
