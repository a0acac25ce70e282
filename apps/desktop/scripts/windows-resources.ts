// i18n-ignore-file: only who packs the app reads this
import { readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit'

export type WindowsDetails = {
  /** The program's name without its ending. */
  fileName: string
  version: string
  maker: string
  copyright: string
  /** The `.ico` file. */
  icon: string
}

/** Writes the app's icon and version into its program, which so far shows those of Electron. */
export async function stampWindowsProgram(folder: string, details: WindowsDetails) {
  const { fileName, version, maker, copyright } = details
  const file = join(folder, `${fileName}.exe`)
  // the signature is Electron's, and ours comes later
  const program = NtExecutable.from(await readFile(file), { ignoreCert: true })
  const resources = NtExecutableResource.from(program)

  const icons = Data.IconFile.from(await readFile(details.icon)).icons.map(icon => icon.data)
  for (const { id, lang } of Resource.IconGroupEntry.fromEntries(resources.entries))
    Resource.IconGroupEntry.replaceIconsForResource(resources.entries, id, lang, icons)

  const [info] = Resource.VersionInfo.fromEntries(resources.entries)
  if (!info) throw new Error('Windows 版本资源缺失')
  for (const language of info.getAllLanguagesForStringValues()) {
    info.setFileVersion(version, language.lang)
    info.setProductVersion(version, language.lang)
    info.setStringValues(language, {
      CompanyName: maker,
      FileDescription: 'Quorvex',
      ProductName: 'Quorvex',
      InternalName: 'QuorvexDesktop',
      OriginalFilename: `${fileName}.exe`,
      LegalCopyright: copyright,
    })
  }
  info.outputToResourceEntries(resources.entries)
  resources.outputResource(program)
  const stamped = `${file}.resources`
  await writeFile(stamped, Buffer.from(program.generate()))
  await rename(stamped, file)
}
