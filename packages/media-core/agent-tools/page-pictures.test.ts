/*
 * Checks what a model is given to look at from a director preview and from a canvas. Both
 * functions take plain results, here made by hand: frames in base64, and a page and workspace
 * simulated by small functions. The assertions go by the type of each part under
 * VIDEO_REVIEW_CONTENT and by the summary beside it, so no real picture is decoded.
 */
import { expect, test } from 'vitest'
import { VIDEO_REVIEW_CONTENT } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'
import { runWithLocale } from '#runtime-core/translation'
import { inspectCanvasImages } from './canvas-images.ts'
import { directorPreviewContent } from './director-preview.ts'

/**
 * Only the leading signature makes this a JPEG; the zeros after it hold no picture.
 */
const jpeg = Buffer.from([0xff, 0xd8, 0xff, 0xe0, 0, 0, 0, 0, 0, 0, 0, 0])
const frame = { time: 1, mimeType: 'image/jpeg', data: jpeg.toString('base64') }

test.each([
  [{ frames: [frame] }, '未返回有效画面'],
  [{ summary: {}, frames: Array(5).fill(frame) }, '未返回有效画面'],
  [{ summary: {}, frames: [{ ...frame, data: 'data:,' }] }, '格式无效'],
  [{ summary: {}, frames: [{ ...frame, data: 'AAAA' }] }, '无效或过大'],
])("a director's frames are checked (%#)", (result, words) =>
  expect(() => directorPreviewContent(result)).toThrow(words),
)

test("a director's frames become pictures; without any, the model is told to look again", () => {
  const shown = directorPreviewContent({
    summary: { view: 'camera' },
    checks: { passed: true },
    other: 1,
    frames: [frame],
  })
  expect(shown.summary).toEqual({ view: 'camera', checks: { passed: true } })
  expect(shown[VIDEO_REVIEW_CONTENT].map(({ type }) => type)).toEqual(['text', 'text', 'image'])
  // The samples come as 3 and then 1, yet the range must run from 1 to 3, and a lone checks object
  // must become a list before the missing frames are added to it.
  expect(
    directorPreviewContent({ summary: { samples: [{ time: 3 }, { time: 1 }] }, checks: { code: 'a' } })
      .summary,
  ).toMatchObject({
    checks: [{ code: 'a' }, { code: 'preview_frames_missing' }],
    failedTimeRanges: [{ start: 1, end: 3 }],
  })
})

test('of the pictures on a canvas eight are shown, and unknown nodes are named', async () => {
  const pictures = Array.from({ length: 10 }, (_none, index) => [
    `o${index}`,
    { dataType: 'IMAGE', value: { url: `${index}.jpg` } },
  ])
  const outputs: JsonRecord = {
    many: Object.fromEntries(pictures),
    text: { o: { dataType: 'STRING', value: 'a' } },
  }
  // One unknown id makes the whole request fail, so the code under test has to find out which one
  // it was and still show the rest.
  async function canvas(name: string, { nodeIds }: JsonRecord) {
    if (name === 'findCanvasNodes') return { nodes: [{ id: 'a' }, { id: 'b' }], hasMore: true }
    const ids = nodeIds as string[]
    if (ids.includes('gone')) throw new Error('节点不存在')
    return { nodes: ids.map(id => ({ id, outputs: outputs[id] })) }
  }
  const locate = async (path: string) => ({
    path,
    mime: '',
    size: 12,
    diskPath: null,
    bytes: jpeg,
  })
  const inspect = (args: JsonRecord) => inspectCanvasImages(args, canvas, { workspaceFiles: { locate } })

  const result = await inspect({ nodeIds: ['many', 'gone', 'text'] })
  expect(result.summary).toMatchObject({
    omittedOutputs: 2,
    unknownNodeIds: ['gone'],
    noImageOutputNodeIds: ['text'],
  })
  expect(result[VIDEO_REVIEW_CONTENT].filter(({ type }) => type === 'image')).toHaveLength(8)
  // Without nodeIds the nodes come from findCanvasNodes, whose hasMore means that two are not the
  // whole selection.
  const { summary } = await runWithLocale('en', () => inspect({}))
  expect(summary).toEqual({ reason: 'Too much is selected. Look at 1–4 nodes at a time.' })
})
