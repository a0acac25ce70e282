/*
 * Builds an ffmpeg argument list from a sequence of builder calls, without touching the disk or
 * starting a process. A plan starts out empty; `applyCall` looks up what a method does, checks its
 * arguments and changes the plan in place, so the order of calls matters. `commandLine` then lays
 * the plan out, has the options checked and adds the limits for inputs. When clips are joined, the
 * caller must also write the text of `concatList` to the file whose name it hands to
 * `commandLine`. Screenshot outputs are computed apart and returned, not added to the plan.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { isRecord } from '#contracts/json'
import {
  concatMethods,
  ffmpegBuilderMethods,
  type FfmpegCallRecord,
  saveMethods,
} from '#contracts/media/ffmpeg'
import { isProtectedWorkspacePath, isWorkspacePath } from '#contracts/workspace/workspace-path'
import { localMediaInputOptions } from '#media-core/media-input'
import { FFMPEG_LIMITS } from './ffmpeg-limits.ts'
import { assertAllowedRun } from './rules/command.ts'
import { isGlob } from './rules/formats.ts'
import { assertConfined } from './rules/outside-names.ts'

/** An ffmpeg option with its values, or a bare argument. */
type Option = { key: string; values: string[] }
type PlannedInput = { source: string; options: Option[] }
type PlannedOutput = { target?: string; options: Option[]; squarePixels?: boolean }

/** The command that a request's calls build up. The last input and output are the ones that calls configure. */
export type FfmpegCommandPlan = { inputs: PlannedInput[]; outputs: PlannedOutput[]; concat: boolean }

/**
 * One unnamed output is there from the start, so options may come before the call that names the
 * file, and `outputOf` finds one to return.
 */
export const emptyPlan = (): FfmpegCommandPlan => ({ inputs: [], outputs: [{ options: [] }], concat: false })

/** Adds one call to the plan, or refuses it. */
export function applyCall(plan: FfmpegCommandPlan, { method, args }: FfmpegCallRecord) {
  // A Map has no inherited names, so `toString` is as unknown as any other word.
  const effect = effects.get(method)
  if (!effect) throw failure(msg`FFmpeg 配置方法不可用：${method}`)
  // Checked before the effect runs, which may drop, join or ignore arguments.
  assertConfined(method, args)
  effect({ plan, method, args })
}

export function addInput(plan: FfmpegCommandPlan, value: unknown, name: string) {
  plan.inputs.push({ source: projectPath(value, name), options: [] })
}

/** A project file, as it is named in a command. */
function projectPath(value: unknown, name: string) {
  if (typeof value !== 'string' || !value.trim()) throw failure(msg`${name}必须是工作区文件路径`)
  const path = value.trim()
  if (isProtectedWorkspacePath(path)) throw failure('该文件受保护，不能读取或修改', 403)
  // a line end would start a new line in a list of files
  if (!isWorkspacePath(path) || /[\0-\x1f]/.test(path) || isGlob(path))
    throw failure('FFmpeg 只能读写当前工作区内的相对路径文件', 403)
  return path
}

type Call = { plan: FfmpegCommandPlan; method: string; args: unknown[] }
type Effect = (call: Call) => void

const inputOption = (key: string): Effect =>
  function (call) {
    setOption(inputOf(call.plan).options, key, [firstArgument(call)])
  }
const inputFlag =
  (key: string): Effect =>
  ({ plan }) =>
    setOption(inputOf(plan).options, key, [])
const outputOption = (key: string, read: (call: Call) => string = firstArgument): Effect =>
  function (call) {
    setOption(outputOf(call.plan).options, key, [read(call)])
  }
const outputFlag =
  (key: string): Effect =>
  ({ plan }) =>
    setOption(outputOf(plan).options, key, [])
const refuse = (message: string): Effect =>
  function () {
    throw failure(message)
  }

/**
 * The type asks for an effect for each name in `ffmpegBuilderMethods`, so a new name there fails
 * type checking until it has one here.
 */
const builderEffects: Record<keyof typeof ffmpegBuilderMethods, Effect> = {
  input: ({ plan, method, args }) => addInput(plan, args[0], method),
  inputFormat: inputOption('-f'),
  inputFps: inputOption('-r'),
  native: inputFlag('-re'),
  seekInput: inputOption('-ss'),
  loop({ plan, args }) {
    const { options } = inputOf(plan)
    // `loop(3)` gives `-loop 1 -t 3`; without a length the input repeats with no end of its own.
    setOption(options, '-loop', ['1'])
    if (isGiven(args[0])) setOption(options, '-t', [String(args[0])])
  },
  noAudio: outputFlag('-an'),
  audioCodec: outputOption('-acodec'),
  audioBitrate: outputOption('-b:a', bitrate),
  audioChannels: outputOption('-ac'),
  audioFrequency: outputOption('-ar'),
  audioQuality: outputOption('-aq'),
  audioFilters: outputOption('-af', filters),
  noVideo: outputFlag('-vn'),
  videoCodec: outputOption('-vcodec'),
  videoBitrate(call) {
    const keys = call.args[1] === true ? ['-b:v', '-maxrate', '-minrate', '-bufsize'] : ['-b:v']
    for (const key of keys) setOption(outputOf(call.plan).options, key, [bitrate(call)])
  },
  videoFilters: outputOption('-vf', filters),
  fps: outputOption('-r'),
  frames: outputOption('-frames:v'),
  keepPixelAspect({ plan }) {
    // Just a mark, since a later `videoFilters` would replace a filter added now; `commandLine`
    // appends it.
    outputOf(plan).squarePixels = true
  },
  keepDisplayAspect() {}, // ffmpeg does so by itself
  size: outputOption('-s'),
  aspect: outputOption('-aspect'),
  autopad: refuse('当前执行器不支持自动补边；请用 videoFilters 显式指定 scale/pad 的尺寸、位置和颜色'),
  output(call) {
    // The target goes first, because it may start a new output, and the options belong to that
    // one.
    setTarget(call)
    if (Array.isArray(call.args[1])) addRawOptions(outputOf(call.plan).options, [call.args[1]])
  },
  seekOutput: outputOption('-ss'),
  duration: outputOption('-t'),
  format: outputOption('-f'),
  map: ({ plan, method, args }) => addMap(plan, required(method, args[0])),
  inputOptions: ({ plan, args }) => addRawOptions(inputOf(plan).options, args),
  outputOptions: ({ plan, args }) => addRawOptions(outputOf(plan).options, args),
  complexFilter({ plan, args: [graph, maps] }) {
    setOption(outputOf(plan).options, '-filter_complex', [filterGraph(graph)])
    for (const map of Array.isArray(maps) ? maps : [maps]) if (isGiven(map)) addMap(plan, String(map))
  },
  clone: refuse('当前执行器不支持命令 clone；请分别提交独立 FFmpeg 任务'),
  renice: refuse('当前执行器不支持调整进程优先级 renice'),
}

const effects = new Map<string, Effect>([
  ...Object.entries(ffmpegBuilderMethods).flatMap(([name, methods]) =>
    methods.map(method => [method, builderEffects[name as keyof typeof ffmpegBuilderMethods]] as const),
  ),
  ...saveMethods.map(method => [method, setTarget] as const),
  ...concatMethods.map(method => [method, setJoinedTarget] as const),
])

function inputOf({ inputs }: FfmpegCommandPlan) {
  const input = inputs.at(-1)
  if (!input) throw failure('FFmpeg 需要先用 input 指定工作区文件')
  return input
}

const outputOf = ({ outputs }: FfmpegCommandPlan) => outputs.at(-1)!

function setTarget({ plan, method, args }: Call) {
  const target = projectPath(args[0], method)
  // Options set before the first target stay with it. After `noAudio`, `output b.mp4`, `output
  // c.mp4`, the second target finds the first taken and opens an output without `-an`.
  if (outputOf(plan).target) plan.outputs.push({ options: [] })
  outputOf(plan).target = target
}

function setJoinedTarget(call: Call) {
  setTarget(call)
  call.plan.concat = true
}

function setOption(options: Option[], key: string, values: string[]) {
  // A repeated key keeps its place and takes the new values, so `videoFilters` twice leaves the
  // last filters alone.
  const present = options.find(option => option.key === key)
  if (present) present.values = values
  else options.push({ key, values })
}

/**
 * Added, not replaced, since several `-map` options together choose the streams.
 */
function addMap(plan: FfmpegCommandPlan, value: string) {
  outputOf(plan).options.push({ key: '-map', values: [value] })
}

/**
 * Takes a list or separate arguments and drops what is not a non-empty text. `-crf`, `20` becomes
 * one option with a value; `-stream_loop`, `-1` becomes two, which `flat` lays out in the same
 * order again. Keys are not compared with those present, so repeats stay.
 */
function addRawOptions(options: Option[], args: unknown[]) {
  const list = args.length === 1 && Array.isArray(args[0]) ? args[0] : args
  const texts = list.filter((text): text is string => typeof text === 'string' && text !== '')
  let option: Option | undefined
  for (const text of texts) {
    if (text.startsWith('-')) {
      // `-map [v]` as one text would reach ffmpeg as one odd option name. A value may hold spaces,
      // as in `title=a b`.
      if (/\s/.test(text)) {
        const pieces = JSON.stringify(text.trim().split(/\s+/))
        throw failure(msg`FFmpeg 原始选项要拆成数组元素：${pieces}，不要整串写成 ${JSON.stringify(text)}`)
      }
      options.push((option = { key: text, values: [] }))
    } else if (option) option.values.push(text)
    else options.push({ key: text, values: [] })
  }
}

const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''

function required(method: string, value: unknown) {
  if (!isGiven(value)) throw failure(msg`${method}缺少参数`)
  return String(value)
}

function firstArgument({ method, args }: Call) {
  return required(method, args[0])
}

/** A plain number means kilobits. */
function bitrate(call: Call) {
  const value = firstArgument(call)
  return /^\d+(\.\d+)?$/.test(value) ? `${value}k` : value
}

function filters({ method, args }: Call) {
  // An empty list joins to an empty text, which `required` refuses.
  return required(method, (args.length === 1 && Array.isArray(args[0]) ? args[0] : args).join(','))
}

function filterGraph(graph: unknown) {
  const parts = Array.isArray(graph) ? graph : [graph]
  if (!parts.length || !parts.every(part => typeof part === 'string' && part.trim()))
    throw failure('复杂滤镜目前只支持字符串或非空字符串数组；对象滤镜尚未实现，请改写为 FFmpeg 滤镜字符串')
  return parts.join(';')
}

/** One output for each wanted picture. `duration` is that of the first input, 0 when unknown. */
export function screenshotOutputs([first, second]: unknown[], duration: number): PlannedOutput[] {
  const config = isRecord(first) ? first : { count: typeof first === 'number' ? first : 1 }
  const folder = config.folder ?? second
  const directory = isGiven(folder) ? `${projectPath(folder, 'screenshots folder')}/` : ''
  const filename = isGiven(config.filename) ? String(config.filename) : 'tn.png'
  const marks = [config.timemarks, config.timestamps].flatMap(list => (Array.isArray(list) ? list : []))
  const points = marks.length ? marks : evenPoints(config.count)
  return points.map((point, index) => ({
    target: projectPath(directory + numbered(filename, index), 'screenshots filename'),
    options: [
      { key: '-ss', values: [String(secondsOf(point, duration))] },
      { key: '-frames:v', values: ['1'] },
    ],
  }))
}

function evenPoints(wanted: unknown) {
  const count = Math.min(Math.max(Math.trunc(Number(wanted)) || 1, 1), FFMPEG_LIMITS.maxOutputFiles)
  // Dividing by one more than the count keeps the pictures off both ends: 3 gives 25%, 50% and
  // 75%.
  return Array.from({ length: count }, (_, index) => `${Math.round(((index + 1) / (count + 1)) * 100)}%`)
}

function secondsOf(point: unknown, duration: number) {
  const share = typeof point === 'string' && point.trim().endsWith('%') && duration > 0
  // `25%` of 8 seconds is 2. With no known duration the `%` stays in the text, so `Number` gives
  // NaN and the point is refused; null is sent the same way, as `Number(null)` would be 0.
  const seconds = share ? (Number.parseFloat(point) / 100) * duration : isGiven(point) ? Number(point) : NaN
  if (!Number.isFinite(seconds)) throw failure('FFmpeg 截图需要先探测到媒体时长，或用具体时间点')
  return seconds
}

/**
 * The first picture keeps its name; after that the number goes before the last extension,
 * `a.b.jpg` to `a.b_1.jpg`, or to the end when there is none.
 */
const numbered = (name: string, index: number) =>
  index ? name.replace(/(\.[^./]*)?$/, extension => `_${index}${extension}`) : name

/** The files that the plan says it makes. */
export function declaredOutputs({ outputs, concat }: FfmpegCommandPlan) {
  return outputs.slice(concat ? -1 : 0).flatMap(({ target }) => target ?? [])
}

/** The list that ffmpeg reads the joined inputs from. */
export function concatList({ inputs }: FfmpegCommandPlan) {
  // A quote inside a name closes the quoted part, stands escaped and opens it again: `it's.mp4`
  // becomes `'it'\''s.mp4'`.
  return inputs.map(({ source }) => `file '${source.replaceAll("'", `'\\''`)}'\n`).join('')
}

/** The arguments for ffmpeg, which runs in the folder that holds the project's files. */
export function commandLine(plan: FfmpegCommandPlan, listFile = '') {
  // Joined sources reach ffmpeg through the list file, so options set on single inputs are not
  // used then.
  const inputs = plan.concat
    ? []
    : plan.inputs.map(({ source, options }) => ({ source, args: flat(options) }))
  const outputs = plan.outputs
    .slice(plan.concat ? -1 : 0)
    .filter(({ target }) => target)
    .map(({ target, options, squarePixels }) => ({
      target,
      args: flat(squarePixels ? withSquarePixels(options) : options),
    }))
  assertAllowedRun([...inputs, ...outputs])
  return [
    ...(plan.concat ? joinedInput(plan, listFile) : []),
    ...inputs.flatMap(({ source, args }) => [...args, ...localMediaInputOptions('any'), '-i', source]),
    // "./" keeps a name such as "-y" or "tcp:host" a file
    ...outputs.flatMap(({ target, args }) => [...args, `./${target}`]),
  ]
}

function joinedInput(plan: FfmpegCommandPlan, listFile: string) {
  const codecs = ['-c', '-codec', '-vcodec', '-acodec']
  const encodes = flat(outputOf(plan).options).some(text => codecs.includes(text))
  // Relies on two option and value pairs, with the formats last. `concat` is put in front of them
  // because the list file itself is read by that demuxer, and `-safe 0` lets it take names such as
  // `it's 好.mp4`.
  const [whitelist, protocols, formats, list] = localMediaInputOptions('any')
  return [
    ...[whitelist!, protocols!, formats!, `concat,${list}`, '-f', 'concat', '-safe', '0', '-i', listFile],
    ...(encodes ? [] : ['-c', 'copy']),
  ]
}

function withSquarePixels(options: Option[]) {
  const present = options.find(({ key }) => key === '-vf')
  // Appended to the present filters, `scale=8:8` to `scale=8:8,setsar=1`, so that no other filter
  // in the chain changes the pixel shape after it. New objects leave the plan as it was.
  const filter = { key: '-vf', values: [[...(present?.values ?? []), 'setsar=1'].join(',')] }
  return present ? options.map(option => (option === present ? filter : option)) : [...options, filter]
}

const flat = (options: Option[]) => options.flatMap(({ key, values }) => [key, ...values])
