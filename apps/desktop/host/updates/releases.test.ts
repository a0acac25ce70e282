/*
 * Tests the pure functions that order releases and read a feed's description. A table drives the
 * comparison, and one sample description is parsed, after which its files go through the functions
 * that pick a download.
 */
import { expect, test } from 'vitest'
import {
  manualDownloadUrl,
  parseReleaseDescription,
  pickUpdateZip,
  pickWindowsInstaller,
} from './release-description.ts'
import { newerDesktopRelease } from './release-order.ts'

// Builds count only between equal versions: build 99 of 1.2.3 loses to build 1 of 1.3.0. A version
// without exactly three plain numbers is not newer than anything.
test.each([
  ['1.10.0', 0, '1.9.9', 0, true],
  ['1.2.3', 12, '1.2.3', 11, true],
  ['1.2.3', '12', '1.2.3', 12, false],
  ['1.2.3', -1, '1.2.3', 0, false],
  ['1.2', 0, '1.1.0', 0, false],
  ['2.0.0-beta', 0, '1.0.0', 0, false],
  ['1.2.3', 99, '1.3.0', 1, false],
])('%s build %s over %s build %s: %s', (version, build, current, currentBuild, newer) => {
  expect(newerDesktopRelease({ version, build }, { version: current, build: currentBuild })).toBe(newer)
})

test('a description is read as the packager writes it', () => {
  const sha512 = `${'a'.repeat(86)}==`
  const release = parseReleaseDescription(`# a comment
version: "1.2.3"
files:
  - url: Quorvex-1.2.3-arm64.zip?v=1
    sha512: '${sha512}'
    size: 0
    blockMapSize: 7
  - url : Quorvex-1.2.3-Windows-x64.exe
    sha512: ${sha512}
    size: 12
path: Quorvex-1.2.3-arm64.zip
  size: 99
sha512: other
build: 12
releaseDate: '2026-01-01T00:00:00.000Z'
`)
  // A size of 0 becomes null. The unindented `path` line ends the last entry, so the `size: 99`
  // below it reaches no file.
  const [zip, installer] = [
    { url: 'Quorvex-1.2.3-arm64.zip?v=1', sha512, size: null },
    { url: 'Quorvex-1.2.3-Windows-x64.exe', sha512, size: 12 },
  ]
  expect(release).toEqual({ version: '1.2.3', build: 12, files: [zip, installer] })

  const feed = 'https://updates.example/folder/'
  expect(pickUpdateZip(release.files, 'arm64')).toEqual(zip)
  expect(pickUpdateZip(release.files, 'x64')).toBeUndefined()
  expect(pickWindowsInstaller(release.files)).toEqual(installer)
  expect(manualDownloadUrl(release.files, 'arm64', feed)).toBe(`${feed}Quorvex-1.2.3-arm64.zip?v=1`)
  expect(manualDownloadUrl(release.files, 'x64', feed)).toBe(feed)
})
