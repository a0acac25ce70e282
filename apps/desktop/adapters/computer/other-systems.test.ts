/*
 * Checks which paths and instructions come out for Windows, macOS and Linux, whichever of them
 * runs the tests. The system under test is described by arguments: its platform, home folder and
 * environment are plain objects. `toEqual` compares by position, so the expected lists fix the
 * order of the candidates as well as their spelling.
 */
import { expect, test } from 'vitest'
import { browserCandidates } from '#adapters/browser/find-browser'
import type { DeviceSystem } from '#adapters/device/find-program'
import { findShells } from './coding-tools.ts'
import { deviceInstructions } from './device-instructions.ts'
import { commandCandidates } from './local-tool-info.ts'

const windows: DeviceSystem = {
  platform: 'win32',
  home: 'C:\\Ann',
  env: { Path: 'C:\\bin;;C:\\bin', ProgramFiles: 'C:\\Apps', LOCALAPPDATA: 'C:\\Local' },
}
const mac: DeviceSystem = { platform: 'darwin', home: '/Users/ann', env: { PATH: '/usr/local/bin' } }

test('browsers are looked for program by program', () => {
  expect(browserCandidates(windows).slice(0, 3)).toEqual([
    'C:\\Apps\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Local\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Apps\\Microsoft\\Edge\\Application\\msedge.exe',
  ])
  expect(browserCandidates(mac)[1]).toBe(
    '/Users/ann/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  )
})

test('commands are looked for folder by folder', () => {
  // The first four candidates are left unchecked. `Path` names C:\bin twice with an empty piece
  // between, yet the expected list has that folder once and nothing for the empty piece: three
  // folders with four endings each make twelve paths.
  expect(commandCandidates(['git'], 'C:\\work', windows).slice(4)).toEqual(
    ['C:\\work\\.venv\\Scripts', 'C:\\bin', 'C:\\Ann\\npm'].flatMap(folder =>
      ['.exe', '.cmd', '.bat', ''].map(ending => `${folder}\\git${ending}`),
    ),
  )
  expect(commandCandidates(['a', 'b'], '/project', mac).slice(2, 8)).toEqual(
    ['/project/.venv/bin', '/usr/local/bin', '/opt/homebrew/bin'].flatMap(folder => [
      `${folder}/a`,
      `${folder}/b`,
    ]),
  )
})

test.each([
  ['darwin', true, '，bash 运行命令', 'osascript'],
  ['linux', true, '，bash 运行命令', 'gio trash'],
  ['win32', true, '，bash 或 powershell 运行命令', 'SendToRecycleBin'],
  ['win32', false, '，powershell 运行命令', 'SendToRecycleBin'],
] as const)('%s, bash %s: the agent is told “%s” and %s', async (platform, bash, shell, trash) => {
  // The probe gives the same answer whatever it is asked, so the row's flag decides about bash,
  // not the machine.
  const text = deviceInstructions(
    { enabled: true, directory: '/project', platform },
    await findShells(platform, async () => bash),
    '/scratch',
  )
  expect(text).toContain(shell)
  expect(text).toContain(trash)
})
