import { expect, test } from 'vitest'
import { failure } from '#contracts/errors'
import { createSourceWriter } from './source-writer.ts'

test('only what others have written is a conflict', async () => {
  let stored = { text: 'one', revision: '1' }
  let answers = true
  const store = (text: string) => (stored = { text, revision: `${+stored.revision + 1}` })
  const write = createSourceWriter(
    async (text, known: typeof stored) => {
      if (known.revision !== stored.revision) throw failure('changed', 409)
      store(text)
      if (!answers) throw new TypeError('Failed to fetch')
      return stored
    },
    async () => stored,
  )
  const known = stored
  answers = false
  await expect(write('two', known)).rejects.toThrow('fetch')
  answers = true
  expect(await write('three', known)).toEqual({ text: 'three', revision: '3' })
  store('four')
  expect(await write('four', { text: 'three', revision: '3' })).toMatchObject({ text: 'four' })
  const seen = store('theirs')
  await expect(write('mine', known)).rejects.toThrow('changed')
  expect(stored).toBe(seen)
})
