/** The type of an image by its first bytes; empty for anything else. */
export function imageMimeFromBytes(bytes: Uint8Array) {
  const head = String.fromCharCode(...bytes.subarray(0, 64))
  return signatures.find(([signature]) => signature.test(head))?.[1] ?? isoImageMime(head)
}

const signatures: [RegExp, string][] = [
  [/^\x89PNG\r\n\x1a\n/, 'image/png'],
  [/^\xff\xd8\xff/, 'image/jpeg'],
  [/^GIF8[79]a/, 'image/gif'],
  [/^RIFF[^]{4}WEBP/, 'image/webp'],
  [/^BM/, 'image/bmp'],
  [/^(II\*\0|MM\0\*)/, 'image/tiff'],
]

const brands: [RegExp, string][] = [
  [/^avi[fs]$/, 'image/avif'],
  [/^he(ic|ix|vc|vx)$/, 'image/heic'],
  [/^(mif1|msf1)$/, 'image/heif'],
]

/** These formats share one container; its first box lists what the file conforms to. */
function isoImageMime(head: string) {
  if (head.slice(4, 8) !== 'ftyp') return ''
  const size = [...head.slice(0, 4)].reduce((sum, byte) => sum * 256 + byte.charCodeAt(0), 0)
  const compatible = head.slice(16, size).match(/[^]{4}/g) ?? []
  const listed = [head.slice(8, 12), ...compatible]
  return brands.find(([brand]) => listed.some(name => brand.test(name)))?.[1] ?? ''
}
