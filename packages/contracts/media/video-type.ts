/** The type of a video by its first bytes; empty for anything else. */
export function videoMimeFromBytes(bytes: Uint8Array) {
  const head = String.fromCharCode(...bytes.subarray(0, 64))
  if (head.startsWith('\x1a\x45\xdf\xa3')) return head.includes('webm') ? 'video/webm' : 'video/x-matroska'
  const [, brand = ''] = /^[^]{4}ftyp([^]{4})/.exec(head) ?? []
  if (/^(avi[fs]|he|mif1|msf1|M4[AB] )/.test(brand)) return '' // pictures and sounds in the same container
  if (brand) return brand === 'qt  ' ? 'video/quicktime' : 'video/mp4'
  return /^[^]{4}(moov|mdat|wide|free|skip)/.test(head) ? 'video/quicktime' : ''
}
