/**
 * The builder methods that describe an ffmpeg command, by what they do: the first name is the plain one, the others
 * mean the same.
 */
export const ffmpegBuilderMethods = {
  input: ['input', 'addInput', 'mergeAdd'],
  inputFormat: ['inputFormat', 'withInputFormat', 'fromFormat'],
  inputFps: [
    ...['inputFps', 'inputFPS', 'withInputFps', 'withInputFPS'],
    ...['fpsInput', 'FPSInput', 'withFpsInput', 'withFPSInput'],
  ],
  native: ['native', 'nativeFramerate', 'withNativeFramerate'],
  seekInput: ['seekInput', 'setStartTime'],
  loop: ['loop'],
  noAudio: ['noAudio', 'withNoAudio'],
  audioCodec: ['audioCodec', 'withAudioCodec'],
  audioBitrate: ['audioBitrate', 'withAudioBitrate'],
  audioChannels: ['audioChannels', 'withAudioChannels'],
  audioFrequency: ['audioFrequency', 'withAudioFrequency'],
  audioQuality: ['audioQuality', 'withAudioQuality'],
  audioFilters: ['audioFilters', 'audioFilter', 'withAudioFilters', 'withAudioFilter'],
  noVideo: ['noVideo', 'withNoVideo'],
  videoCodec: ['videoCodec', 'withVideoCodec'],
  videoBitrate: ['videoBitrate', 'withVideoBitrate'],
  videoFilters: ['videoFilters', 'videoFilter', 'withVideoFilters', 'withVideoFilter'],
  fps: [
    ...['fps', 'FPS', 'withFps', 'withFPS', 'outputFps', 'outputFPS', 'withOutputFps', 'withOutputFPS'],
    ...['fpsOutput', 'FPSOutput', 'withFpsOutput', 'withFPSOutput'],
  ],
  frames: ['frames', 'takeFrames', 'withFrames'],
  keepPixelAspect: ['keepPixelAspect'],
  keepDisplayAspect: ['keepDisplayAspect', 'keepDisplayAspectRatio', 'keepDAR'],
  size: ['size', 'setSize', 'withSize'],
  aspect: ['aspect', 'aspectRatio', 'setAspect', 'setAspectRatio', 'withAspect', 'withAspectRatio'],
  autopad: [
    ...['autopad', 'autoPad', 'applyAutopad', 'applyAutoPad', 'applyAutopadding', 'applyAutoPadding'],
    ...['withAutopad', 'withAutoPad', 'withAutopadding', 'withAutoPadding'],
  ],
  output: ['output', 'addOutput'],
  seekOutput: ['seekOutput', 'seek'],
  duration: ['duration', 'setDuration', 'withDuration'],
  format: ['format', 'toFormat', 'outputFormat', 'withOutputFormat'],
  map: ['map'],
  inputOptions: [
    ...['inputOptions', 'inputOption', 'addInputOptions', 'addInputOption'],
    ...['withInputOptions', 'withInputOption'],
  ],
  outputOptions: [
    ...['outputOptions', 'outputOption', 'addOutputOptions', 'addOutputOption'],
    ...['withOutputOptions', 'withOutputOption', 'addOptions', 'addOption', 'withOptions', 'withOption'],
  ],
  complexFilter: ['complexFilter', 'filterGraph'],
  clone: ['clone'],
  renice: ['renice'],
} as const

/** What a request's calls may use. */
export const chainMethods: readonly string[] = Object.values(ffmpegBuilderMethods).flat()

export const saveMethods: readonly string[] = ['save', 'saveToFile']
export const screenshotMethods: readonly string[] = [
  ...['takeScreenshots', 'thumbnail', 'thumbnails', 'screenshot', 'screenshots'],
]
/** These join the inputs one after another. */
export const concatMethods: readonly string[] = ['mergeToFile', 'concatenate', 'concat']

/** What a request may end with: a run that makes files, or a question. */
export const runMethods: readonly string[] = ['run', ...saveMethods, ...screenshotMethods, ...concatMethods]
export const queryMethods: readonly string[] = [
  'ffprobe',
  ...['availableFilters', 'getAvailableFilters', 'availableCodecs', 'getAvailableCodecs'],
  ...['availableEncoders', 'getAvailableEncoders', 'availableFormats', 'getAvailableFormats'],
]

/** One builder call. Positions in `undefinedArgs` count as arguments that were not given. */
export type FfmpegCallRecord = { method: string; args: unknown[]; undefinedArgs?: number[] }

/** Body of POST /api/ffmpeg/execute. */
export type FfmpegExecuteRequest = {
  /** A new one for every run; `cancel` names the run by it. */
  requestId: string
  /** The page's workspace directory. */
  directory: string
  options?: FfmpegOptions
  calls?: FfmpegCallRecord[]
  /** A run, a query, or the route's own `prepare` and `cancel`. */
  operation?: FfmpegCallRecord
}

/** `source` is the first input; the others that builders know have no effect, or are refused. */
type FfmpegOptions = { source?: unknown; niceness?: unknown; priority?: unknown }

/** What one run reports, in order. `end`, `result` and `error` are the last event of a stream. */
export type FfmpegStreamEvent =
  | { event: 'start'; args: [commandLine: string] }
  | { event: 'codecData'; args: [CodecSummary] }
  | { event: 'stderr'; args: [line: string] }
  | { event: 'progress'; args: [FfmpegProgress] }
  | { event: 'filenames'; args: [paths: string[]] }
  | { event: 'end'; args: [stdout: string | null, stderr: string | null] }
  | { event: 'result'; args: [unknown] }
  | { event: 'error'; args: [{ name: string; message: string; code?: string }] }

export const isLastEvent = ({ event }: FfmpegStreamEvent) => ['end', 'result', 'error'].includes(event)

export type FfmpegProgress = {
  frames: number
  currentFps: number
  currentKbps: number
  targetSize: number
  timemark: string
  /** Missing where the input's length is unknown. */
  percent?: number
}

export type CodecSummary = {
  format: string
  duration: string
  video: string
  video_details: string[]
  audio: string
  audio_details: string[]
}
