import { delimiter, join } from 'node:path'

/** Release of the ffmpeg programs that the app installs for itself. */
export const FFMPEG_RELEASE = 'b6.1.1'

/** The environment variables of the main process, by which everything it runs finds its folders. */
function runtimeEnvironment(directory: string): Record<string, string> {
  const { platform, arch, env } = process
  const tmp = join(directory, 'tmp')
  const folders = {
    TMPDIR: tmp,
    ...(platform === 'win32' && { TEMP: tmp, TMP: tmp }),
    KVT_DATA_DIR: directory,
    KVT_MEDIA_ROOT: join(directory, 'projects'),
    // the agent framework fetches nothing of its own, and keeps its files with ours
    PI_OFFLINE: '1',
    PI_CODING_AGENT_DIR: join(directory, 'agent-runtime'),
  }
  if (platform === 'linux') return folders // its packages bring ffmpeg

  const tools = join(directory, 'cache', 'tools', `${platform}-${arch}`, FFMPEG_RELEASE)
  const suffix = platform === 'win32' ? '.exe' : ''
  return {
    ...folders,
    KVT_FFMPEG_PATH: join(tools, `ffmpeg${suffix}`),
    KVT_FFPROBE_PATH: join(tools, `ffprobe${suffix}`),
    PATH: [tools, env.PATH].filter(Boolean).join(delimiter),
  }
}

/** Sets them. Called once, when the data directory is ready and before the server starts. */
export function setRuntimeEnvironment(directory: string) {
  Object.assign(process.env, runtimeEnvironment(directory))
}
