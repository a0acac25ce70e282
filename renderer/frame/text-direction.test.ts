import { expect, test } from 'vitest'
import { runsRightToLeft } from './text-direction.ts'

test.each([
  ['Agent کو اس ڈیوائس کی فائلوں پر کام کرنے کی اجازت دیں', true],
  ['GitHub اکاؤنٹ', true],
  ['(1) Quorvex را دوباره باز کنید.', true],
  ['A fox wakes in القاهرة and stretches.', false],
  ['film.mp4 (2)', false],
  ['1024 × 640', false],
  ['', false],
])('%s', (text, expected) => expect(runsRightToLeft(text)).toBe(expected))
