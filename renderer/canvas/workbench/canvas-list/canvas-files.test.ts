/*
 * Checks creating and listing canvases against small in-memory clients that offer just the calls
 * needed, hence the casts.
 */
import { expect, test } from 'vitest'
import { failure } from '#contracts/errors'
import type { WorkspaceFileClient } from '#renderer/files'
import { createCanvasFile, listCanvasFiles } from './canvas-files.ts'

test('pages that open a new project at once share its first canvas', async () => {
  const stored = new Map<string, string>()
  const files = {
    list: async () => ({ entries: [...stored.keys()].map(path => ({ path })) }),
    readText: async (path: string) => stored.get(path),
    async writeJson(path: string, canvas: object) {
      // Stands in for a server that refuses to overwrite, which lets two simultaneous creations
      // collide.
      if (stored.has(path)) throw Object.assign(new Error(), { status: 409 })
      stored.set(path, JSON.stringify(canvas))
    },
  } as unknown as WorkspaceFileClient
  const makeFirst = () => createCanvasFile(files, { first: true })
  // Only one write to this path can succeed, yet both callers must get the same canvas.
  expect(await Promise.all([makeFirst(), makeFirst()])).toEqual(
    Array(2).fill({ id: '画布1.json', name: '画布1' }),
  )
  expect(await createCanvasFile(files)).toMatchObject({ name: '画布2' })

  // The status is 409 again, but for another reason than a taken name, so the error has to reach
  // the caller.
  const refused = () => Promise.reject(failure('another project', 409))
  await expect(createCanvasFile({ ...files, writeJson: refused })).rejects.toThrow('another project')
})

test('a canvas that the disk has emptied is listed, and an empty file of the user’s is not', async () => {
  const file = (path: string, size: number) => ({ type: 'file', path, size })
  const files = {
    // Both files read as empty text; only the listed size, 900 against 0, tells them apart.
    list: async () => ({ entries: [file('lost.json', 900), file('data.json', 0)] }),
    readText: async () => '',
  } as unknown as WorkspaceFileClient
  expect((await listCanvasFiles(files)).canvases).toEqual([{ id: 'lost.json', name: 'lost' }])
})
