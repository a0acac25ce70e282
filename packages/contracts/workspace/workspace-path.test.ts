/*
 * Pins down which values count as paths inside a project, and how protected files, the asset
 * folder and markdown files are recognised.
 */
import { describe, expect, test } from 'vitest'
import {
  isInternalAssetPath,
  isMarkdownFile,
  isProtectedWorkspacePath,
  isProtectedWorkspaceTree,
  isWorkspacePath,
} from './workspace-path.ts'

describe('a workspace path', () => {
  test.each(['a.png', 'a/_x/.y', '图片/封面 (1).png', 'con/nul', 'x'.repeat(500), 'a/...', 'c:tmp'])(
    'is %s',
    path => expect(isWorkspacePath(path)).toBe(true),
  )

  // The limit of 500 counts UTF-16 units: 251 emoji take two each, 502 in all, and fail just as
  // 501 letters do.
  test.each([
    ['', '/a', 'a//b', 'a/', 'a/./b', 'a/../b', '..', '../a', 'a/..', '.'],
    ['a\\b', '..\\a', 'a\0.png', '\0', '.hidden/x', '_blobs/x', 'a\ud800', 'x'.repeat(501), '😀'.repeat(251)],
    [undefined, null, 7, ['a'], { path: 'a' }],
  ])('is none of these', (...paths) => {
    expect(paths.filter(isWorkspacePath)).toEqual([])
  })
})

// The tree check looks both ways: "Settings" holds the protected file and
// "settings/providers.json/x" lies below it, though neither is that file.
test.each([
  ['settings/providers.json', true, true],
  ['SETTINGS/Providers.JSON', true, true],
  ['Settings', false, true],
  ['settings/providers.json/x', false, true],
  ['settings/other.json', false, false],
  ['setting', false, false],
  [undefined, false, false],
])('%s: protected %s, protected tree %s', (path, file, tree) => {
  expect(isProtectedWorkspacePath(path)).toBe(file)
  expect(isProtectedWorkspaceTree(path)).toBe(tree)
})

// "assetsx" only shares letters with the folder; a match needs the same path or a "/" right after
// it.
test('the asset folder belongs to the nodes', () => {
  expect(['assets', 'ASSETS/x/y.png', 'assetsx/y', 'a/assets'].map(isInternalAssetPath)).toEqual([
    true,
    true,
    false,
    false,
  ])
})

test.each([
  ['a.MD', '', true],
  ['a.markdown', 'text/plain', true],
  ['notes.txt', 'Text/Markdown;charset=utf-8', true],
  ['a.mdx', '', false],
  ['a.txt', 'text/markdownish', false],
])('%s of type "%s" is markdown: %s', (path, mime, expected) => {
  expect(isMarkdownFile(path, mime)).toBe(expected)
})
