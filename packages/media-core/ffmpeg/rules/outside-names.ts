import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'

/**
 * What a builder call may say. A command comes from the page, a canvas of unknown origin or a model, and ffmpeg has
 * many doors: it runs in a folder of its own, and nothing in the command may name what lies outside. This is the
 * first, coarse sieve; the lists beside it decide what may run.
 */

/** Absolute paths, home folders and addresses, wherever ffmpeg could begin to read a name. */
const outsideName = /(?:^|[\s=:,;[\]|("'])(?:\/|~\/|[a-z][a-z\d+.-]*:\/\/)/
const climbingName = /(?:^|[\s=:,;[\]|("/])\.\.(?:[:,;[\]|/]|\s*$)|\\/

/** ffmpeg also takes addresses without slashes, such as `tcp:127.0.0.1:80`, and reads and writes through them. */
const protocols = [
  'async|bluray|cache|concatf?|crypto|data|fd|ftp|gophers?|hls|https?|httpproxy|icecast|ip[fn]s|amqp',
  'ffrtmp\\w*|mms[ht]|md5|pipe|prompeg|rist|rtmp\\w*|rtp|sctp|sftp|smb|srtp?|tcp|tee|tls|udp|udplite|unix|zmq',
].join('|')
const address = new RegExp(`^(?:subfile,|(?:${protocols})(?:\\+\\w+)?:)`)

/** Refuses a call whose arguments, however deep, name anything outside the project. */
export function assertConfined(method: string, args: unknown) {
  // ffmpeg takes quotes out, so they can stand in the middle of what they hide
  for (const text of textsIn(args).flatMap(text => [text, text.replaceAll("'", '')])) {
    if (outsideName.test(text) || climbingName.test(text) || address.test(text))
      throw failure(msg`FFmpeg 参数不能引用工作区以外的路径：${method}`, 403)
  }
}

/** Every text in lists and in the values of objects. */
export function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  return typeof value === 'object' && value ? Object.values(value).flatMap(textsIn) : []
}
