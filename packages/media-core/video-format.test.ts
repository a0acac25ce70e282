/*
 * Checks the order in which a video's type is settled, and the way back from type to extension.
 */
import { expect, test } from 'vitest'
import { videoOutputExtension, videoOutputMime } from './video-format.ts'

// In the third case "constructor" is no own key of the table, so the address decides, by its path
// without the query.
test.each([
  [{ mime: 'Video/X-Matroska; codecs=av1', format: 'mov' }, 'video/x-matroska'],
  [{ mime: 'application/octet-stream', format: 'MOV', url: 'https://a.example/b.webm' }, 'video/quicktime'],
  [{ format: 'constructor', url: 'https://a.example/b.WEBM?name=c.mov' }, 'video/webm'],
  [{ url: 'no address.mov' }, 'video/mp4'],
])('%j is %s', (output, mime) => expect(videoOutputMime(output)).toBe(mime))

test.each([
  ['video/quicktime; codecs=hvc1', 'mov'],
  ['image/png', 'bin'],
])('%s ends in .%s', (mime, extension) => expect(videoOutputExtension(mime)).toBe(extension))
