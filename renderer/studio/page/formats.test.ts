import { expect, test } from 'vitest'
import { fileSizeText } from './formats.ts'

test.each([
  [0, ''],
  [undefined, ''],
  [900, '900 B'],
  [1536, '1.5 KB'],
  [15 * 1024, '15 KB'],
  [12.34 * 1024 ** 3, '12.3 GB'],
  [5000 * 1024 ** 3, '5000.0 GB'],
])('%s bytes read “%s”', (bytes, text) => expect(fileSizeText(bytes)).toBe(text))
