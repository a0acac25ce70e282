import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'

/**
 * What a builder call may say. A command comes from the page, a canvas of unknown origin or a model, and ffmpeg has
 * many doors: it runs in a folder of its own, and nothing in the command may name what lies outside.
 */

/** Absolute paths, home folders and addresses, wherever ffmpeg could begin to read a name. */
const outsideName = /(?:^|[\s=:,;[\]|("'])(?:\/|~\/|[a-z][a-z\d+.-]*:\/\/)/
const climbingName = /(?:^|[\\/])\.\.(?:[\\/]|$)|\\/

/** ffmpeg also takes addresses without slashes, such as `tcp:127.0.0.1:80`, and reads and writes through them. */
const protocols = [
  'async|bluray|cache|concatf?|crypto|data|fd|ftp|gophers?|hls|https?|httpproxy|icecast|ip[fn]s|amqp',
  'ffrtmp\\w*|mms[ht]|md5|pipe|prompeg|rist|rtmp\\w*|rtp|sctp|sftp|smb|srtp?|tcp|tee|tls|udp|udplite|unix|zmq',
].join('|')
const address = new RegExp(`^(?:subfile,|(?:${protocols})(?:\\+\\w+)?:)`)

/** Refuses a call whose arguments, however deep, name anything outside the project. */
export function assertConfined(method: string, args: unknown) {
  for (const text of textsIn(args)) {
    if (outsideName.test(text) || climbingName.test(text) || address.test(text))
      throw failure(msg`FFmpeg 参数不能引用工作区以外的路径：${method}`, 403)
  }
}

/** Every text in lists and in the values of objects. */
export function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  return typeof value === 'object' && value ? Object.values(value).flatMap(textsIn) : []
}

/** Options that undo the limits of an input, or take commands, options or file names out of a project file. */
const refusedOption = new RegExp(
  `^(?:${[
    'i|safe|\\w+_whitelist|enable_drefs|use_absolute_path|dump_attachment|progress',
    'filter_script|filter_complex_script|/.*|[vasf]?pre|hls_key_info_file',
  ].join('|')})$`,
)

/** These open media, program libraries, a port or a file of commands by themselves. */
const instance = '(?:@[^=,;[]*)?\\s*='
const openingFilters = `(?:a?movie|ladspa)${instance}|a?zmq(?!\\w)|a?sendcmd${instance}\\s*f(?:ilename)?\\s*=`

/** What the values of some options must not be. */
const refusedValues: [option: RegExp, value: RegExp][] = [
  // these write to several places, read lists of files, or speak to the network
  [/^(?:f|segment_format|fifo_format)$/, /^(?:tee|fifo|concat|rtsp|sap)$/i],
  [/^(?:vf|af|filter|filter_complex|lavfi)$/, new RegExp(`(?:^|[\\],;])\\s*(?:${openingFilters})`, 'i')],
]

/**
 * Refuses options by ffmpeg's own reading of the finished list. Every text counts as the value of the one before it,
 * since an option without its value takes whatever follows.
 */
export function assertAllowedOptions(args: readonly string[]) {
  for (const [index, arg] of args.entries()) {
    if (!arg.startsWith('-')) continue
    const option = arg.slice(1).split(':')[0]!
    const value = (args[index + 1] ?? '').replaceAll("'", '').trim()
    if (refusedOption.test(option)) throw refused(arg)
    if (refusedValues.some(([name, wrong]) => name.test(option) && wrong.test(value)))
      throw refused(`${arg} ${args[index + 1]}`)
  }
}

const refused = (option: string) => failure(msg`当前执行器不支持 FFmpeg 参数：${option}`, 403)
