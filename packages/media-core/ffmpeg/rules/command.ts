import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { readableFormats } from '#media-core/media-input'
import { readFilterGraph } from './filter-graph.ts'
import { mediaFilters } from './filters.ts'
import { hasMediaExtension, isPlainPath, isSegmenter, muxers } from './formats.ts'
import { ffmpegOptions, ffprobeOptions, graphOptions, listingOptions, type OptionTable } from './options.ts'

/** The raw options that stand before one input, or before the output `target`. */
export type OptionGroup = { args: readonly string[]; target?: string }

/** An option with its value, or a bare text: to ffmpeg that is an output. */
type Argument = { text: string; name?: string; value?: string }

/** Refuses a run unless every option, filter and muxer is a listed one, and every file a plain project path. */
export function assertAllowedRun(groups: OptionGroup[]) {
  const command = groups.flatMap(({ args, target }) => {
    const list = readArguments(args, ffmpegOptions)
    assertAllowedFiles(list, target)
    return target ? [...list, { text: target }] : list
  })
  assertNothingIsReread(command)
}

export const assertAllowedProbe = (args: readonly string[]) => assertOnlyOptions(args, ffprobeOptions)
export const assertAllowedListing = (args: readonly string[]) => assertOnlyOptions(args, listingOptions)

function assertOnlyOptions(args: readonly string[], table: OptionTable) {
  const bare = readArguments(args, table).find(({ name }) => !name)
  if (bare) throw refused(bare.text)
}

/** As ffmpeg reads them: an option that has a value takes the next text, whatever that looks like. */
function readArguments(args: readonly string[], table: OptionTable) {
  const list: Argument[] = []
  const rest = args.values()
  for (const text of rest) {
    if (!/^-./s.test(text)) {
      list.push({ text })
      continue
    }
    const name = text.slice(1).split(':')[0]!
    const rule = table.get(name)
    const value = rule ? rest.next().value : ''
    if (rule === undefined || value === undefined) throw refused(text)
    const wrong = rule?.(value)
    if (wrong !== undefined) throw refused(`${text} ${wrong}`)
    list.push({ text, name, value })
  }
  return list
}

/** `-f` speaks of the next file alone. */
function assertAllowedFiles(list: Argument[], target: string | undefined) {
  let format: string | undefined
  for (const { text, name, value } of list) {
    if (name === 'f') format = value
    if (name) continue
    if (text === '-' ? format !== 'null' : !isPlainPath(text)) throw refused(text)
    assertAllowedMuxer(format, text)
    format = undefined
  }
  if (target) assertAllowedMuxer(format, target)
  else if (format !== undefined && !readableFormats.includes(format)) throw refused(`-f ${format}`)
}

function assertAllowedMuxer(format: string | undefined, path: string) {
  if (format !== undefined && !muxers.has(format)) throw refused(`-f ${format}`)
  if ((format === undefined || isSegmenter(format)) && !hasMediaExtension(path)) throw refused(path)
}

/** The sandbox keeps playlists out, so a filter mustn't open what the run itself could have made one. */
function assertNothingIsReread(command: Argument[]) {
  const isGraph = ({ name = '' }: Argument) => graphOptions.includes(name)
  const filters = command.filter(isGraph).flatMap(({ value }) => readFilterGraph(value!)!)
  const valuesOf = (opening: boolean) =>
    filters
      .filter(({ name }) => Object.hasOwn(mediaFilters, name) === opening)
      .flatMap(({ settings }) => settings.map(({ value }) => value))
  const others = command.filter(item => !isGraph(item)).flatMap(({ text, value }) => namesIn(value ?? text))
  const written = [...valuesOf(false), ...others]
  const reread = valuesOf(true).find(
    path => hasMediaExtension(path) && written.some(name => mayBecome(name, path)),
  )
  if (reread) throw refused(reread)
}

/** The text itself, and the values of an encoder's `key=value:key=value`. */
const namesIn = (text: string) =>
  [text, ...text.split(':').map(setting => setting.replace(/^[^=]*=/, ''))].map(name => name.trim())

/** Whether a file system, or a pattern of numbers, could make the same file of both names. */
function mayBecome(name: string, path: string) {
  // in these forms no letter depends on its neighbours, so pieces compare as the whole does
  const plain = (text: string) => text.normalize('NFD').toUpperCase()
  const [first = '', ...rest] = name.split('%')
  if (!rest.length) return plain(first) === plain(path)
  const last = rest.at(-1)!.replace(/^\d*d/, '')
  return plain(path).startsWith(plain(first)) && plain(path).endsWith(plain(last))
}

const refused = (what: string) => failure(msg`当前执行器不支持 FFmpeg 参数：${what}`, 403)
