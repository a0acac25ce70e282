import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** Makes a path absolute that a user or a model gave; "~" is the home folder. */
export function localPath(base: string, path = '.') {
  return /^~([/\\]|$)/.test(path) ? resolve(join(homedir(), path.slice(2))) : resolve(base, path)
}
