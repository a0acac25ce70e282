import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { failure } from '#contracts/errors'

/** A mask has clear pixels where it is to be painted, and lies exactly on its picture as that is shown. */
export async function assertMaskFits(mask: string, picture: string) {
  const [alpha, shown] = await Promise.all([readGray(mask, 'alphaextract'), readGray(picture, 'null')])
  if (!alpha) throw failure('蒙版必须带透明通道', 422)
  if (!alpha.pixels.includes(0)) throw failure('蒙版没有需要重绘的区域', 422)
  if (alpha.size !== shown?.size) throw failure('蒙版尺寸必须与原图一致', 422)
}

/** One byte for each pixel, turned upright; nothing where the filter can't give that. */
async function readGray(file: string, filter: string) {
  const output = ['-frames:v', '1', '-vf', filter, '-pix_fmt', 'gray', '-c:v', 'pgm', '-f', 'image2pipe', '-']
  const options = { encoding: 'buffer', maxBuffer: 128 * 1024 * 1024 } as const
  const { stdout } = await promisify(execFile)(
    'ffmpeg',
    ['-nostdin', '-v', 'error', '-i', file, ...output],
    options,
  ).catch(() => ({ stdout: Buffer.alloc(0) }))
  const [head, size] = /^P5\s(\d+ \d+)\s255\s/.exec(stdout.toString('latin1', 0, 32)) ?? []
  return head ? { size, pixels: stdout.subarray(head.length) } : undefined
}
