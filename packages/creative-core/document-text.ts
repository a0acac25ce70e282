/**
 * Code, which is kept; a block of HTML, which ends at a blank line; or a tag within a line. There is none in
 * "if a<b then c>d": what follows a tag's name is an attribute with its value.
 */
const PIECES =
  /(^ {0,3}(`{3,}|~{3,})[^]*?(?:^ {0,3}\2|(?![^]))|`[^`\n]+`)|(^ {0,3}<(?:p|h[1-6]|div|table|ul|ol|pre|blockquote)[\s>][^]*?(?=\n\s*\n|(?![^])))|(<\/?(?:u|s|b|i|em|strong|mark|sub|sup|span|font)(?:\s[a-z-]+=[^<>]{0,1000})?>)/gim
const TABLE = /(<table\b[^]*?(?:<\/table\s*>|(?![^])))/i
const ROW = /<tr\b[^]*?(?=<tr\b|(?![^]))/gi
const CELL = /<t[hd]\b[^<>]{0,1000}>([^]*?)(?=<t[hd]\b|<\/tr\b|(?![^]))/gi
const TAG = /<(\/?)([a-z][a-z\d]*)\b[^<>]{0,1000}>/gi

/**
 * A document for those who only read it: models, the import of shots, small previews. Markdown can't say all that a
 * writer does, so centred or underlined paragraphs and some tables are kept as HTML. Here they are text again.
 */
export const documentText = (markdown: string) =>
  /<\/?[a-z]/i.test(markdown)
    ? markdown.replace(PIECES, (piece, code?: string, _fence?: string, block?: string) =>
        code ? piece : block ? blockText(block) : '',
      )
    : markdown

const blockText = (html: string) =>
  html
    .split(TABLE)
    .map((piece, index) => (index % 2 ? tableText(piece) : textIn(piece)))
    .filter(Boolean)
    .join('\n\n')

const textIn = (html: string) =>
  decoded(
    html
      .replaceAll('\n', ' ')
      .replace(TAG, (_, closes: string, name: string) => signOf(name.toLowerCase(), closes !== ''))
      .split('\n')
      .map(line => line.trim())
      .filter(Boolean)
      .join('\n'),
  )

function signOf(name: string, closes: boolean) {
  if (name === 'br') return '\n'
  if (/^(p|h[1-6]|div|li|ul|ol|pre|blockquote)$/.test(name))
    return closes ? '\n' : name === 'li' ? '\n- ' : name[0] === 'h' ? `${'#'.repeat(Number(name[1]))} ` : ''
  return ''
}

function tableText(table: string) {
  const rows = Array.from(table.matchAll(ROW), ([row]) =>
    Array.from(row.matchAll(CELL), ([, cell]) =>
      textIn(cell!).replaceAll('|', '\\|').replaceAll('\n', '<br>'),
    ),
  )
  const [first = []] = rows
  const rule = first.map(() => '---')
  return [first, rule, ...rows.slice(1)].map(cells => `| ${cells.join(' | ')} |`).join('\n')
}

const named: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }

const decoded = (text: string) =>
  text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]+));/gi, (written, decimal, hex, name) => {
    if (name) return named[name] ?? written
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16)
    return code <= 0x10ffff ? String.fromCodePoint(code) : written
  })
