/*
 * Turns a request into a command plan, brings the project files that the request names into a
 * sandbox folder, and runs ffmpeg or ffprobe there. A query ends early with a single `result`
 * event; a run goes on to probe the length, start ffmpeg, check what it wrote and import that. The
 * plan is what these steps share: it is built first, and for screenshots it gets its outputs only
 * once the length is known. A run reports through `emit`: `start` comes before the process, its
 * output is passed on while it works, and `filenames` and `end` follow the import.
 */
import { link } from 'node:fs/promises'
import { basename } from 'node:path'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import {
  chainMethods,
  concatMethods,
  type FfmpegStreamEvent,
  queryMethods,
  runMethods,
  saveMethods,
  screenshotMethods,
} from '#contracts/media/ffmpeg'
import { assetDisplayName, isOpaqueAssetName, type NamedAsset } from '#contracts/workspace/asset-name'
import { isInternalAssetPath, isProtectedWorkspacePath } from '#contracts/workspace/workspace-path'
import { watchFreeSpace } from '#media-core/free-space'
import { lineReader } from '#media-core/line-reader'
import { localMediaInputOptions } from '#media-core/media-input'
import { ffmpegPath, ffprobePath, lastLines, runTool } from '#media-core/run-tool'
import { translate } from '#runtime-core/translation'
import { FFMPEG_LIMITS } from './ffmpeg-limits.ts'
import { codecSummary, progressReader } from './ffmpeg-output.ts'
import {
  addInput,
  applyCall,
  commandLine,
  concatList,
  declaredOutputs,
  emptyPlan,
  type FfmpegCommandPlan,
  screenshotOutputs,
} from './ffmpeg-recipe.ts'
import type { FfmpegRequest } from './ffmpeg-request.ts'
import { assertAllowedListing, assertAllowedProbe } from './rules/command.ts'
import { assertConfined, textsIn } from './rules/outside-names.ts'
import { FfmpegSandbox } from './ffmpeg-sandbox.ts'
import { outputMime } from './output-type.ts'

/** What the executor needs of the project file store. */
type FfmpegFiles = {
  stat(path: string): Promise<NamedAsset>
  list(): Promise<{ path: string; mime: string; revision: string }[]>
  locate(path: string): Promise<{ diskPath: string | null }>
  copyTo(path: string, destination: string): Promise<void>
  importFiles(
    files: FfmpegOutput[],
    options: { signal?: AbortSignal; maxBytes: number },
  ): Promise<{ path: string }[]>
}

/**
 * `runTask` fills in either `displayName` or `generatedName`, not both. `source` is the file that
 * the sandbox reported, so the import has to finish before the sandbox is disposed.
 */
type FfmpegOutput = {
  path: string
  mime: string
  source: string
  revision: string | null
  sourceKind: 'generated'
  displayName?: string
  generatedName?: { title: string; createdAt: string; operation: string }
}

export type FfmpegTask = {
  workspaceFiles: FfmpegFiles

  request: Pick<FfmpegRequest, 'options' | 'calls' | 'operation'> & {
    /** Refuses to replace what nodes keep under `assets/`. */
    preserveInternalAssets?: boolean
  }
  signal?: AbortSignal
  emit(event: FfmpegStreamEvent): void
}

/**
 * Runs one described command on copies of the project files that it names, and brings what it made into the project:
 * everything or nothing, and never over a file that has changed meanwhile.
 */
export async function runFfmpegTask(task: FfmpegTask) {
  try {
    task.signal?.throwIfAborted()
    await runTask(task)
  } catch (error) {
    // The signal decides, not the error: once the task is aborted, a failed copy, probe or run is
    // reported as an `AbortError`, by which a caller can tell a cancel from a real failure.
    throw task.signal?.aborted ? taskCancelled() : error
  }
}

async function runTask({ workspaceFiles, request, signal, emit }: FfmpegTask) {
  const startedAt = new Date()
  const { options, calls, operation } = request
  const { method } = operation
  const plan = planOf(request)
  // Taken before anything is copied, because the import later gets its revisions from here. A list
  // made after the run would carry the newer revision and hide a change made meanwhile.
  const stored = new Map((await workspaceFiles.list()).map(file => [file.path, file]))

  // Disposed on every way out, including the early return of a query and a throw, so no path
  // inside it may be used after this function.
  await using sandbox = await FfmpegSandbox.create()
  // no option that a probe may have writes anything
  const bring = method === 'ffprobe' ? lendFile : copyFile
  // These are only candidates: a text that is no stored path finds nothing in `stored` and is
  // skipped, so nothing here has to know which option takes a file.
  const named = new Set(textsIn([calls.map(call => call.args), operation.args, options.source]).map(trimmed))
  for (const path of named) {
    const file = stored.get(path)
    if (!file || file.mime === 'inode/directory' || isProtectedWorkspacePath(path)) continue
    signal?.throwIfAborted()
    const usable = await sandbox.bring(path, place => bring(workspaceFiles, path, place))
    // Dropping the name records that the sandbox would not take the file. The input check below
    // relies on that to tell such a file from a missing one. Deleting the current entry doesn't
    // disturb the loop over a Set.
    if (!usable) named.delete(path)
  }
  for (const { source } of plan.inputs) {
    if (!stored.has(source)) throw failure(missingInput(source), 404)
    if (!named.has(source)) throw failure(msg`FFmpeg 不能读取引用其他文件的播放列表：${source}`)
  }

  const tools = { cwd: sandbox.folder, signal }
  if (queryMethods.includes(method)) {
    emit({ event: 'result', args: [await answerQuery(plan, request, tools)] })
    return
  }

  // `probeDuration` measures the first input alone. For joined clips of 10, 20 and 30 s it would
  // say 10 s for a result of 60 s, so a concat plan goes without a length. Screenshots need one
  // regardless, to work out their outputs.
  const duration = plan.concat && !isScreenshot(method) ? 0 : await probeDuration(plan, tools)
  if (isScreenshot(method)) plan.outputs = screenshotOutputs(operation.args, duration)
  const targets = declaredOutputs(plan)
  if (!targets.length) throw failure('FFmpeg 至少需要一个工作区内的输出文件')
  for (const target of targets) await sandbox.place(target)
  // The name goes to `commandLine` either way, but the file is written only for a concat plan. Its
  // random part keeps it from meeting a project file that was brought in.
  const listFile = `.quor-concat-${crypto.randomUUID()}.txt`
  if (plan.concat) await sandbox.write(listFile, concatList(plan))

  // `-nostdin` keeps ffmpeg from reading keys, and `-y` lets it write over a copy with the same
  // name as an output. `-progress pipe:1` puts readable progress on stdout, while `-nostats` keeps
  // the usual status line out of stderr.
  const args = ['-nostdin', '-y', '-progress', 'pipe:1', '-nostats', ...commandLine(plan, listFile)]
  const output = await runCommand(args, duration, tools, emit)

  const files = await sandbox.outputs()
  // Counts the files found, not the declared targets, since one pattern such as `%03d.png` can
  // write many. This and the path checks below come before the import, so one refused file keeps
  // all of them out.
  if (files.length > FFMPEG_LIMITS.maxOutputFiles) throw failure('FFmpeg 产物文件数超过上限', 413)
  for (const { path } of files) {
    if (isProtectedWorkspacePath(path)) throw failure('该文件受保护，不能读取或修改', 403)
    // A new path under the internal assets passes; only one that was already stored when the run
    // began is refused.
    if (request.preserveInternalAssets && isInternalAssetPath(path) && stored.has(path))
      throw failure('节点内部原件保持原位，请将媒体处理结果保存到新路径', 409)
  }
  const title = await titleOf(workspaceFiles, plan)
  // A null revision says that the path held nothing at the start. Without a title from the input,
  // an opaque name gets a word for its kind: `image/png` gives `image` and so 图片, and a kind not
  // in the table gives 文件.
  const imports = files.map(({ path, file }): FfmpegOutput => {
    const mime = outputMime(path)
    return {
      path,
      mime,
      source: file,
      revision: stored.get(path)?.revision ?? null,
      sourceKind: 'generated',
      ...(isOpaqueAssetName(path)
        ? {
            generatedName: {
              title: title || translate(kindWords[mime.split('/')[0]!] ?? '文件'),
              createdAt: startedAt.toISOString(),
              operation: translate(isScreenshot(method) ? '截取视频帧' : '编辑'),
            },
          }
        : { displayName: basename(path) }),
    }
  })
  const saved = await workspaceFiles.importFiles(imports, { signal, maxBytes: Infinity })
  // Reports the paths that the store returned, not those asked for, and only after the import, so
  // a listener can already find these files in the project.
  emit({ event: 'filenames', args: [saved.map(({ path }) => path)] })
  emit({ event: 'end', args: [output.stdout || null, output.stderr || null] })
}

const kindWords: Record<string, string> = { image: '图片', video: '视频', audio: '音频' }
const isScreenshot = (method: string) => screenshotMethods.includes(method)
const trimmed = (text: string) => text.trim()

const copyFile = (files: FfmpegFiles, path: string, place: string) => files.copyTo(path, place)

/** A second name for the project's own file, which costs the same for a film of any size. */
async function lendFile(files: FfmpegFiles, path: string, place: string) {
  // A hard link shares its content with the project's file, so writing through `place` would
  // change the original. That is why only `ffprobe` gets its files this way.
  const { diskPath } = await files.locate(path)
  // another volume, or one that knows no links, still takes a copy
  await link(diskPath ?? '', place).catch(() => files.copyTo(path, place))
}

const taskCancelled = () => Object.assign(new Error('FFmpeg 任务已取消'), { name: 'AbortError' })

/**
 * Runs before the store is listed or a sandbox made, so a request with an unknown method or a
 * priority setting fails without any work to undo.
 */
function planOf({ options, calls, operation }: FfmpegTask['request']) {
  if (options.niceness !== undefined || options.priority !== undefined)
    throw failure('当前执行器不支持 options.niceness / options.priority 调整进程优先级')
  for (const { method } of calls) {
    if (!chainMethods.includes(method)) throw failure(msg`FFmpeg 配置方法不可用：${method}`)
  }
  const { method, args } = operation
  if (![...runMethods, ...queryMethods].includes(method)) throw failure(msg`FFmpeg 执行方法不可用：${method}`)

  const plan = emptyPlan()
  // The source is added before the calls, which makes it the first input: the one that is probed
  // for its length and gives the results their title.
  if (options.source !== undefined && options.source !== null) {
    assertConfined('options.source', options.source)
    addInput(plan, options.source, 'options.source')
  }
  for (const call of calls) applyCall(plan, call)
  // Save and concat operations change the plan just as a chained call does. The others only have
  // their arguments checked here; `answerQuery` or `screenshotOutputs` reads them later.
  if ([...saveMethods, ...concatMethods].includes(method)) applyCall(plan, operation)
  else assertConfined(method, args)
  return plan
}

type ToolPlace = { cwd: string; signal?: AbortSignal }

async function answerQuery(
  plan: FfmpegCommandPlan,
  { operation: { method, args } }: FfmpegTask['request'],
  place: ToolPlace,
): Promise<unknown> {
  // Only an array in first place counts as extra options; anything else there is ignored. Numbers
  // become text, so `['-threads', 1]` gives `-threads` and `1`.
  const extra = Array.isArray(args[0]) ? args[0].map(String) : []
  if (method !== 'ffprobe') {
    assertAllowedListing(extra)
    return query(ffmpegPath(), [listingOf(method), ...extra], place)
  }
  assertAllowedProbe(extra)
  const [input] = plan.inputs
  if (!input) throw failure('FFmpeg ffprobe 需要先用 input 指定工作区文件')
  return JSON.parse(await probe(input.source, ['-show_format', '-show_streams', ...extra], place))
}

const listings: [RegExp, string][] = [
  [/encoder/i, '-encoders'],
  [/codec/i, '-codecs'],
  [/format/i, '-formats'],
]
/**
 * The first pattern found in the method name wins, whatever its case: a name with `Codecs` in it
 * lists `-codecs`, and one that fits no pattern lists the filters.
 */
const listingOf = (method: string) => listings.find(([name]) => name.test(method))?.[1] ?? '-filters'

function probe(path: string, options: string[], place: ToolPlace) {
  const input = [...localMediaInputOptions('any'), '-i', path]
  return query(ffprobePath(), ['-v', 'error', '-print_format', 'json', ...options, ...input], place)
}

async function query(program: string, args: string[], place: ToolPlace) {
  const { code, timedOut, stdout, stderr } = await runTool(program, args, {
    ...place,
    timeout: FFMPEG_LIMITS.queryTimeoutMs,
  })
  // Looked at before the exit code, so that a query stopped for its time is reported as 504 and
  // not as an ordinary failure.
  if (timedOut) throw failure('FFmpeg 查询超时', 504)
  if (code !== 0) throw failure(lastLines(stderr) || 'FFmpeg 查询失败', 500)
  return stdout.toString()
}

/** Seconds; 0 when it can't be told, which only costs the percentage. */
async function probeDuration({ inputs: [input] }: FfmpegCommandPlan, place: ToolPlace) {
  if (!input) return 0
  try {
    const { format } = JSON.parse(await probe(input.source, ['-show_format'], place))
    // `"12.5"` gives 12.5 and a negative length gives 0. A missing one becomes NaN, which passes
    // through `Math.max` and is turned into 0 by the `||`.
    return Math.max(0, Number(format.duration)) || 0
  } catch {
    // Without this a cancel would look like an unknown length, and the task would go on to the
    // run.
    place.signal?.throwIfAborted()
    return 0
  }
}

async function runCommand(
  args: string[],
  duration: number,
  { cwd, signal }: ToolPlace,
  emit: FfmpegTask['emit'],
) {
  const output: Buffer[] = []
  const errors: Buffer[] = []
  let described = false
  const describe = (text: string) => {
    const summary = codecSummary(text)
    // Sends `codecData` at most once. A summary with neither a length nor a stream doesn't count,
    // so a later call with more text can still succeed.
    if (described || !summary || (summary.duration === 'N/A' && !summary.video && !summary.audio)) return
    described = true
    emit({ event: 'codecData', args: [summary] })
  }
  const progressLines = lineReader(
    progressReader(duration, progress => emit({ event: 'progress', args: [progress] })),
  )
  const errorLines = lineReader(line => line && emit({ event: 'stderr', args: [line] }))

  using space = watchFreeSpace(cwd)
  const program = ffmpegPath()
  // Joined with plain spaces for the reader; the process gets the array itself, so an argument
  // with spaces stays whole there.
  emit({ event: 'start', args: [[program, ...args].join(' ')] })
  // Either signal ends the run. When disk space is the cause, the task's own signal stays
  // untouched, so the error isn't turned into a cancel.
  const { code } = await runTool(program, args, {
    cwd,
    signal: signal ? AbortSignal.any([signal, space.signal]) : space.signal,
    onOutput(chunk) {
      output.push(chunk)
      progressLines.read(chunk)
    },
    onErrors(chunk) {
      errors.push(chunk)
      errorLines.read(chunk)
      if (described) return
      // Joins all chunks again, because a line or a character may be split between two. The
      // markers come after ffmpeg has described its inputs, so the summary isn't read from half a
      // description.
      const text = String(Buffer.concat(errors))
      if (/Stream mapping:|Output #0/.test(text)) describe(text)
    },
  })
  const stderr = String(Buffer.concat(errors))
  // A run that never got as far as the markers, or failed, still has its codecs reported if they
  // can be read.
  describe(stderr)
  if (code !== 0) throw failure(failedRun(stderr), 500)
  return { stdout: String(Buffer.concat(output)), stderr }
}

/** How far it and its encoders came, which ffmpeg still writes between the reason and its last words. */
const STATISTICS = /^(\[\w+ @ \w+\] )?((frame|size|video|Qavg) *[=:]|\d+ frames left in the queue).*$/gm

function failedRun(stderr: string) {
  // Lines such as `frame=  120 fps=30` or `[aac @ 0x5581] Qavg: 812.3` are emptied first;
  // otherwise they could push the real reason out of the last lines.
  const reason = lastLines(stderr.replace(STATISTICS, '')) || 'FFmpeg 执行失败'
  const fileMissing =
    /No such file or directory|Error opening input|Could not open|Impossible to open|Unable to find a suitable output format/
  // Searches the whole of stderr, as the telling line may stand earlier than the few kept in
  // `reason`.
  if (!fileMissing.test(stderr)) return reason
  // worded here: with ffmpeg's own words in it, nobody later knows it for ours
  return translate(
    msg`${reason}（沙箱只会放入参数里字面出现、且当前工作区存在的路径；清单文件、图片序列、movie=/subtitles= 指向的文件不会自动带进去，需要改用工作区里的直接路径）`,
  )
}

const missingInput = (path: string) =>
  msg`FFmpeg 输入文件不在当前工作区：${path}（图片序列、清单文件这类通配或间接引用不会自动带进沙箱，请改用工作区里实际存在的直接路径）`

/** Results are called after what they were made from. */
async function titleOf(files: FfmpegFiles, { inputs: [input] }: FfmpegCommandPlan) {
  if (!input) return ''
  try {
    // Cuts only the last extension: `Trip.day1.mp4` gives `Trip.day1`.
    return assetDisplayName(await files.stat(input.source)).replace(/\.[^.]+$/, '')
  } catch {
    return '' // it has been removed meanwhile
  }
}
