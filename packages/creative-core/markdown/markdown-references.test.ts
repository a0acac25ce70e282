import { expect, test } from 'vitest'
import { markdownFileReferences } from './markdown-references.ts'

const scope = { owner: 'u', project: 'p', defaultProject: 'default', origin: 'http://127.0.0.1:1' }
const paths = (text: string) =>
  markdownFileReferences(text, 'notes/a.md', scope).map(({ path, kind }) => `${kind} ${path}`)

test.each<[string, string, string[]]>([
  ['a link and an image of one file', '[x](a.png) ![x](a.png)', ['media notes/a.png']],
  [
    'labels, used and unused',
    '![x][One]\n\n[one]: <1 b.png>\n[one]: c.png\n[two]: d.png',
    ['media notes/1 b.png'],
  ],
  ['escapes and character references', '[x](a&amp;b\\).png)', ['link notes/a&b).png']],
  [
    'nested elements',
    '> - **[![x](a.png)](b.md)**\n\n|x|\n|-|\n|[x](c.md)|',
    ['link notes/b.md', 'media notes/a.png', 'link notes/c.md'],
  ],
  ['code', '`[x](a.png)`\n\n    [x](b.png)\n\n```\n<img src=c.png>\n```', []],
  [
    'places outside',
    '[x](../../a) [x](/b) [x](https://example.com/c) [x](_blobs/d) [x](%) <d@example.com>',
    ['link notes/_blobs/d'],
  ],
  [
    'candidates',
    '<picture><source srcset="a.png 1x, b,c.png 2x,, d.png">\n<img SRC=\'e&amp;f.png\'></picture>',
    ['media notes/a.png', 'media notes/b,c.png', 'media notes/d.png', 'media notes/e&f.png'],
  ],
  [
    'films',
    'x <video poster=a.png src="b.mp4"><track src="c.vtt"></video>',
    ['media notes/a.png', 'media notes/b.mp4', 'media notes/c.vtt'],
  ],
  ['comments and scripts', '<!-- <img src=a.png> -->\n\n<script>"<img src=b.png>"</script>', []],
  [
    'addresses without quotes',
    'x <img src=b/c.png alt=x> <a href=../d.md>x</a> \\<img src=e/f>',
    ['media notes/b/c.png', 'link d.md'],
  ],
  ['a tag over quoted lines', '> <a\n> href="b.md">x</a>', ['link notes/b.md']],
])('%s', (_case, text, expected) => {
  expect(paths(text)).toEqual(expected)
  expect(paths(`\ufeff${text.replaceAll('\n', '\r\n')}`)).toEqual(expected)
})

test('file addresses count within their project', () => {
  const address = '/api/imagine/workspace/files?path=a.png&project='
  expect(paths(`![x](${address}p) <${scope.origin}${address.replace('a.png', 'b')}p>`)).toEqual([
    'media a.png',
    'link b',
  ])
  expect(paths(`![x](${address}other)`)).toEqual([])
  expect(paths(`![x](${address})`)).toEqual([])
})
