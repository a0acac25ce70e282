import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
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

/** As other programs write it; each $ is a word of its own. */
const OUTSIDE = `
  <ul class="contains-task-list"><li class="task-list-item"><input type="checkbox" checked> $</li><li><p><input type="checkbox"> $</p><p>$</p></li></ul>
  <ul><li><label><input type="checkbox"> $</label></li><li><input type="checkbox"> $ <div>$</div></li><ul><li><input type="checkbox">$</li></ul>$</ul>
  <ul><div class="row"><li><label><input type="checkbox"><span>$</span></label></li></div><li></li></ul>
  <b style="font-weight:normal" id="docs-internal-guid-1"><ul><li dir="ltr"><p role="presentation"><span style="font-weight:700">$</span></p></li><ul><li><p>$</p></li></ul></ul><br><p>$</p></b>
  <p class="MsoListParagraph" style="mso-list:l0 level1 lfo1"><span style="mso-list:Ignore">·&nbsp; </span>$</p><p class="MsoNormal">$<o:p></o:p></p>
  <div dir="ltr">$<div><br></div><div><font size="2">$<br></font>$</div></div><blockquote type="cite">$</blockquote>
  <table><caption>$</caption><col width="64"><tr><td>$</td><td></td></tr><tr><td colspan="2">$<table><tr><td>$</td></tr></table></td></tr></table>
  <nav>$</nav><main>$<section>$</section>$</main><dl><dt>$</dt><dt>$</dt><dd>$</dd></dl><form>$<fieldset><legend>$</legend>$</fieldset></form>
  <details open><summary>$</summary>$</details><span style="display: block">$</span><a href="https://example.com" style="display: flex">$</a>$
  <pre class="code"><code><span class="line">$<br></span><span style="display:flex">$</span></code></pre><pre>$<div>$</div></pre>
  <pre class="code"><div>$</div><div><code class="language-sh">$</code></div><div>$</div></pre>
  <figure><svg><title>no</title><text>$</text><text y="9">$</text></svg><figcaption>$</figcaption></figure><p>$ <math><mi>$</mi></math> $</p>`
  .trim()
  .split(/\n\s*/)
const AROUND = ['ul><li', 'ol><li', 'td', 'dd', 'blockquote', 'div', 'main', 'label', 'section', 'center']

test('all words of a pasted page stand in the text, in order, once', async () => {
  const random = seededRandom(5)
  const pick = (from: string[]) => from[random(from.length)]!
  const within = (html: string) => {
    const tags = pick(AROUND)
    const ends = tags.split('><').reverse().join('></')
    const cell = tags === 'td' ? (['<table><tr>', '</tr></table>'] as const) : ['', '']
    return `${cell[0]}<${tags}>${pick(['', '$ ', '<input type="checkbox"> $'])}${html}</${ends}>${cell[1]}`
  }
  const mixed = Array.from({ length: 150 }, () => within(pick(OUTSIDE) + within(pick(OUTSIDE))))
  let count = 0
  const pages = [...OUTSIDE, ...mixed].map(html => html.replaceAll('$', () => `word${++count}`))
  const faults = await page.evaluate(pages => {
    const wordsOf = (html: string) => {
      const shown = document.body.appendChild(document.createElement('div'))
      shown.innerHTML = html
      const words = shown.innerText.match(/\S*word\S*/g)
      shown.remove()
      return words?.join(' ')
    }
    return pages.flatMap(html => {
      const { editor } = window.edit('')
      editor.view.pasteHTML(html)
      const words = wordsOf(html)
      const texts = [editor.getHTML(), window.markdown.markdownDom(window.written ?? '').innerHTML]
      return texts.every(text => wordsOf(text) === words) ? [] : [{ html, words, written: window.written }]
    })
  }, pages)
  expect(faults).toEqual([])
})

test.each([
  [
    ['12.', '14.', '·']
      .map(sign => `<p style="mso-list:l0 level1"><span style="mso-list:Ignore">${sign} </span>Scene</p>`)
      .join(''),
    '12. Scene\n14. Scene\n\n- Scene',
  ],
  [
    '<ul><li role="checkbox" aria-checked="true"><img src="a.png" aria-roledescription="checkbox"><p>Milk</p></li>' +
      '<li><div><span></span><input type="checkbox"> Lamp</div></li></ul>',
    '- [x] Milk\n- [ ] Lamp',
  ],
  ['<p>• Milk<br>cold</p><p>• Lamp</p><p>• Fox<br>• Owl</p>', '- Milk\n  cold\n- Lamp\n\n• Fox\n• Owl'],
  ['<p data-pm-slice="0 0 []">• Milk</p>', '• Milk'],
  [
    '<ol><li>Fox</li></ol>\n<ol start="2"><li>Owl</li></ol><ol><li>Sea</li></ol><ul><li>a</li></ul><ul><li>b</li></ul>',
    '1. Fox\n2. Owl\n\n1) Sea\n\n- a\n- b',
  ],
  [
    '<pre class="x"><div><span>sh</span><button>Copy</button></div><div><code class="language-sh">ls\ncd</code></div></pre>',
    'shCopy\n\n```sh\nls\ncd\n```',
  ],
  ['<p>Fox<span style="mso-list:Ignore">· </span>runs</p>', 'Fox· runs'],
  ['<p>Fox <span style="text-decoration:line-through">runs</span></p>', 'Fox ~~runs~~'],
  ['<pre>$ <code>ls</code></pre><pre><code>a<br>b\n</code></pre>', '```\n$ ls\n```\n\n```\na\nb\n```'],
  [
    '<ul><li>a</li><li>b</li></ul><ul><li>c</li><li>d</li></ul>Later<!----><ul><li>e</li></ul>',
    '- a\n- b\n\n* c\n* d\n\nLater\n\n- e',
  ],
  [
    '<p>Use <code>__init__</code>, <code>*a</code> or <code>b*</code> *now*, see https://example.com/a，然后</p>',
    'Use `__init__`, `*a` or `b*` *now*, see https://example.com/a，然后',
  ],
])('pasted scenes keep their numbers, and tasks their ticks: %j', async (html, written) => {
  const became = await page.evaluate(html => {
    window.edit('').editor.view.pasteHTML(html)
    return window.written
  }, html)
  expect(became).toBe(written)
})

/** As spreadsheets copy it. */
const rowsOf = (...rows: string[]) =>
  `<table><col width="64">${rows.map(row => `<tr><td style="text-align:right">${row.replaceAll(' | ', '</td><td>')}</td></tr>`).join('')}</table>`
/** Browsers copy it with a whole line. */
const LINE_END = '<br class="Apple-interchange-newline">'
const TASKS = '<ul><li>[ ] Milk</li><li>[x] Eggs</li></ul>'
const ADDRESS = '<a href="https://a.example">https://a.example</a>'
const TABLE = '| Nr | Who |\n| --: | --- |\n| 7 | ‸ |\n| 8 | Owl |'

test.each([
  ['Signed by ‸ today', rowsOf('Ann'), 'Signed by Ann today'],
  ['- Bread\n- ‸', rowsOf('Ann', 'Bob'), '- Bread\n- Ann\n- Bob'],
  ['| Who |\n| --- |\n| Old ‸ |', rowsOf('Ann'), '| Who     |\n| ------- |\n| Old Ann |'],
  [TABLE, rowsOf('Ann'), '| Nr  | Who |\n| --: | --- |\n| 7   | Ann |\n| 8   | Owl |'],
  [TABLE, rowsOf('9 | Ann'), '| Nr  | Who |\n| --: | --- |\n| 7   |     |\n| 9   | Ann |\n| 8   | Owl |'],
  [TABLE, rowsOf('', 'Ann'), '| 7   |     |\n|     | Ann |\n| 8   | Owl |'],
  [TABLE, '<p>Ann <b>runs</b></p><p><br></p><p>fast</p>', 'Ann **runs**<br>fast'],
  [TABLE, TASKS, '☐ Milk<br>☑ Eggs'],
  ['- Bread\n- ‸\n- Salt', TASKS, '- Bread\n- [ ] Milk\n- [x] Eggs\n- Salt'],
  ['- [x] Bread‸', '<ol><li>, tea</li><li>Milk</li></ol>', '- [x] Bread, tea\n- [ ] Milk'],
  ['- Bread\n- ‸Salt', TASKS, '- Bread\n- [ ] Milk\n- [x] Eggs\n- Salt'],
  ['- Bread\n- ‸', '<ul><li>[x] Eggs</li></ul>', '- Bread\n- Eggs'],
  ['- Fresh ‸ milk', rowsOf('', 'Ann', '', 'Bob'), '- Fresh\n- Ann\n- Bob\n- milk'],
  ['- [ ] ‸', '<ul><li><ul><li>Milk</li><li>Eggs</li></ul></li></ul>', '- [ ] Milk\n- [ ] Eggs'],
  ['- ‸Bread\n- Salt‸', TASKS, '- [ ] Milk\n- [x] Eggs'],
  ['- ‸Fresh‸ milk', '- Old', '- Old milk'],
  ['- [x] ‸Bread', '- Milk', '- [ ] Milk\n- [x] Bread'],
  ['See ‸plan‸', ADDRESS, 'See [plan](https://a.example)'],
  ['See ‸plan‸', `${ADDRESS}<br>雪夜`, 'See https://a.example\n雪夜'],
  ['See ‸https://b.example‸ now', ADDRESS, 'See https://a.example now'],
  ['| ‸plan‸ |\n| --- |', ADDRESS, '| [plan](https://a.example) |'],
  ['| ‸https://b.example‸ |\n| --- |', ADDRESS, '| https://a.example |'],
  ['The ‸ waits', `<h1>owl</h1>${LINE_END}`, 'The owl waits'],
  ['‸The fox waits', `<p>Snow</p><p>Owl</p>${LINE_END}`, 'Snow\n\nOwl\n\nThe fox waits'],
  ['- ‸Fox', `<p>Owl</p>${LINE_END}`, '- Owl\n- Fox'],
  ['‸', `<table></table>${rowsOf('Ann | Bob', 'Fox | Owl')}`, '| Ann | Bob |'], // its rows were hidden
  [
    'Soon ‸',
    'snow <img alt="❄️" src="https://a.example/2744.png"><img alt="den" src="7.png">',
    'Soon snow ❄️![den](7.png)',
  ],
  [
    '‸',
    '<p>Owl<span class="MsoCommentReference"><a href="#_msocom_1">[A1]</a></span>s</p><div style="mso-element:comment-list">Who?</div>',
    'Owl s',
  ],
  [
    '‸',
    [1, 2, 1]
      .map(
        (level, at) => `<div><ol start="${[1, 1, 2][at]}"><li data-aria-level="${level}">Fox</li></ol></div>`,
      )
      .join(''),
    '1. Fox\n   1. Fox\n2. Fox',
  ],
])('what other programs copy becomes part of its place: %j, %j', async (text, copied, written) => {
  const became = await page.evaluate(
    (text, copied) => {
      const { editor } = window.edit(text)
      const ends: number[] = []
      for (const end of [0, 1]) {
        editor.state.doc.descendants((node, at) => {
          if (node.text?.includes('‸')) ends[end] ??= at + node.text.indexOf('‸')
        })
        const from = ends[end]
        if (from !== undefined) editor.commands.deleteRange({ from, to: from + 1 })
      }
      editor.commands.setTextSelection({ from: ends[0]!, to: ends.at(-1)! })
      const clipboardData = new DataTransfer()
      clipboardData.setData(copied.includes('<') ? 'text/html' : 'text/plain', copied)
      editor.view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
      return window.written
    },
    text,
    copied,
  )
  expect(became).toContain(written)
})

test('lists may be pasted behind a word of an item', async () => {
  const became = await page.evaluate(() => {
    const { editor } = window.edit('- One')
    editor.commands.setTextSelection(6)
    editor.view.pasteHTML('<ul><li>way</li></ul><ol><li>Two</li></ol><ul><li>Three</li></ul>')
    return window.written
  })
  expect(became).toBe('- Oneway\n\n1. Two\n\n- Three')
})

test.each([
  ['- a\n- ', '- a\n- '],
  ['1. a\n2.', '1. a\n2.'],
])('an item may be empty at the end of a pasted text: %j', async (text, written) => {
  const became = await page.evaluate(text => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', text)
    const { dom } = window.edit('').editor.view
    dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
    return window.written
  }, text)
  expect(became).toBe(written)
})

test.each([
  ['- Anna waits', 'Anna'],
  ['> - [ ] Anna waits', 'Anna'],
  ['| Who |\n| --- |\n| Anna waits |', 'Anna'],
  ['## #5 & <kbd>Ctrl</kbd>', '#5 & Ctrl'],
])('what is copied from within a line is just its words: %j', async (text, words) => {
  const copied = await page.evaluate(
    (text, length) => {
      const { editor } = window.edit(text)
      let start = 0
      editor.state.doc.descendants(
        (node, at) => void (node.isTextblock && node.childCount && (start = at + 1)),
      )
      const end = length > 6 ? editor.state.doc.resolve(start).end() : start + length
      editor.commands.setTextSelection({ from: start, to: end })
      const clipboardData = new DataTransfer()
      editor.view.dom.dispatchEvent(new ClipboardEvent('copy', { clipboardData, cancelable: true }))
      return clipboardData.getData('text/plain')
    },
    text,
    words.length,
  )
  expect(copied).toBe(words)
})

test('an address that is pasted over a picture becomes its link', async () => {
  const became = await page.evaluate(html => {
    const { editor } = window.edit('![den](a.png)')
    editor.commands.setNodeSelection(1)
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', html)
    editor.view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
    return window.written
  }, ADDRESS)
  expect(became).toBe('[![den](a.png)](https://a.example)')
})

test('an item that was chosen as a whole is copied as markdown', async () => {
  const copied = await page.evaluate(() => {
    const { editor } = window.edit('- [x] Fox\n- [ ] Owl')
    editor.commands.setNodeSelection(1)
    const clipboardData = new DataTransfer()
    editor.view.dom.dispatchEvent(new ClipboardEvent('copy', { clipboardData, cancelable: true }))
    return clipboardData.getData('text/plain')
  })
  expect(copied).toBe('- [x] Fox')
})

const PIECES = [
  'Anna waits',
  'so **loud** and',
  '`a_b`',
  '[plan](b.md)',
  'https://a.example/b',
  '雪夜',
  '![still](a.png)',
  '<kbd>C</kbd>',
  'a',
]
const BLOCKS = [
  ...['$ $\n$', '## $ $', '```js\n$\n  run()\n```', '---', '> $\n>\n> - $', '- $ $\n- $\n  - $\n- last'],
  ...['12. $ $\n14. $', '- [ ] $\n- [x] $ $', '1. ```\n   code\n   ```\n2. > $ $', '- ## $\n  $'],
  ...['| Shot | $ |\n| ---- | --- |\n| $ | 2 |\n| 3 | $ $ |', '<p style="text-align: center;">Middle</p>'],
]
function writtenTexts(seed: number) {
  const random = seededRandom(seed)
  const block = () => BLOCKS[random(BLOCKS.length)]!.replaceAll('$', () => PIECES[random(PIECES.length)]!)
  return Array.from({ length: 300 }, () => ({
    text: ['Begin', ...Array.from({ length: 1 + random(3) }, block), 'End'].join('\n\n'),
    places: [random(1000) / 1000, random(1000) / 1000, random(1000) / 1000],
  }))
}

test.each(['cut', 'copy'])(
  'after a %s, a paste in the same place leaves the text as it was',
  async taking => {
    const faults = await page.evaluate(
      (texts, taking) =>
        texts.flatMap(({ text, places }) => {
          const { editor } = window.edit(text)
          const { view } = editor
          const { doc, selection, tr } = editor.state
          const [from, to] = places.map(place => doc.resolve(7 + Math.round(place * (doc.content.size - 12))))
          const { between } = selection.constructor as unknown as {
            between: (...ends: object[]) => typeof selection
          }
          view.dispatch(tr.setSelection(between(from!, to!)))
          const clipboardData = new DataTransfer()
          const send = (type: string) =>
            view.dom.dispatchEvent(new ClipboardEvent(type, { clipboardData, cancelable: true }))
          send(taking)
          // meanwhile, something may be written elsewhere
          const words = places[2]! < 0.5 ? 'X' : ''
          if (words)
            for (const at of [editor.state.doc.content.size - 1, 1])
              view.dispatch(editor.state.tr.insert(at, editor.schema.text(words)))
          send('paste')
          const whole = text.replace('Begin', `${words}Begin`) + words
          const written = window.written ?? text
          return written === whole ? [] : [{ text, from: from!.pos, to: to!.pos, written }]
        }),
      writtenTexts(3),
      taking,
    )
    expect(faults).toEqual([])
  },
)

test('words that are copied from within a line bring nothing of its block along', async () => {
  const faults = await page.evaluate(
    texts =>
      texts.flatMap(({ text, places: [source, start, target] }) => {
        const { editor } = window.edit(text)
        const blocks = () => {
          const found: { type: string; from: number; to: number; words: string }[] = []
          editor.state.doc.descendants((node, at) => {
            found.push({
              type: node.type.name,
              from: at + 1,
              to: at + 1 + node.content.size,
              words: node.isTextblock ? node.textContent : '',
            })
            return !node.isTextblock
          })
          return found
        }
        const before = blocks()
        const lines = before.filter(({ words }) => /^\w{3,}/.test(words))
        const [line, other] = [source!, target!].map(place => lines[Math.floor(place * lines.length)]!)
        const clipboardData = new DataTransfer()
        const send = (type: string) =>
          editor.view.dom.dispatchEvent(new ClipboardEvent(type, { clipboardData, cancelable: true }))
        editor.commands.setTextSelection({ from: line!.from, to: line!.from + 2 })
        send('copy')
        const isAtStart = start! < 0.5
        editor.commands.setTextSelection(isAtStart ? other!.from : other!.to)
        send('paste')
        const words = line!.words.slice(0, 2)
        other!.words = isAtStart ? words + other!.words : other!.words + words
        const outline = (all: typeof before) => all.map(({ type, words }) => `${type} ${words}`).join('\n')
        return outline(blocks()) === outline(before) ? [] : [{ text, line, other, written: window.written }]
      }),
    writtenTexts(4),
  )
  expect(faults).toEqual([])
})

test.each([
  [undefined, '| Shot | Who | Where |\n| --- | --- | --- |\n| 1 | Anna | Sea |'],
  [
    '*at* dusk',
    '| Shot      | Who       | Where |\n| --------- | --------- | ----- |\n| *at* dusk | *at* dusk | Sea   |',
  ],
  [
    'at\n\ndusk',
    '| Shot       | Who        | Where |\n| ---------- | ---------- | ----- |\n| at<br>dusk | at<br>dusk | Sea   |',
  ],
  [
    '2\tFox\n3\tOwl',
    '| Shot | Who | Where |\n| ---- | --- | ----- |\n| 2    | Fox | Sea   |\n| 3    | Owl |       |',
  ],
])(
  'cells that are cut and pasted at once are where they were, and %j fills those that are selected',
  async (words, table) => {
    const became = await page.evaluate(words => {
      const { editor } = window.edit('| Shot | Who | Where |\n| --- | --- | --- |\n| 1 | Anna | Sea |')
      const cells: number[] = []
      editor.state.doc.descendants((node, at) => void (node.type.name === 'tableCell' && cells.push(at)))
      editor.commands.setCellSelection({ anchorCell: cells[0]!, headCell: cells[1]! })
      const clipboardData = new DataTransfer()
      if (words) clipboardData.setData('text/plain', words)
      for (const type of words ? ['paste'] : ['cut', 'paste'])
        editor.view.dom.dispatchEvent(new ClipboardEvent(type, { clipboardData, cancelable: true }))
      return window.written
    }, words)
    expect(became).toBe(table)
  },
)

test('code that is cut together with the text below it and pasted at once is where it was', async () => {
  const text = '```js\nrun()\n```\n\nRain\n\nSnow'
  const became = await page.evaluate(text => {
    const { editor } = window.edit(text)
    editor.commands.setTextSelection({ from: 1, to: 12 })
    const clipboardData = new DataTransfer()
    for (const type of ['cut', 'paste'])
      editor.view.dom.dispatchEvent(new ClipboardEvent(type, { clipboardData, cancelable: true }))
    return window.written
  }, text)
  expect(became).toBe(text)
})

test('what is copied into another folder still leads to its files', async () => {
  const texts = await page.evaluate(() => {
    const text = '[plan](b.md#part) ![still](../img/x.png) [web](https://example.com)\n\n[ref]: ../c.md'
    const clipboardData = new DataTransfer()
    const { editor } = window.edit(text, 'notes/a.md')
    editor.commands.selectAll()
    editor.view.dom.dispatchEvent(new ClipboardEvent('copy', { clipboardData, cancelable: true }))
    const paste = (path: string) => {
      const { dom } = window.edit('', path).editor.view
      dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
      return window.written
    }
    const texts = [paste('notes/b.md'), paste('assets/n1/content.md')]
    const words = clipboardData.getData('text/plain')
    clipboardData.clearData('text/html')
    return [...texts, paste('assets/n1/content.md'), words]
  })
  const written = '[plan](b.md#part) ![still](../img/x.png) [web](https://example.com)\n\n[ref]: ../c.md'
  const moved =
    '[plan](../../notes/b.md#part) ![still](../../img/x.png) [web](https://example.com)\n\n[ref]: ../../c.md'
  expect(texts).toEqual([written, moved, moved, written])
})
