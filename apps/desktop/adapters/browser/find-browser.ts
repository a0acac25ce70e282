import { isAbsolute } from 'node:path'
import {
  type DeviceSystem,
  findProgram,
  pathFolders,
  pathRules,
  thisSystem,
  variable,
} from '#adapters/device/find-program'
import { failure } from '#contracts/errors'

/** The browser that is configured, else an installed one. */
export async function findBrowser(executablePath: string) {
  if (executablePath && !isAbsolute(executablePath))
    throw failure('executablePath 必须是浏览器程序的绝对路径')
  const found = await findProgram(executablePath ? [executablePath] : browserCandidates(thisSystem()))
  if (found) return found
  throw executablePath
    ? failure('浏览器程序不存在或不可执行，请检查 executablePath')
    : failure('未找到 Chrome、Chromium 或 Edge，请先安装浏览器，或在工具配置中填写 executablePath')
}

export function browserCandidates(system: DeviceSystem) {
  const { programs, folders } = usualPlaces(system)
  return programs.flatMap(program => folders.map(folder => pathRules(system).join(folder, program)))
}

function usualPlaces(system: DeviceSystem) {
  if (system.platform === 'win32')
    return {
      programs: [
        'Google/Chrome/Application/chrome.exe',
        'Microsoft/Edge/Application/msedge.exe',
        'Chromium/Application/chrome.exe',
      ],
      folders: ['PROGRAMFILES(X86)', 'PROGRAMFILES', 'LOCALAPPDATA'].flatMap(
        name => variable(system, name) || [],
      ),
    }
  if (system.platform === 'darwin')
    return {
      programs: ['Google Chrome', 'Microsoft Edge', 'Chromium'].map(
        name => `${name}.app/Contents/MacOS/${name}`,
      ),
      folders: ['/Applications', `${system.home}/Applications`],
    }
  return {
    programs: [
      'google-chrome',
      'google-chrome-stable',
      'chromium',
      'chromium-browser',
      'microsoft-edge',
      'microsoft-edge-stable',
    ],
    folders: pathFolders(system),
  }
}
