const LONGEST_TITLE = 40

/** A short first line above a text is its title, also as a heading, in bold or in italics. A rule is none. */
export function titleLine(markdown: string) {
  const [first = '', ...others] = markdown.trim().split('\n')
  const title = first.replace(/^#{1,6}\s+|\*+/g, '').trim()
  return others.length && title.length <= LONGEST_TITLE && /[\p{L}\p{N}]/u.test(title) ? title : ''
}
