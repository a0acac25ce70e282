/** The user can mend a full disk, but not "database or disk is full". */
export const DISK_FULL = '此设备空间不足，请释放空间后重试'

/** SQLite's own ways to say so: for a page that it can't write, and for the index of its log that it can't grow. */
const SQLITE_FULL = 13
const SQLITE_IOERR_SHMSIZE = 4874

export function isDiskFull(error: unknown) {
  const { code, errcode } = (error ?? {}) as { code?: string; errcode?: number }
  return code === 'ENOSPC' || code === 'EDQUOT' || errcode === SQLITE_FULL || errcode === SQLITE_IOERR_SHMSIZE
}
