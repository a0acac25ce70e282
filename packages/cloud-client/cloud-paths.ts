import { failure } from '#contracts/errors'

/** The names of this machine. */
export const LOOPBACK = ['127.0.0.1', 'localhost', '[::1]']

/** The origin of the cloud service: https, or a service on this machine where the environment allows one. */
export function cloudOrigin(address: string, env = process.env) {
  const url = URL.parse(address)
  const local =
    url?.protocol === 'http:' &&
    env.QUOR_ALLOW_INSECURE_CLOUD_ORIGIN === '1' &&
    LOOPBACK.includes(url.hostname)
  if (!url || (url.protocol !== 'https:' && !local) || url.username || url.password)
    throw failure('服务地址不安全，已阻止连接')
  return url.origin
}

/** A path of the service's own interface; never another origin, whatever the text holds. */
export function cloudApiUrl(origin: string, path: string) {
  const url = new URL(path, origin)
  if (url.origin !== origin || !url.pathname.startsWith('/api/')) {
    throw new Error('请求地址无效，请重新打开Quorvex')
  }
  return url
}

const PUBLIC_FILES = [
  /^\/(images|previews|thumbs|_kvt\/sessions|showcase)\//,
  /^\/landing\/film-[A-Za-z0-9_-]+\.webp$/,
  /^\/library-content\/showcase\/current\.json$/,
  /^\/library-content\/showcase\/releases\/[0-9a-f]{64}\/(search|films\/[A-Za-z0-9_-]{1,120})\.json$/,
  /^\/library-content\/archive\/translations\.json$/,
]

/** A file that the service offers to everybody. */
export function cloudFileUrl(origin: string, path: string, method: string) {
  const url = new URL(path, origin)
  const readable = method === 'GET' || method === 'HEAD'
  if (!readable || url.origin !== origin || !PUBLIC_FILES.some(form => form.test(url.pathname))) {
    throw failure('灵感库文件地址无效', 400)
  }
  return url
}

const MEDIA_GENERATION = [
  '/api/imagine/generate',
  '/api/imagine/video',
  '/api/imagine/desktop/generate',
  '/api/imagine/desktop/video',
  '/api/ai/media/generate',
]
const TEXT_GENERATION = [
  '/api/imagine/text',
  '/api/ai/generate',
  '/api/imagine/desktop/model/chat/completions',
  '/api/imagine/desktop/model/responses',
]

/** Two switches keep a development or editing session from spending credits. */
export function assertGenerationAllowed(method: string, pathname: string, env = process.env) {
  if (method !== 'POST') return
  const media = MEDIA_GENERATION.includes(pathname)
  if (media && env.QUOR_DESKTOP_NO_MEDIA_GENERATION === '1') {
    throw failure('本次剪辑验收禁止图片和视频模型请求', 403)
  }
  if ((media || TEXT_GENERATION.includes(pathname)) && env.QUOR_DESKTOP_NO_GENERATION === '1') {
    throw failure('本次开发验收禁止真实模型调用', 403)
  }
}
