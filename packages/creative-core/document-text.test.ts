/*
 * Compares the plain reading of whole documents with exact strings, then feeds in long runs of
 * unfinished markup to see that reading still ends in reasonable time.
 */
import { expect, test } from 'vitest'
import { documentText } from './document-text.ts'

// Signs are decoded once only: `&amp;lt;` becomes `&lt;`, not `<`. Code keeps its escapes, and
// table cells keep `\|` and `<br>`, which would otherwise split a cell or a row. Merged cells
// leave empty ones, so a `colspan` of 2 gives `| a |  | b |`.
test.each([
  [
    '<p style="text-align: justify;">A boat <u>slowly</u> comes &amp; &lt;Mara&gt; waves</p>',
    'A boat slowly comes & <Mara> waves',
  ],
  ['<h2 style="text-align: center;">INT. HOUSE</h2>\n\n*x* < <mark>3</mark>', '## INT. HOUSE\n\n*x* < 3'],
  ['<ul><li><p>a</p></li><li><p>b&#10;c</p></li></ul>', '- a\n- b\n  c'],
  [
    'So:\n\n<table><colgroup><col></colgroup><tbody><tr><th><p>a | b</p></th><th>c</th></tr><tr><td><p>1</p><p>&amp;lt;</p></td><td></td></tr></tbody></table>\n\nEnd',
    'So:\n\n| a \\| b | c |\n| --- | --- |\n| 1<br>&lt; |  |\n\nEnd',
  ],
  [
    '```html\n<p>kept</p>\n\n<u>so</u>\n```\n\n`<u>` <u>under</u>',
    '```html\n<p>kept</p>\n\n<u>so</u>\n```\n\n`<u>` under',
  ],
  ['a < b, <3, <Mara>\n| x<br>y |', 'a < b, <3, <Mara>\n| x<br>y |'],
  [
    '1\\) 2\\~3 s &amp; \\[todo\\] &lt;beat&gt; &amp;lt; C:\\film\\a\\\n`a\\_b` ``c\\` d``',
    '1) 2~3 s & [todo] <beat> &lt; C:\\film\\a\n`a\\_b` ``c\\` d``',
  ],
  ['> - [ ] Anna\\.\n> 12. *b*\n\n    a\\.', '> - [ ] Anna.\n> 12. *b*\n\n    a\\.'],
  [
    '| a \\| b | \\*c |\n| --- | --- |\n| d<br>e | &amp; |',
    '| a \\| b | *c |\n| --- | --- |\n| d<br>e | & |',
  ],
  [
    '- x\n- <ol start="12"><li><p><a href="a b.md">c</a></p></li><li value="14"><p><input type="checkbox" checked="checked">d</p><ul><li>e</li></ul></li></ol>\n\n> <pre>f*\\.&#10;&#10;&#10;g</pre>',
    '- x\n- 12. [c](<a b.md>)\n  14. [x] d\n      - e\n\n> ```\n> f*\\.\n> \n> \n> g\n> ```',
  ],
  [
    '<table><tr><td colspan="2">a</td><td rowspan="2">b</td></tr><tr><td>c</td><td>d</td></tr></table>',
    '|  |  |  |\n| --- | --- | --- |\n| a |  | b |\n| c | d |  |',
  ],
  ['if a<b then c>d, <mark data-color="red" style="color: red">3</mark>', 'if a<b then c>d, 3'],
])('reads %j', (markdown, text) => {
  expect(documentText(markdown)).toBe(text)
})

// None of these pieces is ever closed, so a search that runs to the end from each of them would
// take quadratic time: `<table><tr` alone makes a million characters. No time is measured here;
// slowness shows through the test runner's limit.
test.each(['<p ', '<u ', '<table><tr', '`', '```\n', '<p>\n', '<td <td'])(
  'a stranger’s file holds nobody up: %j',
  piece => {
    const text = `End ${piece.repeat(100_000)}`
    // Only the beginning is compared, which leaves open what becomes of the broken rest.
    expect(documentText(text).slice(0, 3)).toBe('End')
    // The second half puts the same run behind an open `<p>` of its own paragraph, so that it is
    // also met inside block HTML.
    expect(documentText(`${text}\n\n<p>${text}`).slice(0, 3)).toBe('End')
  },
)
