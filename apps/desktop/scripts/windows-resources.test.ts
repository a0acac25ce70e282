import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit'
import { expect, onTestFinished, test } from 'vitest'
import { stampWindowsProgram } from './windows-resources.ts'

const icon = resolve('apps/desktop/assets/icon.ico')
const language = { lang: 1033, codepage: 1200 }
const details = { fileName: 'Quorvex', version: '1.2.3', maker: 'Ada & Co', copyright: '© Ada', icon }

/** A Windows program that shows another's icon and, unless it is bare, another's version. */
function makeProgram({ bare = false } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'program-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const program = NtExecutable.createEmpty(false, false)
  const resources = NtExecutableResource.from(program)
  const [smallest] = Data.IconFile.from(readFileSync(icon)).icons.slice(-1)
  Resource.IconGroupEntry.replaceIconsForResource(resources.entries, 1, 1033, [smallest!.data])
  if (!bare) {
    const info = Resource.VersionInfo.create({
      lang: 1033,
      fixedInfo: {},
      strings: [{ ...language, values: {} }],
    })
    info.setFileVersion('45.3.4', 1033)
    info.setStringValues(language, { CompanyName: 'GitHub', Comments: 'kept' })
    info.outputToResourceEntries(resources.entries)
  }
  resources.outputResource(program)
  writeFileSync(join(folder, 'Quorvex.exe'), Buffer.from(program.generate()))
  return folder
}

test('the program shows the app’s icon and version', async () => {
  const folder = makeProgram()
  await stampWindowsProgram(folder, details)
  const { entries } = NtExecutableResource.from(NtExecutable.from(readFileSync(join(folder, 'Quorvex.exe'))))
  const [group] = Resource.IconGroupEntry.fromEntries(entries)
  expect(group!.icons).toHaveLength(Data.IconFile.from(readFileSync(icon)).icons.length)
  expect(Resource.VersionInfo.fromEntries(entries)[0]!.getStringValues(language)).toEqual({
    FileVersion: '1.2.3.0',
    ProductVersion: '1.2.3.0',
    CompanyName: 'Ada & Co',
    FileDescription: 'Quorvex',
    ProductName: 'Quorvex',
    InternalName: 'QuorvexDesktop',
    OriginalFilename: 'Quorvex.exe',
    LegalCopyright: '© Ada',
    Comments: 'kept',
  })
})

test('a program without a version is refused', async () => {
  await expect(stampWindowsProgram(makeProgram({ bare: true }), details)).rejects.toThrow(
    'Windows 版本资源缺失',
  )
})
