/** The user can mend a full disk, but not "database or disk is full". */
export const DISK_FULL = '此设备空间不足，请释放空间后重试'
/** Replies to the page name no folder. */
export const UNWRITABLE = '数据文件夹无法写入，请检查它的权限后重试'

/** SQLite's own ways to say so: for a page that it can't write, and for the index of its log that it can't grow. */
const SQLITE_FULL = 13
const SQLITE_IOERR_SHMSIZE = 4874
const SQLITE_READONLY = 8

type Failed = { code?: string; errcode?: number; path?: string; syscall?: string }

export function isDiskFull(error: unknown): boolean {
  const { code, errcode } = (error ?? {}) as Failed
  const isFull = code === 'ENOSPC' || code === 'EDQUOT'
  return isFull || errcode === SQLITE_FULL || errcode === SQLITE_IOERR_SHMSIZE || anyIn(error, isDiskFull)
}

/** Whether the disk is write-protected, or the folder's permissions keep the app out. */
export function isUnwritable(error: unknown, directory = ''): boolean {
  const { code = '', errcode = 0, path = '', syscall } = (error ?? {}) as Failed
  // for a folder that is made with those above it, Node turns EROFS into ENOENT
  const isKept = ['EROFS', 'EACCES', 'EPERM'].includes(code) || (code === 'ENOENT' && syscall === 'mkdir')
  const isRefused = isKept && String(path).startsWith(directory)
  const isReadOnly = (errcode & 0xff) === SQLITE_READONLY
  return isRefused || isReadOnly || anyIn(error, one => isUnwritable(one, directory))
}

/** A database that can't undo a failed change either tells of both. */
const anyIn = (error: unknown, applies: (one: unknown) => boolean) =>
  error instanceof AggregateError && error.errors.some(applies)
