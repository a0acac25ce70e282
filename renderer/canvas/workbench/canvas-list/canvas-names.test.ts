/*
 * Checks which canvas names and folders are refused with which message, and that accepted ones
 * come back trimmed.
 */
import { expect, test } from 'vitest'
import { checkCanvasFolder, checkCanvasName } from './canvas-names.ts'

// 121 characters is one over the limit, and lpt1.x fails because a device name counts up to its
// dot.
test.each(['', '  ', 'a/b', 'a:b', 'what?', 'tab\there', 'ends.', 'CON', 'lpt1.x', 'x'.repeat(121)])(
  'no canvas is called “%s”',
  name => expect(() => checkCanvasName(name)).toThrow('画布名称不是有效文件名'),
)
test('other names are taken as they are, without blanks around them', () => {
  expect(checkCanvasName(' 第 1 幕 (new) ')).toBe('第 1 幕 (new)')
})

test('canvases lie in folders of their own, not among the files of the app', () => {
  expect(checkCanvasFolder(' drafts/one ')).toBe('drafts/one')
  expect(checkCanvasFolder(' ')).toBe('')
  expect(() => checkCanvasFolder('Assets/x')).toThrow('不能使用项目保留目录')
  expect(() => checkCanvasFolder('drafts//x')).toThrow('画布名称不是有效文件名')
})
