import { statfs } from 'node:fs/promises'
import { failure } from '#contracts/errors'

/** The system and the database need room to go on when a run fills the disk. */
const RESERVE_BYTES = 512 * 1024 ** 2

/** Aborts while the disk of `folder` has less than the reserve left. End the watch with `using`. */
export function watchFreeSpace(
  folder: string,
  reserve = RESERVE_BYTES,
): Disposable & { signal: AbortSignal } {
  const controller = new AbortController()
  const timer = setInterval(async () => {
    const { bavail, bsize } = await statfs(folder).catch(() => ({ bavail: Infinity, bsize: 1 })) // it has just gone
    if (bavail * bsize < reserve) controller.abort(failure('磁盘剩余空间不足，FFmpeg 已停止', 507))
  }, 500)
  return { signal: controller.signal, [Symbol.dispose]: () => clearInterval(timer) }
}
