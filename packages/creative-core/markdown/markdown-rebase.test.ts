/*
 * Moves documents, files or both, and checks that addresses are rewritten to keep their meaning
 * while the text around them stays as it was. Fixed cases come first, then random texts moved
 * there and back, huge runs of markup, and file addresses with a query. Last, a whole folder of
 * linked files moves, and the references read before and after are compared through the same path
 * mapping.
 */
import { describe, expect, test } from 'vitest'
import { seededRandom } from '#tests/support/seeded-random'
import { getMarkdownFileReferences } from './markdown-references.ts'
import { rebaseMarkdownPaths } from './markdown-rebase.ts'

const scope = { owner: 'u', project: 'p', defaultProject: 'p' }
/**
 * The path goes in as given, so expected results have to be passed already encoded, as in
 * "new+%281%29%2Fx.png".
 */
const fileUrl = (path: string) => `/api/imagine/workspace/files?path=${path}`

// An `undefined` third column falls back to the text itself, so such a case demands no change at
// all. An address that is rewritten is encoded anew, query included: "(1)" turns into "%281%29"
// for the neighbour but stays for the document itself.
test.each([
  ['an image outside', '![x](../img/x.png)', '![x](../../img/x.png)'],
  ['titles and brackets', '![x](<../img/x y.png> "x")', '![x](<../../img/x%20y.png> "x")'],
  ['a label', '[a]\n\n[a]: ../b.md#part', '[a]\n\n[a]: ../../b.md#part'],
  ['the document itself', '[x](a.md?q=(1)#top)', '[x](a.md?q=(1)#top)'],
  ['a neighbour that stays', '[x](b.md?q=(1)#top)', '[x](../../notes/b.md?q=%281%29#top)'],
  ['web and broken addresses', '[x](https://example.com) [x](#a) [x](/b) [x](%) [x]()', undefined],
  ['code', '`[x](b.md)`', undefined],
  [
    'HTML',
    '> <img\r\n> src = "../a&amp;b.png"><a href=../b.md>x</a>',
    '> <img\r\n> src = "../../a%26b.png"><a href=../../b.md>x</a>',
  ],
  ['a film in HTML', '<video src="b.mp4"></video>', undefined],
  ['tabs', '-\t<b>\n\t<img src="../x.png">', '-\t<b>\n\t<img src="../../x.png">'],
])('moving a document one folder down: %s', (_case, text, expected = text) => {
  // A byte order mark shifts every offset by one, so each case runs with and without it.
  for (const mark of ['', '\ufeff'])
    expect(rebaseMarkdownPaths(mark + text, 'notes/a.md', 'archive/2024/a.md', { scope })).toBe(
      mark + expected,
    )
})

test('whatever a document holds, a move changes the ways to its files and nothing else', () => {
  /** Each takes the way to the folder of the files. */
  const phrases: ((way: string) => string)[] = [
    way => `[plan](${way}b.md#part)`,
    way => `![still](<${way}a%20b.png> "title")`,
    way => `[![small](${way}x.png)](${way}y.png)`,
    way => `[![small](https://example.com/x.png)](${way}y.png)`,
    way => `**[![one](${way}x.png) and ![two](${way}z.png)](https://example.com)**`,
    way => `<a href="${way}b.md"><img src='${way}x.png'></a>`,
    () => '<https://example.com/b.md>',
    () => '<joan@example.com>',
    () => 'https://example.com/b.md',
    () => '`[x](b.md)`',
    () => 'a < b > c',
    () => '雪夜 [todo] (beat)',
  ]
  const blocks = ['', '# ', '- ', '> ', '1. > ', '| x |\n| - |\n| ']
  const random = seededRandom(63)
  for (let round = 0; round < 3000; round++) {
    const lines = Array.from({ length: 1 + random(3) }, () => ({
      block: blocks[random(blocks.length)]!,
      words: Array.from({ length: 1 + random(4) }, () => phrases[random(phrases.length)]!),
    }))
    // The same picks are written with another way, so the expected text comes from no rewriting:
    // from old/2026 two steps up and into notes give "../../notes/".
    const write = (way: string) =>
      lines.map(({ block, words }) => block + words.map(word => word(way)).join(' ')).join('\n\n')
    const moved = rebaseMarkdownPaths(write(''), 'notes/a.md', 'old/2026/a.md')
    expect(moved).toBe(write('../../notes/'))
    expect(rebaseMarkdownPaths(moved, 'old/2026/a.md', 'notes/a.md')).toBe(write(''))
  }
})

test('a text that is all markup holds nobody up', () => {
  // Nothing is measured here: parsing that grows much faster than the text would run into the time
  // limit of the test runner.
  for (const markup of ['>', '- ', '[', '*a_ ', '<?'])
    expect(rebaseMarkdownPaths(`[x](b.md)\n\n${markup.repeat(25_000)}`, 'a.md', 'in/a.md')).toMatch(
      /^\[x\]\(\.\.\/b\.md\)/,
    )
})

test('file addresses follow a moved file and forget its version', () => {
  const mapPath = (path: string) => path.replace('old/', 'new (1)/')
  const rebase = (text: string, within = scope) =>
    rebaseMarkdownPaths(text, 'a.md', 'a.md', { mapPath, scope: within })
  expect(rebase(`![x](${fileUrl('old/x.png')}&v=3#t)`)).toBe(`![x](${fileUrl('new+%281%29%2Fx.png')}#t)`)
  expect(rebase(`<img src="${fileUrl('old/x.png')}&amp;owner=u">`)).toBe(
    `<img src="${fileUrl('new+%281%29%2Fx.png')}&amp;owner=u">`,
  )
  const absolute = `http://127.0.0.1:1${fileUrl('old/x.png')}`
  expect(rebase(`[x](${absolute})`)).toBe(`[x](http://127.0.0.1:1${fileUrl('new+%281%29%2Fx.png')})`)
  // Neither changes: the first names another project, and `mapPath` leaves the path of the second
  // as it is, so even its version stays.
  for (const text of [`![x](${fileUrl('old/x.png')}&project=other)`, `![x](${fileUrl('kept/x.png')}&v=3)`])
    expect(rebase(text)).toBe(text)
})

describe('a folder of linked documents moves', () => {
  // Both spellings of "café" are separate files, so a rewrite that normalised Unicode would merge
  // them.
  const names = [
    'a',
    'b c',
    '(d) [e]',
    '图片',
    '😀',
    'caf\u00e9',
    'cafe\u0301',
    "it's",
    'a&b',
    '100%',
    '#1?',
    'x_y_*z*',
    'z..',
    'x;&copy;',
  ]
  const files = names.flatMap(name => [
    `${name}.md`,
    `in/${name}/${name}.md`,
    `in/deep/er/${name}`,
    `out/${name}.png`,
  ])
  // `encodeURIComponent` leaves round brackets alone, and they could end a markdown address, hence
  // the backslashes. In HTML a backslash escapes nothing, so `html` takes them out again.
  const link = (path: string) =>
    path.split('/').map(encodeURIComponent).join('/').replaceAll('(', '\\(').replaceAll(')', '\\)')
  const html = (path: string) => link(path).replaceAll('\\', '')
  const write = (up: string) =>
    files
      .map((path, index) => {
        const label = `[${index}]\n\n[${index}]: ${up}${link(path)}`
        // 14 names in 4 places make 56 files; as 4 and 5 share no divisor, each place meets all
        // five forms. The last writes the path raw, which "#", "?", "%" or "&" would break, so
        // those paths use a label.
        return [
          `- [x](${up}${link(path)})`,
          `> ![x](<${up}${html(path)}> 'title')`,
          label,
          `<a href="${up}${html(path)}">x</a>`,
          /[#?%&]/.test(path) ? label : `[x](<${up}${path}>)`,
        ][index % 5]
      })
      .join('\n\n')

  test.each([
    ['in', 'moved (1)/图 😀'],
    ['in/deep', 'in/deeper'],
    ['in', 'in2'],
  ])('from %s to %s: every link means the same file', (folder, target) => {
    // The slash in the comparison matters: with "in" alone, a path such as "in2/x" would count as
    // inside the folder.
    const mapPath = (path: string) =>
      path.startsWith(`${folder}/`) ? target + path.slice(folder.length) : path
    for (const from of ['top.md', 'in/deep/er/doc.md', 'in/doc.md']) {
      const text = write('../'.repeat(from.split('/').length - 1))
      const before = getMarkdownFileReferences(text, from)
      // Without this, a reader that found nothing would pass the last comparison with two empty
      // lists.
      expect(before.toSorted()).toEqual(files.toSorted())
      const moved = rebaseMarkdownPaths(text, from, mapPath(from), { mapPath })
      expect(getMarkdownFileReferences(moved, mapPath(from))).toEqual(before.map(mapPath))
    }
  })
})
