import { failure } from '#contracts/errors'

/** A key by which two project paths can be compared; commands get the paths as they are. */
export function normalizeMediaPath(path: string, refusal = '视频处理必须使用工作区相对路径') {
  const segments = path.split(/[/\\]+/)
  if (!path || /[\0-\x1f]|^[/\\]|^[a-z][a-z\d+.-]*:/i.test(path) || segments.includes('..'))
    throw failure(refusal)
  return segments
    .filter(segment => segment && segment !== '.')
    .join('/')
    .toLowerCase()
}

export function normalizeAudioPath(path: string) {
  const key = normalizeMediaPath(path, '音频处理必须使用工作区相对路径')
  if (!key) throw failure('音频处理路径不能为空')
  return key
}

export const withoutExtension = (path: string) => path.replace(/\.[^/.]+$/, '')
