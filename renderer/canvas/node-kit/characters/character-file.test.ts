/*
 * Runs character saving against an in-memory file that counts its revisions, so that saves at the
 * same moment, a rival writer and damaged text can be brought about at will. Each test makes its
 * own disk, saves through it, then looks at the text, the revision or the name under which a
 * damaged file was kept.
 */
import { expect, test } from 'vitest'
import { failure } from '#contracts/errors'
import { mergeCharacterAssets, updateCharacterAssetFile, type CharacterAsset } from './character-file.ts'

const character = (id: string) =>
  ({ id, name: id, description: '', images: [{ path: 'a.png' }] }) as CharacterAsset

/** A file with revisions, which somebody else writes to before each of the first `rivals` writes. */
function disk(text?: string, rivals = 0) {
  // Undefined text means that there is no file: reading then fails with 404, and a write has to
  // say null for the revision seen.
  const file = { text, revision: 0, kept: '' }
  const files = {
    readTextSnapshot: async () =>
      file.text === undefined
        ? Promise.reject(failure('', 404))
        : { text: file.text, revision: `${file.revision}` },
    async writeText(_path: string, written: string, seen: string | null) {
      // A rival raises the revision between the read and the write, so the write below fails with
      // 409. With one rival the second attempt goes through; with two it fails as well.
      if (rivals-- > 0) file.revision++
      if (seen !== (file.text === undefined ? null : `${file.revision}`)) throw failure('conflict', 409)
      file.text = written
      return `${++file.revision}`
    },
    async rename(_path: string, target: string) {
      file.kept = `${target} ${file.text}`
      file.text = undefined
    },
  }
  const save = (id: string, keptAs?: (path: string) => void) =>
    updateCharacterAssetFile(
      'project',
      files,
      stored => mergeCharacterAssets(stored, [character(id)]),
      keptAs,
    )
  return { file, save, items: () => JSON.parse(file.text!).items }
}

test('saves at the same moment all arrive, and one that changes nothing writes nothing', async () => {
  const { file, save, items } = disk()
  // The second 'a' finds its equal stored and gets the same file back, so four saves make three
  // writes.
  await Promise.all(['a', 'b', 'c', 'a'].map(id => save(id)))
  expect(items()).toEqual(['a', 'b', 'c'].map(character))
  expect(file.revision).toBe(3)
})

test("another writer is met once, and items that can't be read stay", async () => {
  const odd = [{ name: 7 }, null]
  const text = JSON.stringify({ version: 1, items: odd })
  const once = disk(text, 1)
  await once.save('a')
  expect(once.items()).toEqual([...odd, character('a')])
  await expect(disk(text, 2).save('a')).rejects.toThrow('conflict')
})

test.each(['{"version":1,', '{"version":2,"items":[]}'])('a file of %s is never overwritten', async text => {
  const { file, save } = disk(text)
  await expect(save('a')).rejects.toThrow('角色资产文件')
  expect(file.text).toBe(text)
})

test('a damaged file makes room for what the user saves, and is kept', async () => {
  const { file, save, items } = disk('{"version":1,')
  let kept = ''
  await save('a', path => (kept = path))
  expect([items(), file.kept]).toEqual([[character('a')], `${kept} {"version":1,`])

  // This text is valid JSON, so the error has no SyntaxError as its cause: the file isn't set
  // aside, even with a callback for its new name.
  const newer = disk('{"version":2,"items":[]}')
  await expect(newer.save('a', () => {})).rejects.toThrow('格式无法识别')
})
