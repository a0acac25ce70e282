import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { parseLine } from '#creative-core/markdown/document-parser'
import { importStoryboardText } from '#creative-core/storyboard/storyboard-import'
import { pressKeys } from '#tests/support/press-keys'
import { seededRandom } from '#tests/support/seeded-random'
import { openTestPage, type TestPage } from '#tests/support/test-page'

let sample: TestPage
let page: Page

beforeAll(async () => {
  sample = await openTestPage('markdown')
  page = await sample.visit()
  await page.waitForFunction(() => window.edit !== undefined)
})
afterAll(() => sample?.[Symbol.asyncDispose]())

/** As it is written when each block has been edited: copies of them don't know how they were written. */
const rewritten = (markdown: string) =>
  page.evaluate(text => {
    const { editor } = window.edit(text)
    editor.commands.setContent(JSON.parse(JSON.stringify(editor.getJSON())))
    return window.markdown.serializeEditorMarkdown(editor)
  }, markdown)

test.each([
  '---\ntitle: A\ntags: [x]\nlist:\n  - b\n\n---\n\n# Head',
  '---\n\nINT. DEN\n\n---\n\nMara: Hello',
  'INT. HOUSE\nAnn: Hello\nBob: Hi',
  'one  \ntwo',
  'R&D, 3 < 4, snake_case, 2 * 3 and [a note]',
  '\\*not bold\\*',
  'A <beat>, <Mara whispers>, and a List<T> <!-- why --> with <kbd>Ctrl</kbd> and <span style="color:red">red</span>',
  '<!-- a comment\n\nof two parts -->',
  '<rules>\n\nBe *short*.\n\n</rules>',
  '<details>\n<summary>More</summary>\n\nInside\n\n</details>',
  '<video src="a.mp4" controls></video>',
  '<div><pre>a\n\nb</pre></div>',
  'Said so[^1].\n\n[^1]: note',
  '[ref]: https://example.com "Title"',
  '[//]: # (one)\n\n[//]: # (two)\n\nText',
  '**bold** *slanted* ~~gone~~ `a < b` [`code`](../b.md) https://example.com ![图](图片/一.png)',
  `[a link whose name is ${'very '.repeat(30)}long](../b.md)`,
  '- one\n  - inner\n- two\n\n3. three\n4. four',
  '- [x] done\n- [ ] open',
  '> quoted\n> on two lines',
  '```js\nconst a = "<b>"\n\nend()\n```',
  '```js title="a.js"\nrun()\n```',
  '| a      | b        |\n| ------ | -------- |\n| x \\| y | 1<br>2_3 |',
  '<p style="text-align: center;">middle</p>',
  '- [x] so <u>under</u>, H<sub>2</sub>O and <https://example.com/a>，好',
  '- [x] <kbd>Ctrl</kbd> in a task',
  "Ask <o'brien@example.com> or joan@example.com today",
  '12. INT. HOUSE\n14. EXT. SEA\n15. INT. BAR\n3. [ ] cut',
  '* one\n* two\n\n- other\n\n1) list\n\n2) loose',
])('comes out of the editor as it went in: %j', async markdown => {
  expect(await rewritten(markdown)).toBe(markdown)
})

test.each([
  'Shot\tVisual\tTime\n1\tA "fox" | 2*3\t4s\n2\tSnow\t3s',
  '#\tTime\tVisual\n1.\t0-3s\tA fox\n2.\t3-9s\t"Snow,\nand ""more"""',
  '\tVisual\tSound\n1\tA fox\t\n2\t\tWind\n',
  'Title card: THE FOX\t\nA fox\t3s',
  'The Fox\n镜号\t画面\t时长\n1\t狐\t3秒\n2\t雪\t4秒',
])('rows with tabs are the same shots when they have been edited: %j', async rows => {
  const shots = (text: string) => importStoryboardText(text, 9).shots.map(shot => ({ ...shot, id: '' }))
  const written = await rewritten(rows)
  expect(written).toMatch(/^\|/)
  expect(shots(written)).toEqual(shots(rows))
})

test.each([
  ['a style that a pattern could split in endless ways', `<p style="${'width:a '.repeat(50)}!">x</p>`],
  ['tags that never end', `<p ${'<a '.repeat(50_000)}`],
  ['more lists in one another than there is room for', `${'- '.repeat(3000)}x`],
  ['marks that are never closed', `${'*a '.repeat(40_000)}b`],
  ['signs that an address may have', `A${'!'.repeat(400_000)}`],
  ['escaped signs', `${'\\*a\\* '.repeat(20_000)}b`],
  ['comments that never end', '<!-- a\n\n'.repeat(5000)],
])('a stranger’s file opens at once, and stays as it was: %s', async (_, markdown) => {
  expect(await rewritten(markdown)).toBe(markdown)
})

test.each([
  ['a bar in a cell', '| a | b |\n|---|--:|\n| x \\| y | 1<br>2 |', 'td', 'x | y'],
  ['a paragraph that looks like a list', '\\- no list', 'p', '- no list'],
  ['a number that begins a paragraph', '1\\. no list', 'p', '1. no list'],
  ['a fence in a code block', '````\n```\nx\n```\n````', 'pre', '```\nx\n```'],
  [
    'a merged cell',
    '<table><tr><th colspan="2">both</th></tr><tr><td>a</td><td>b</td></tr></table>',
    '[colspan="2"]',
    'both',
  ],
  [
    'brackets in the name of a link',
    `[the \\[1\\] [2] ${'long '.repeat(40)}name](b.md)`,
    'a',
    `the [1] [2] ${'long '.repeat(40)}name`,
  ],
  ['tasks among other items', '1. plain\n2. [x] task\n3. third', 'ol[start="3"]', 'third'],
])('keeps its meaning: %s', async (_, markdown, selector, text) => {
  const once = await rewritten(markdown)
  expect(await rewritten(once)).toBe(once)
  expect(await page.$eval(`.textNodeMarkdown ${selector}`, ({ textContent }) => textContent)).toBe(text)
})

/** Written by people and models, and by those who test parsers. */
const PHRASES = [
  ...[
    '<SFX: rain>',
    '<https://example.com/a_b>',
    '<joan@example.com>',
    '<lora:film:0.8>',
    'a < b > c',
    '&amp;',
  ],
  ...[
    '[link](../b.md)',
    '[![still](a.png "Dawn")](b.md)',
    '**[bold](<b c.md>)**',
    '![图](图片/一.png)',
    '[ref]',
  ],
  ...['<strong>loud</strong>', 'one<br>two', '<kbd>C</kbd>', 'H<sub>2</sub>O', '`a_b`', '*slowly*', '\\*no*'],
  ...[
    '**场景：**雪夜',
    '她说**“走吧”**。',
    '　　缩进',
    '- no list',
    '1986. A year',
    '# 5',
    'INT. HOUSE - DAY',
  ],
]
const SHAPES = [
  '$',
  '### $',
  '$  \n$\n$',
  '> $\n>\n> - $',
  '* $\n* $\n  1. $\n\n     $',
  '1. ### $\n   $\n2. > $\n   > $\n3. ```\n   code\n   ```\n   $',
  '- - $\n- [x] $',
  '| a | $ |\n|---|--:|\n| $ | b |',
  '    code $',
  '[ref]: c.md "Title"',
  '<p align="center">$</p>',
  'Title\n---\n***',
]

/** From the examples of markdown's specification. Nobody writes them, so only what is edited elsewhere must leave them alone. */
const EXAMPLES = [
  ...[
    '-\t\tfoo',
    '1.     indented code\n\n   paragraph',
    '- a\n- ```\n  b\n\n\n  ```\n- c',
    '- # Foo\n- Bar\n  ---\n  baz',
  ],
  ...[
    '!\\[foo]\n\n[foo]: /url "title"',
    '[*foo* bar][]\n\n[*foo* bar]: /url',
    '<made-up-scheme://foo,bar>',
    '<a+b+c:d>',
  ],
  ...[
    'Foo\n    ---',
    '> foo\nbar\n===',
    '* a\n*\n\n* c',
    '1. - 2. foo',
    '```\naaa',
    '<del>\n\n*foo*\n\n</del>',
    '__foo, __bar__, baz__',
  ],
]

test('an edited word changes nothing else, whatever stands around it', async () => {
  const random = seededRandom(7)
  const pick = (from: string[]) => from[random(from.length)]!
  const shape = () => pick(SHAPES).replaceAll('$', () => `${pick(PHRASES)} ${pick(PHRASES)}`)
  const texts = Array.from({ length: 60 }, () => `${shape()}\n\n${shape()}`)
  const changed = await page.evaluate(
    (texts, examples) => {
      const seen = (markdown: string) => window.seen(markdown.replaceAll('⓪', '')).join('\n')
      return [...texts, ...examples].flatMap(text => {
        const { editor } = window.edit(`${text}\n\nEnd`)
        const ends: number[] = []
        editor.state.doc.descendants(
          (node, at) => void (node.isTextblock && node.childCount && ends.unshift(at + node.nodeSize - 1)),
        )
        // first a word elsewhere, then one in each place
        const inText = examples.includes(text) ? [] : [ends.slice(1)]
        return [ends.slice(0, 1), ...inText].flatMap(places => {
          for (const end of places) editor.view.dispatch(editor.state.tr.insertText('⓪', end))
          const isSame = seen(window.written!) === seen(`${text}\n\nEnd`)
          return isSame && !window.written!.includes('data-markdown')
            ? []
            : [{ text, written: window.written }]
        })
      })
    },
    texts,
    EXAMPLES,
  )
  expect(changed).toEqual([])
})

test('a reader sees the words marked that a model reads as marked, whatever signs stand around them', async () => {
  const random = seededRandom(13)
  const signs = [
    '*',
    '*',
    '**',
    '**',
    '***',
    '_',
    '__',
    ' ',
    ' ',
    '.',
    '(',
    '，',
    '“',
    '狐',
    'a',
    'fox',
    '`x*y`',
    '`x\\`',
    'a~`x*y`',
    '\\🦊',
  ]
  const texts = Array.from(
    { length: 2000 },
    () => `q${Array.from({ length: 3 + random(9) }, () => signs[random(signs.length)]).join('')}q`,
  )
  /** Each letter with the marks around it. */
  const read = (text: string) => {
    const marks: string[] = []
    return parseLine(text).flatMap(({ type, tag, content }) => {
      if (type.endsWith('_open')) marks.push(tag)
      else if (type.endsWith('_close')) marks.pop()
      return Array.from(content, letter => [letter, ...marks.toSorted()].join(' '))
    })
  }
  const shown = await page.evaluate(
    texts =>
      texts.map(text => {
        const lettersIn = (node: Node, marks: string[]): string[] =>
          node instanceof Text
            ? Array.from(node.data, letter => [letter, ...marks.toSorted()].join(' '))
            : Array.from(node.childNodes, child =>
                lettersIn(
                  child,
                  /^(EM|STRONG)$/.test(child.nodeName) ? [...marks, child.nodeName.toLowerCase()] : marks,
                ),
              ).flat()
        return lettersIn(window.markdown.markdownDom(text).querySelector('p')!, [])
      }),
    texts,
  )
  expect(texts.filter((text, at) => shown[at]!.join() !== read(text).join())).toEqual([])
})

test.each([
  'See **https://example.com/a** and *joan@example.com* now',
  '- a List&lt;Array&gt; of R&D\n- AT&amp;T now',
  'Fox &amp; owl on https://a.example/?a=1&b=2',
  'Rain\n\n\\<div\n\nSnow',
])('a letter at the end of each line changes nothing before it: %j', async markdown => {
  const written = await page.evaluate(text => {
    const { editor } = window.edit(text)
    const ends: number[] = []
    editor.state.doc.descendants(
      (line, at) => void (line.isTextblock && line.childCount && ends.unshift(at + 1 + line.content.size)),
    )
    for (const end of ends) editor.commands.insertContentAt(end, ' x')
    return window.written
  }, markdown)
  expect(written).toBe(markdown.replace(/(?<=\S)$/gm, ' x'))
})

test('undo to the start gives back the file, letter by letter', async () => {
  const head =
    '\ufeff\n# Head\nText\n\n\n* a\n* <u>b</u>\n\n  c\n- d\n\n|a|b|\n|-|:-:|\n|1|2|\n\n    code\n\n[x]: y.md\n'
  const withEnds = (text: string) => text.replaceAll('\n', '\r\n')
  const texts = await page.evaluate(
    file => {
      const { editor } = window.edit(file)
      const ends: number[] = []
      editor.state.doc.descendants(
        (node, at) => void (node.isTextblock && ends.unshift(at + node.nodeSize - 1)),
      )
      for (const end of ends) editor.commands.insertContentAt(end, 'Z')
      while (editor.commands.undo());
      const undone = window.written
      editor.commands.insertContentAt(editor.state.doc.content.size, '<p>New</p>')
      return [undone, window.written]
    },
    withEnds(`${head}\`\`\`\nopen\n`),
  )
  expect(texts).toEqual([`${head}\`\`\`\nopen\n`, `${head}\n\`\`\`\nopen\n\`\`\`\n\nNew\n`].map(withEnds))
})

test('typing writes plain text, and pastes are read as what they are', async () => {
  await page.evaluate(() => window.edit('| a |\n|---|\n| b |').focus())
  expect(await page.evaluate(() => window.written)).toBeUndefined()
  await page.evaluate(() => window.edit('').focus())
  await page.keyboard.type('<SFX: rain> on <https://example.com/> ')
  expect(await page.evaluate(() => window.written)).toBe('<SFX: rain> on <https://example.com/>')
  await page.evaluate(() => window.edit('').focus())
  await page.keyboard.type('a_b & c ')
  const paste = (type: string, text: string) =>
    page.evaluate(
      (type, text) => {
        const clipboardData = new DataTransfer()
        clipboardData.setData(type, text)
        document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
        return window.written
      },
      type,
      text,
    )
  expect(await paste('text/plain', 'more')).toBe('a_b & c more')
  await page.evaluate(() => window.edit('').focus())
  expect(await paste('text/plain', '<SFX: rain> as on <https://example.com>')).toBe(
    '<SFX: rain> as on <https://example.com>',
  )
  await page.evaluate(() => window.edit('').focus())
  expect(await paste('text/plain', '## Head\n\n- item')).toBe('## Head\n\n- item')
  await page.evaluate(() => window.edit('').focus())
  expect(await paste('text/html', '<div>\n\n      <p>so <b>bold</b></p>\n</div>')).toBe('so **bold**')
  await page.evaluate(() => window.edit('').focus())
  const fromProcessor =
    '<b style="font-weight:normal"><p>so <span style="font-weight:700">bold</span> and <span style="font-style:italic">quick</span></p></b>'
  expect(await paste('text/html', fromProcessor)).toBe('so **bold** and *quick*')
  await page.evaluate(() => window.edit('').focus())
  const fromSpreadsheet =
    '<table><col width="64"><tbody><tr><td>Shot</td><td>s</td></tr><tr><td><p>A</p><p>fox</p></td><td style="text-align:right">2</td></tr></tbody></table>'
  expect(await paste('text/html', fromSpreadsheet)).toContain(
    '| Shot     | s   |\n| -------- | --- |\n| A<br>fox | 2   |',
  )
  await page.evaluate(() => window.edit('').focus())
  const items = ['1 ·', '2 o', '1 ·', '1 3.', '1 1.2'].map(
    item =>
      `<p class=MsoListParagraph style='mso-list:l0 level${item[0]} lfo1'><!--[if !supportLists]--><span><span style='mso-list:Ignore'>${item.slice(2)}<span>&nbsp;&nbsp; </span></span></span><!--[endif]-->A <b>prop</b></p>`,
  )
  expect(await paste('text/html', items.join('\n'))).toBe(
    '- A **prop**\n  - A **prop**\n- A **prop**\n\n3. A **prop**\n\n1.2\u00a0\u00a0 A **prop**',
  )
  await page.evaluate(() => window.edit('').focus())
  const fromBrowser = '<pre style="white-space: pre-wrap">INT. DEN\n\n          MARA\n     No.\n\n- one</pre>'
  expect(await paste('text/html', fromBrowser)).toBe('INT. DEN\n\nMARA\nNo.\n\n- one')
  await page.evaluate(() => window.edit('').focus())
  expect(await paste('text/plain', 'INT. DEN\n\n          MARA\n     Not tonight.')).toBe(
    'INT. DEN\n\nMARA\nNot tonight.',
  )
})

test.each([
  ['- Props: |', 'a *fox*\n2. snow\n\\- ice', '- Props: a *fox*\n- 2\\. snow\n- \\- ice'],
  ['1. Props|, tea\n2. Sets', ' and\r\nmilk', '1. Props and\n2. milk, tea\n3. Sets'],
  ['- [x] |\n  - inner', 'one\ntwo', '- [x] one\n- [ ] two\n  - inner'],
  ['- Props|tea', '\none\ntwo\n', '- Props\n- one\n- two\n- tea'],
  ['- |', 'one\n\ntwo', '- one\n\n  two'],
  ['See | now', 'https://example.com/a', 'See https://example.com/a now'],
  ['- [ ] See | now', 'the **plan** in `a.md`\n', '- [ ] See the **plan** in `a.md` now'],
  ['| See \\| now |\n| --- |', '*a* | b', '| See *a* \\| b now |\n| ---------------- |'],
  ['# Act| one', ' *two*\nRain', '# Act *two*\n\nRain one'],
  ['Props: |', 'one\ntwo', 'Props: one\ntwo'],
  ['- Props|', '\none', '- Props\n- one'],
  ['Props|', '\none', 'Props\n\none'],
  ['Props| now', '\none', 'Props one now'],
  ['- [ ] |', '- [x] one\n- [ ] two', '- [x] one\n- [ ] two'],
  ['- Props|', '- one\n  - two', '- Props\n- one\n  - two'],
  ['- |Props', '- one', '- one\n- Props'],
  ['- Props|', '- one', '- Props\n- one'],
  ['- 5 h, |', '- 3 C', '- 5 h, - 3 C'],
  ['- Props|', '\n- one', '- Props\n- one'],
  ['| Props |\n| --- |\n| \\| |', '- one', '| Props |\n| ----- |\n| - one |'],
  ['1. Props|\n2. Sets', '- one\n- two', '1. Props\n2. one\n3. two\n4. Sets'],
  ['It was |', '1986. A great year', 'It was 1986. A great year'],
  ['One | two', '## Head\n\nText', 'One\n\n## Head\n\nText\n\ntwo'],
  ['`a|b` c', '**x**', '`a**x**b` c'],
  ['a|b', ' ', 'a b'],
  ['```\na|\n```', '1. b\r\n2. c', '```\na1. b\n2. c\n```'],
])(
  'a pasted paragraph joins the line at the caret, and in a list its lines are items: %j, %j',
  async (markdown, lines, written) => {
    const pasted = await page.evaluate(
      (markdown, lines) => {
        const { editor } = window.edit(markdown)
        editor.state.doc.descendants((node, at) => {
          const place = node.text?.indexOf('|') ?? -1
          if (place < 0) return
          editor.commands.deleteRange({ from: at + place, to: at + place + 1 })
          editor.commands.focus(at + place)
        })
        const before = window.written
        const clipboardData = new DataTransfer()
        clipboardData.setData('text/plain', lines)
        editor.view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
        const after = window.written
        editor.commands.undo() // what was done just before is another step
        return [after, window.written === before]
      },
      markdown,
      lines,
    )
    expect(pasted).toEqual([written, true])
  },
)

test('pictures that were pasted come to their place together, before what was typed meanwhile', async () => {
  const texts = await page.evaluate(() => {
    const { editor, placeForImages } = window.edit('One two')
    const told: (string | undefined)[] = []
    editor.commands.setTextSelection({ from: 1, to: 4 })
    const put = [placeForImages()]
    put[0]!('a.png')
    editor.commands.setTextSelection(6)
    put.push(placeForImages())
    editor.commands.insertContent('x')
    for (const src of ['b.png', 'c.png']) put[1]!(src)
    told.push(window.written)
    editor.commands.undo()
    return [...told, window.written]
  })
  expect(texts).toEqual(['![](a.png) two![](b.png)![](c.png)x', '![](a.png) twox'])
})

test.each([
  ['1. One\n2. Two\n3. Three', '1. One\n2. Two\n3. Three'],
  ['- One\n- Two', '- One\n- Two'],
  ['[ ] One\n[ ] Two', '- [ ] One\n- [ ] Two'],
  ['- [ ] One\n- [x] Two\nThree', '- [ ] One\n- [x] Two\n- [ ] Three'],
  ['1. One\n- Two\n5. May', '1. One\n2. \\- Two\n3. 5\\. May'],
  ['- One\n> Two', '- One\n- > Two'],
])('a list may be typed with the sign of each item: %j', async (typed, written) => {
  await page.evaluate(() => window.edit('').focus())
  await page.keyboard.type(typed)
  expect(await page.evaluate(() => window.written)).toBe(written)
})

test.each([
  ['3 * 4 * 2 m, 1 _ 2 _ 3, 0~3 s and 3~8 s', '3 * 4 * 2 m, 1 _ 2 _ 3, 0~3 s and 3~8 s'],
  ['他说**走吧**，*slowly*, 5*3*2', '他说**走吧**，*slowly*, 5\\*3\\*2'],
  [
    '_MG_2041.JPG, a__b__1, take2.mov on www.example.com _so_',
    '_MG_2041.JPG, a__b__1, take2.mov on www.example.com *so*',
  ],
  ['用**`代码`**标记*15%*；**利润 * 3**，***雪***', '用**`代码`**标记\\*15%\\*；**利润 * 3**，***雪***'],
  ['`__init__` and `*a` or *b*, **5*3**，*雪*', '`__init__` and `*a` or *b*, **5*3**，*雪*'],
  ['She left.\n* * *\nHe stayed.', 'She left.\n\n---\n\nHe stayed.'],
  ['- One\n- - -\nTwo', '- One\n\n---\n\nTwo'],
  ['- One\n- **Two** waits\n- -5 m', '- One\n- **Two** waits\n- -5 m'],
  ['14. SEA\n\n2. BAR', '14. SEA\n\n2) BAR'],
  ['12. HOUSE\n\n14. SEA\n\n15. BAR', '12. HOUSE\n14. SEA\n15. BAR'],
])('what is typed stays: %j', async (typed, written) => {
  await page.evaluate(() => window.edit('').focus())
  await page.keyboard.type(typed)
  expect(await page.evaluate(() => window.written)).toBe(written)
})

test.each([
  ['12. HOUSE\n14. SEA\n15. BAR', '12. HOUSE\n14. SEA\n\nx\n\n15. BAR'],
  ['12. HOUSE, SEA\n14. BAR\n15. END', '12. HOUSE, SEA\n\nx\n\n14. BAR\n15. END'],
  ['- SEA\n- BAR', '- SEA\n\nx\n\n- BAR'],
])('a list may be parted and joined again, and keeps its numbers: %j', async (list, parted) => {
  await page.evaluate(list => {
    const { editor } = window.edit(list)
    editor.view.focus()
    editor.state.doc.descendants((node, at) => {
      if (node.text?.endsWith('SEA')) editor.commands.setTextSelection(at + node.nodeSize)
    })
  }, list)
  await page.keyboard.type('\n\nx')
  expect(await page.evaluate(() => window.written)).toBe(parted)
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Backspace')
  expect(await page.evaluate(() => window.written)).toBe(list)
})

test('words that an input method puts in with their signs stay', async () => {
  await page.evaluate(() => window.edit('Rain').focus())
  const session = await page.createCDPSession()
  await session.send('Input.imeSetComposition', { text: 'xue', selectionStart: 3, selectionEnd: 3 })
  await session.send('Input.insertText', { text: '看**雪**' })
  await page.waitForSelector('::-p-xpath(//strong[.="雪"])')
  expect(await page.evaluate(() => window.written)).toBe('Rain看**雪**')
})

test('what is typed behind a link stands beside it', async () => {
  await page.evaluate(() => window.edit('See [plan](b.md)').focus())
  await page.keyboard.type(' and go')
  expect(await page.evaluate(() => window.written)).toBe('See [plan](b.md) and go')
})

test('an address that is corrected leads where it says, and a link with a name where it did', async () => {
  const random = seededRandom(11)
  const pick = (from: string[]) => from[random(from.length)]!
  const cases = Array.from({ length: 300 }, () => ({
    text: pick(['See $ now', '见 <$>，然后', '**$**', '- $\n- Two', '| $ | a |\n| --- | --- |']).replace(
      '$',
      pick(['https://a.example/pgae', 'www.a.example/pgae', 'https://a.example/狐.html', 'joan@a.example']),
    ),
    edits: Array.from({ length: 1 + random(5) }, () => ({
      back: random(12),
      removed: random(3),
      typed: Array.from({ length: random(4) }, () => pick([...'age.,/-7 ，狐'])),
    })),
  }))
  const faults = await page.evaluate(
    cases =>
      cases.flatMap(({ text, edits }) => {
        const named = '[plan](https://a.example/pgae)'
        const { editor, typeOn } = window.edit(`${named}\n\n${text}`)
        editor.commands.insertContentAt(1, 'The ')
        const linksIn = (body: Element) =>
          Array.from(
            body.querySelectorAll('a'),
            link => `${link.textContent} ${decodeURI(link.getAttribute('href')!)}`,
          )
        for (const { back, removed, typed } of edits) {
          const link = [...editor.view.dom.querySelectorAll('a')][1]
          if (!link) break
          const start = editor.view.posAtDOM(link, 0)
          const from = Math.max(start + 1, start + link.textContent.length - back - removed) // before it stand other words
          editor.commands.deleteRange({ from, to: from + removed })
          editor.commands.setTextSelection(from)
          typeOn(text.includes('@') ? typed.filter(letter => letter < '~') : typed) // mail has no other letters
        }
        const written = linksIn(window.markdown.markdownDom(window.written!))
        const shown = linksIn(editor.view.dom)
        const [name, ...addresses] = shown.map(link => link.split(' '))
        const isRight =
          name!.join() === 'plan,https://a.example/pgae' &&
          addresses.every(([text, target]) => target!.endsWith(text!)) &&
          shown.every(link => written.includes(link))
        return isRight ? [] : [{ text, edits, shown, written }]
      }),
    cases,
  )
  expect(faults).toEqual([])
})

test('a footnote goes only by a second press in the line below it', async () => {
  await page.evaluate(() => {
    const { editor } = window.edit('Rain\n\n[^1]: Cold\n\nSnow')
    editor.view.focus()
    editor.commands.setTextSelection(editor.state.doc.content.size - 5)
  })
  await page.keyboard.press('Backspace')
  expect(await page.evaluate(() => window.written)).toBeUndefined()
  await page.keyboard.press('Backspace')
  expect(await page.evaluate(() => window.written)).toBe('Rain\n\nSnow')
})

test('who clicks on a front matter and writes, or pastes, does so below it', async () => {
  const front = '---\ntitle: Fox\n---\n\n'
  await page.evaluate(front => window.edit(`${front}Rain`), front)
  await page.click('[data-markdown-source]')
  await page.keyboard.type('Snow')
  expect(await page.evaluate(() => window.written)).toBe(`${front}Snow\n\nRain`)
  await page.click('[data-markdown-source]')
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'Ice')
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  expect(await page.evaluate(() => window.written)).toBe(`${front}Ice\n\nSnow\n\nRain`)
  await page.keyboard.type('!')
  await pressKeys(page, 'Control', 'KeyZ')
  expect(await page.evaluate(() => window.written)).toBe(`${front}Ice\n\nSnow\n\nRain`)
})

test('Enter takes the place of all that is selected, also where a list ends the text', async () => {
  await page.evaluate(() => window.edit('Text\n\n- One\n- Two').focus())
  await pressKeys(page, 'Control', 'KeyA')
  await page.keyboard.type('\nNew')
  expect(await page.evaluate(() => window.written)).toBe('New')
})

test.each([
  ['- One\n- Two', 'toggleTaskList', '- [ ] One\n- [ ] Two'],
  ['- [x] One\n- [ ] Two', 'toggleOrderedList', '1. One\n2. Two'],
  ['One\n\n1. Two', 'toggleBulletList', '- One\n- Two'],
] as const)('a list becomes one of another kind: %j by %s', async (before, command, after) => {
  const written = await page.evaluate(
    (text, command) => {
      const { editor } = window.edit(text)
      editor.commands.setTextSelection({ from: 3, to: editor.state.doc.content.size - 5 }) // all letters
      editor.commands[command]()
      return window.markdown.serializeEditorMarkdown(editor)
    },
    before,
    command,
  )
  expect(written).toBe(after)
})

test('whatever is chosen in a list becomes a paragraph or heading, and keeps its words', async () => {
  const [faults, words] = await page.evaluate(() => {
    const faults: string[] = []
    const words = new Set<string>()
    for (const text of [
      '1. One\n2. Two\n   three',
      '- ## One\n\n  Two\n  three',
      '- One\n  - Two\n  - three',
      '1. One\n   - Two\n   - thr\n   - ee',
      '- [ ] One\n  - [x] Two\n- [ ] three',
      '- > One\n- Two\n- three',
    ])
      for (const style of ['paragraph', 'h2'] as const)
        for (let from = 1; from < 20; from++)
          for (const length of [0, 7]) {
            const { editor, command } = window.edit(text)
            editor.commands.setTextSelection({ from, to: from + length })
            const isCaret = !length && editor.state.selection.$from.parent.isTextblock
            try {
              command(style)
            } catch (error) {
              faults.push(`${text} ${style} ${from} ${length}: ${error}`)
            }
            words.add(editor.getText().replace(/\s/g, ''))
            const isListed = editor.isActive('listItem') || editor.isActive('taskItem')
            if (isCaret && isListed) faults.push(`${text} ${style} ${from}: still in a list`)
          }
    return [faults, [...words]] as const
  })
  expect(faults).toEqual([])
  expect(words).toEqual(['OneTwothree'])
})

test('Enter in a cell is a line break, as are those of a paste, and what is copied is markdown', async () => {
  await page.evaluate(() => {
    const text = window.edit('| a |\n|---|\n| b |')
    text.focus()
    text.editor.commands.setTextSelection(12) // behind the b
  })
  await page.keyboard.press('Enter')
  await page.keyboard.type('c')
  const table = '| a      |\n| ------ |\n| b<br>c |'
  expect(await page.evaluate(() => window.written)).toBe(table)
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', '<p>d</p><p>- e</p>')
    clipboardData.setData('text/plain', 'd\n\n- e')
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  expect(await page.evaluate(() => window.written)).toContain('| b<br>cd<br>- e |')
  const copied = () =>
    page.evaluate(() => {
      const clipboardData = new DataTransfer()
      document.activeElement!.dispatchEvent(
        new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }),
      )
      return clipboardData.getData('text/plain')
    })
  await page.evaluate(() => window.edit('<p>so <u>un</u>der</p>\n\n| a |\n|---|\n| b |').focus())
  await pressKeys(page, 'Control', 'KeyA')
  expect(await copied()).toBe('so under\n\n| a   |\n| --- |\n| b   |')
})

test('the first key replaces no front matter, and before it there is nothing to undo', async () => {
  expect(await page.evaluate(() => window.edit('| a |\n|---|\n| b |').editor.can().undo())).toBe(false)
  await page.evaluate(() => window.edit('---\ntitle: A\n---\n\nText').editor.view.focus())
  await page.keyboard.type('A ')
  expect(await page.evaluate(() => window.written)).toBe('---\ntitle: A\n---\n\nA Text')
})

test('a table in a narrow text breaks no word but addresses, in the editor and in the preview', async () => {
  const address = `https://example.com/${'a'.repeat(80)}`
  const head = '| 镜号 | Shot | Picture | Seconds |\n|---|---|---|---|'
  const tables = await page.evaluate(text => {
    const preview = document.createElement('div')
    preview.className = 'textNodeMarkdown'
    preview.append(...window.markdown.markdownDom(text).childNodes)
    window.edit(text).editor.view.dom.after(preview)
    const linesOf = (cell: Element) => {
      const words = document.createRange()
      words.selectNodeContents(cell.querySelector('p') ?? cell)
      return new Set([...words.getClientRects()].map(({ top }) => top)).size
    }
    const measured = [...document.querySelectorAll<HTMLElement>('.textNodeMarkdown')].map(body => {
      body.style.width = '300px'
      const lines = [...body.querySelectorAll('th')].map(linesOf)
      return { lines, fits: body.querySelector('table')!.offsetWidth <= 300 }
    })
    preview.remove()
    return measured
  }, `${head}\n| 1 | Close-up | Dawn over a greenhouse | 5 |\n| 2 | Wide | ${address} | 4 |`)
  const whole = { lines: [1, 1, 1, 1], fits: true }
  expect(tables).toEqual([whole, whole])
})

test('a preview runs nothing, and keeps no style but the alignment', async () => {
  const { html, live } = await page.evaluate(
    text => {
      const body = window.markdown.markdownDom(text)
      const live = 'script, style, form, svg, [onclick], [onerror], [onload], [href^=javascript]'
      return { html: body.innerHTML, live: body.querySelectorAll(live).length }
    },
    `<script>alert(1)</script><style>*{}</style><form action="/x"></form><svg onload="alert(1)"></svg>

<p style="color:red;text-align:center" onclick="alert(1)">a</p>

<div><script>alert(1)</script><style>*{}</style></div>

[x](javascript:alert(1)) [web](https://example.com) <img src=x onerror=alert(1)>`,
  )
  expect(live).toBe(0)
  expect(html).not.toContain('color')
  expect(html).toContain('<p style="text-align: center;">a</p>')
  expect(html).toContain('<a href="https://example.com" rel="noopener noreferrer" target="_blank">')
})

test('what stands in angle brackets hides no word that follows', async () => {
  const names =
    'title script style template textarea iframe noscript plaintext xmp svg math select dialog canvas video close-up ' +
    'body link !-- ? !X pre div b table li a'
  const hidden = await page.evaluate(
    names =>
      names.flatMap(name =>
        ['Card: <$> in white.', '<$> in white.', '<div>\nCard: <$> in white.\n</div>', '- <$> in white.']
          .filter(line => {
            const text = `${line.replace('$', name)}\n\nThe harbour.`
            const shown = document.body.appendChild(document.createElement('div'))
            shown.append(...window.markdown.markdownDom(text).childNodes)
            const isWhole = /in white\.\s+The harbour\./.test(shown.innerText)
            const isApart = shown.lastElementChild?.outerHTML === '<p>The harbour.</p>'
            shown.remove()
            return !isWhole || !isApart
          })
          .map(line => line.replace('$', name)),
      ),
    names.split(' '),
  )
  expect(hidden).toEqual([])
})

test('HTML with blank lines in it stays one', async () => {
  const inner = await page.evaluate(() => {
    const text =
      '<details>\n<summary>More</summary>\n\n<div>\n\nOne <b>two\n\n</div>\n\nThree\n\n</details>\n\nFour'
    const details = window.markdown.markdownDom(text).querySelector('details')!
    return [details.textContent.replace(/\s+/g, ' '), details.querySelector('div b')!.textContent]
  })
  expect(inner).toEqual([' More One two Three ', 'two'])
})

test('a text that begins as one with a head does, and has hundreds of such lines, opens at once', async () => {
  const lines = 'Interview: the harbour\n' + '-Marta: no\n'.repeat(500)
  expect(await rewritten(`---\n${lines}`)).toBe(`---\n\n${lines}`)
})
