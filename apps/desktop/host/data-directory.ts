import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '#contracts/errors'

type Log = (line: string) => void

const DATA_FOLDER = '.quorvex'

export type DataDirectoryOptions = {
  home: string
  /** Where versions before this one kept their data. */
  legacy: string
  packaged: boolean
  log: Log
}

/** Finds the data directory in the user's home, and moves the data of an older version there. */
export function resolveDataDirectory({ home, legacy, packaged, log }: DataDirectoryOptions) {
  const directory = join(home, packaged ? DATA_FOLDER : `${DATA_FOLDER}-dev`)
  if (existsSync(join(directory, 'desktop.sqlite')) || !existsSync(legacy)) {
    return { directory, migrated: false }
  }
  try {
    rmdirSync(directory)
  } catch {
    // not there, or not empty: the next test tells
  }
  if (existsSync(directory)) {
    log(`数据目录 ${directory} 已有其他内容，本次继续使用旧目录 ${legacy}`)
    return { directory: legacy, migrated: false }
  }
  try {
    renameSync(legacy, directory)
    log(`数据目录已从 ${legacy} 移到 ${directory}`)
    return { directory, migrated: true }
  } catch (error) {
    log(`数据目录暂未搬到 ${directory}，本次继续使用 ${legacy}：${messageOf(error)}`)
    return { directory: legacy, migrated: false }
  }
}

/** Brings an older layout into order and empties the temporary folder. */
export function organizeDataDirectory(directory: string, log: Log) {
  const cache = join(directory, 'cache')
  const tmp = join(directory, 'tmp')
  mkdirSync(cache, { recursive: true, mode: 0o700 })
  const moves = [
    ...['tools', 'previews', 'catalog'].map(name => [join(directory, name), join(cache, name)] as const),
    [join(directory, 'projects', '_previews', 'playback'), join(cache, 'playback')] as const,
    ...catalogFiles(directory).map(name => [join(directory, name), join(cache, name)] as const),
  ]
  for (const [source, target] of moves) {
    if (!existsSync(source) || existsSync(target)) continue
    try {
      renameSync(source, target)
    } catch (error) {
      log(`缓存未搬到 ${target}：${messageOf(error)}`)
    }
  }
  rmSync(tmp, { recursive: true, force: true })
  mkdirSync(tmp, { mode: 0o700 })
  return { cache, tmp }
}

function catalogFiles(directory: string) {
  try {
    return readdirSync(directory).filter(name => /^catalog-[0-9a-f]{64}\.json$/.test(name))
  } catch {
    return [] // an unreadable directory has nothing to move
  }
}
