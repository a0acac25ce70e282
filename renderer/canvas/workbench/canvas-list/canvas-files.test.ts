import { expect, test } from 'vitest'
import type { WorkspaceFileClient } from '#renderer/files'
import { createCanvasFile } from './canvas-files.ts'

test('pages that open a new project at once share its first canvas', async () => {
  const stored = new Map<string, string>()
  const files = {
    list: async () => ({ entries: [] }), // as each of them saw it
    readText: async (path: string) => stored.get(path),
    async writeJson(path: string, canvas: object) {
      if (stored.has(path)) throw Object.assign(new Error(), { status: 409 })
      stored.set(path, JSON.stringify(canvas))
    },
  } as unknown as WorkspaceFileClient
  const makeFirst = () => createCanvasFile(files, { first: true })
  expect(await Promise.all([makeFirst(), makeFirst()])).toEqual(
    Array(2).fill({ id: '画布1.json', name: '画布1' }),
  )
  expect(await createCanvasFile(files)).toMatchObject({ name: '画布2' })
})
