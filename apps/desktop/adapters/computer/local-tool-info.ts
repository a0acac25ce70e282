/*
 * Tells an agent whether a program for a given job is on this device and where. The requested name
 * picks a list of commands, `commandCandidates` combines them with folders into an ordered list of
 * absolute paths, and the search result becomes JSON with matching advice. An unknown name is an
 * error, while a program that was not found is an ordinary answer with `installed` false and an
 * empty path.
 */
import {
  type DeviceSystem,
  findProgram,
  pathFolders,
  pathRules,
  thisSystem,
  variable,
} from '#adapters/device/find-program'
import { failure } from '#contracts/errors'
import { type DeviceTool, jsonResult } from './device-tool.ts'
import { descriptions, lookupAdvice } from './tool-texts.ts'

/** What an agent may ask for, and the commands that would do. */
const COMMANDS = new Map(
  Object.entries({
    video: ['ffmpeg', 'ffprobe'],
    python: ['python3', 'python', 'py'],
    node: ['node'],
    npm: ['npm'],
    git: ['git'],
    ffmpeg: ['ffmpeg'],
    ffprobe: ['ffprobe'],
    blender: ['blender'],
    'yt-dlp': ['yt-dlp'],
    uv: ['uv'],
    imagemagick: ['magick'],
    sox: ['sox'],
    whisper: ['whisper'],
    tesseract: ['tesseract'],
  }),
)

/** Says where a program is installed. It only looks at files. */
export function localToolInfo(cwd: string): DeviceTool {
  return {
    name: 'localToolInfo',
    replay: 'safe',
    description: descriptions.localToolInfo,
    parameters: {
      type: 'object',
      properties: { tool: { type: 'string', enum: [...COMMANDS.keys()] } },
      required: ['tool'],
      additionalProperties: false,
    },
    async execute(_callId, { tool }, signal) {
      const commands = COMMANDS.get(String(tool))
      if (!commands) throw failure('未知工具；请使用命令行检查所需程序。')
      const executable = (await findProgram(commandCandidates(commands, cwd, thisSystem()), signal)) ?? ''
      const instruction = executable ? lookupAdvice.found : lookupAdvice.missing
      return {
        ...jsonResult({ tool, installed: !!executable, executable, commands, instruction }),
        userSummary: executable ? '已找到所需设备工具。' : '常用位置尚未找到所需工具。',
      }
    },
  }
}

/** The project's own programs come first. An app that is started from the desktop often has a short PATH. */
export function commandCandidates(commands: string[], cwd: string, system: DeviceSystem) {
  const { join, resolve } = pathRules(system)
  const windows = system.platform === 'win32'
  const usual =
    system.platform === 'darwin'
      ? [
          '/opt/homebrew/bin',
          '/usr/local/bin',
          '/Applications/Blender.app/Contents/MacOS',
          join(system.home, '.local/bin'),
        ]
      : [join(variable(system, 'APPDATA') || system.home, 'npm')]
  // The order is the priority. The first two are relative and end up below `cwd`; absolute ones
  // are not affected by it.
  const folders = [
    'node_modules/.bin',
    windows ? '.venv/Scripts' : '.venv/bin',
    ...pathFolders(system),
    ...usual,
  ]
  // Folders are the outer loop below, so `.venv/bin/python` comes before a `python3` from the PATH
  // although `python3` is listed first. The set drops repeats, such as a usual folder already on
  // the PATH, and keeps the earlier place.
  const names = commands.flatMap(command =>
    (windows ? ['.exe', '.cmd', '.bat', ''] : ['']).map(ending => command + ending),
  )
  return [...new Set(folders.flatMap(folder => names.map(name => resolve(cwd, folder, name))))]
}
