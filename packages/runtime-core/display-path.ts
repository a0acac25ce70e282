/*
 * Shortens a path by the first known folder that holds it, or returns it unchanged.
 */
import { posix, win32 } from 'node:path'

export type KnownFolders = { home: string; appData: string }

/** A path as people write it: "~/pictures", on Windows "%APPDATA%\…" or "%USERPROFILE%\…". */
export function displayPath(path: string, { home, appData }: KnownFolders, platform = process.platform) {
  const windows = platform === 'win32'
  const { relative, isAbsolute, sep } = windows ? win32 : posix
  // `%APPDATA%` comes first because it usually lies inside the profile folder, which would match
  // too.
  const names = windows ? { '%APPDATA%': appData, '%USERPROFILE%': home } : { '~': home }
  for (const [name, folder] of Object.entries(names)) {
    const rest = relative(folder, path)
    if (rest === '') return name
    // Between Windows drives `relative` gives an absolute path, which means outside.
    if (rest.split(sep)[0] !== '..' && !isAbsolute(rest)) return name + sep + rest
  }
  return path
}
