import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { parse } from 'yaml'
import {
  manualDownloadUrl,
  parseReleaseDescription,
  pickUpdateZip,
  pickWindowsInstaller,
} from '#host/updates/release-description'
import { describeRelease } from './release-feed.ts'

/** SHA-512 of the five letters, as `openssl` gives it. */
const HELLO = 'm3HSJL1i83hdltRq0+o9czGb+8KJDKra4t/3JRlnPKcjI8PZm6XBHXx6zG4UuMXaDEZjR1wuXDre9G9zvN7AQw=='

function release(...names: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'release-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return { folder, files: names.map(name => join(folder, name)) }
}

test('an installed app finds in the feed what was packed for its system', async () => {
  const mac = release(
    'Quorvex-1.2.0-arm64.dmg',
    'Quorvex-1.2.0-arm64.zip',
    'Quorvex-1.2.0-arm64.zip.blockmap',
  )
  mac.files.forEach(file => writeFileSync(file, 'hello'))
  await describeRelease(mac.files, { version: '1.2.0', build: 7 })
  const found = parseReleaseDescription(readFileSync(join(mac.folder, 'latest-mac.yml'), 'utf8'))
  expect(found).toMatchObject({ version: '1.2.0', build: 7 })
  expect(pickUpdateZip(found.files, 'arm64')).toEqual({
    url: 'Quorvex-1.2.0-arm64.zip',
    sha512: HELLO,
    size: 5,
  })
  expect(manualDownloadUrl(found.files, 'arm64', 'https://quorvex.example/')).toMatch(/\.dmg$/)

  const windows = release('Quorvex-1.2.0-Windows-x64.exe')
  writeFileSync(windows.files[0]!, 'hello')
  await describeRelease(windows.files, { version: '1.2.0', build: 7 })
  const description = parse(readFileSync(join(windows.folder, 'latest.yml'), 'utf8'))
  expect(description).toMatchObject({
    version: '1.2.0',
    build: 7,
    path: description.files[0].url,
    sha512: HELLO,
  })
  expect(pickWindowsInstaller(description.files)).toBeTruthy()
  expect(readdirSync(windows.folder)).toContain('quorvex-desktop-windows.exe')
})
