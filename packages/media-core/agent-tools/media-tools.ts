/*
 * Gives an agent ffprobe and ffmpeg as tools, and a shorter probe that boils ffprobe's answer down
 * to a few facts. All of them end in run: probe rewrites a path and options as an input step with
 * an ffprobe operation, and run hands steps and operation to runFfmpegTask. The outcome arrives
 * through events, which run gathers in local variables and returns once the task has settled.
 */
import type { AgentToolContext, ExecutableAgentTool } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import { isRecord, recordOf, type JsonRecord } from '#contracts/json'
import { readFfmpegCall } from '#media-core/ffmpeg/ffmpeg-request'
import { type FfmpegTask, runFfmpegTask } from '#media-core/ffmpeg/ffmpeg-task'
import { frameRate, type ProbedMedia } from './model-media.ts'
import { FFMPEG_TOOL, FFPROBE_TOOL, PROBE_MEDIA_TOOL } from './tool-texts.ts'

export type MediaToolsOptions = Pick<FfmpegTask, 'workspaceFiles' | 'signal'> & {
  beforeExecute?(): unknown
}

/** `ffprobe` and `ffmpeg` on project files, in the sandbox that the page's own commands run in. */
export function createMediaTools(options: MediaToolsOptions): ExecutableAgentTool[] {
  return [
    { ...FFPROBE_TOOL, execute: (args, context) => probe(options, args, context) },
    { ...FFMPEG_TOOL, execute: (args, context) => run(options, args, context) },
  ]
}

/** The few facts that are usually wanted, at a tenth of `ffprobe`'s length. */
export function createProbeMediaTool(options: MediaToolsOptions): ExecutableAgentTool {
  return {
    ...PROBE_MEDIA_TOOL,
    async execute({ path }, context) {
      const { format, streams = [] } = (await probe(options, { path }, context)) as ProbedMedia
      // Takes the first stream of each kind. Either may be undefined, as in a sound file, which
      // then gets width 0 and a null videoCodec.
      const [video, audio] = ['video', 'audio'].map(type =>
        streams.find(({ codec_type }) => codec_type === type),
      )
      // Number gives NaN for a missing or unreadable duration. NaN is falsy, so || moves on from
      // the container to the video, then to the audio, and ends at 0.
      return {
        path,
        format: format?.format_name ?? '',
        duration: Number(format?.duration) || Number(video?.duration) || Number(audio?.duration) || 0,
        width: video?.width ?? 0,
        height: video?.height ?? 0,
        fps: frameRate(video?.avg_frame_rate) || frameRate(video?.r_frame_rate),
        videoCodec: video?.codec_name ?? null,
        audioCodec: audio?.codec_name ?? null,
        audioChannels: audio?.channels ?? 0,
        audioSampleRate: Number(audio?.sample_rate) || 0,
      }
    },
  }
}

async function probe(tools: MediaToolsOptions, args: JsonRecord, context?: AgentToolContext) {
  const path = String(args.path ?? '').trim()
  if (!path) throw failure('请指定要探测的工作区文件')
  const extra = Array.isArray(args.options) ? args.options.map(String) : []
  // The options travel as one argument that is itself a list: ["-show_chapters"] becomes args
  // [["-show_chapters"]]. Without options there is no argument at all.
  const operation = { method: 'ffprobe', args: extra.length ? [extra] : [] }
  return run(tools, { steps: [{ method: 'input', args: [path] }], operation }, context)
}

async function run(
  tools: MediaToolsOptions,
  { steps, operation, options }: JsonRecord,
  context: AgentToolContext = {},
) {
  // The signal of this call goes before the one that the tools were made with.
  const { signal = tools.signal } = context
  // Awaited before the task starts, so an error thrown by the hook keeps the task from running.
  await tools.beforeExecute?.()
  let result: unknown
  let filenames: string[] | undefined
  await runFfmpegTask({
    workspaceFiles: tools.workspaceFiles,
    signal,
    request: {
      options: recordOf(options),
      calls: Array.isArray(steps) ? steps.map(readFfmpegCall) : [],
      operation: readFfmpegCall(isRecord(operation) ? operation : { method: 'run' }),
      preserveInternalAssets: true,
    },
    // An end event replaces an earlier result and takes in the filenames known by then, so a
    // filenames event that came later would be missing from it.
    emit({ event, args }) {
      if (event === 'filenames') [filenames] = args
      if (event === 'result') [result] = args
      if (event === 'end') result = { stdout: saidAtLast(args[0]), stderr: saidAtLast(args[1]), filenames }
    },
  })
  // After an abort the call throws even if the task returned normally, so that partial output
  // isn't taken for a result.
  signal?.throwIfAborted()
  return result ?? { filenames: filenames ?? [] }
}

/** The progress that we ask ffmpeg for grows with every second of a run, and how it was built tells nobody anything. */
const NOISE =
  /^(ffmpeg version |  (built with|configuration:|lib\w+ +\d)|(frame|fps|stream_\w+|bitrate|total_size|out_time\w*|dup_frames|drop_frames|speed|progress)=).*\n?/gm
const MOST_CHARACTERS = 4000

/**
 * The noise goes before the cut, or progress lines would use up the 4000 characters. The end of
 * the text is what's kept, and an empty text becomes undefined, which JSON leaves out.
 */
const saidAtLast = (text: string | null) =>
  (text ?? '').replace(NOISE, '').trim().slice(-MOST_CHARACTERS) || undefined
