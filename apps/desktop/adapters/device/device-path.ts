import { homedir } from 'node:os'
import { dirname, join, parse, resolve } from 'node:path'
import type { DevicePath } from '#contracts/api/device-files'
import { failure } from '#contracts/errors'
import { trimmed } from '#contracts/json'
import { statusOf } from '#workspace-core/media-root'

/** Finds what a path in a chat or a setting means. Addresses and network paths are refused: looking would connect. */
export async function locateDevicePath(value: unknown, base: string): Promise<DevicePath> {
  const text = trimmed(value)
  const scheme = /^[a-z][a-z\d+.-]+:/i // one letter is a drive
  if (!text || text.length > 4096 || /[\0-\x1f]/.test(text) || isNetworkPath(text) || scheme.test(text))
    throw failure('文件路径无效')
  const home = homedir()
  const path = /^~[/\\]/.test(text) ? join(home, text.slice(2)) : resolve(base, text)
  if (isNetworkPath(path)) throw failure('文件路径无效')

  if (await statusOf(path)) return { path, missing: false }
  for (let at = dirname(path); at !== parse(at).root && at !== home; at = dirname(at))
    if (await statusOf(at)) return { path: at, missing: true }
  throw failure('文件不存在', 404)
}

const isNetworkPath = (path: string) => /^(\\\\|\/\/)/.test(path)
