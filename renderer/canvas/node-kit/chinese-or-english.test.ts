/*
 * Checks that names follow the user's language while prompt texts come in Chinese for both Chinese
 * variants and in English for the others.
 */
import { expect, test } from 'vitest'
import { loadMessageCatalog, setMessageLanguage } from '#renderer/i18n'
import { chineseOrEnglish } from './chinese-or-english.ts'
import { cameraMoveCatalog } from './generation/settings/camera-moves.ts'

test.each([
  ['zh-CN', '横移跟拍', '运镜：镜头在侧面', '近景'],
  ['zh-TW', '橫移跟拍', '运镜：镜头在侧面', '近景'],
  ['en', 'Tracking shot', 'Camera: track sideways', 'Medium close-up'],
  ['ja', '横移動の追跡ショット', 'Camera: track sideways', 'Medium close-up'],
])('in %s the user reads “%s”, and models Chinese or English', async (language, name, prompt, shotSize) => {
  // English is needed beside the user's language: in Japanese the name comes from one catalog and
  // the prompt from the other.
  await Promise.all([loadMessageCatalog(language), loadMessageCatalog('en')])
  setMessageLanguage(language)
  expect(cameraMoveCatalog().find(({ id }) => id === 'truck')).toMatchObject({
    name,
    prompt: expect.stringContaining(prompt) as string,
  })
  expect(chineseOrEnglish('近景')).toBe(shotSize)
})
