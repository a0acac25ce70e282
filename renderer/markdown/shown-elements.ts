/** Those that show all that is in them. Others, such as <title>, would hide it, and what follows as well. */
const SHOWN = new Set(
  [
    'a abbr address article aside b bdi bdo big blockquote br caption center cite code col colgroup dd del details dfn',
    'div dl dt em figcaption figure font footer h1 h2 h3 h4 h5 h6 header hr i img input ins kbd label li main mark nav',
    'ol p picture pre q rp rt ruby s samp section small source span strike strong sub summary sup table tbody td tfoot',
    'th thead time tr track tt u ul var wbr',
  ].flatMap(names => names.split(' ')),
)
/** With attributes, they play something. */
const PLAYER = /^<\/?(audio|video)(?!>)|^<\/(audio|video)/i

/** Writers put words such as <beat>, <SFX: rain> or <title> into angle brackets. As HTML, they would vanish. */
export function isBracketedWord(source: string) {
  const [, name, colon] = /^<\/?([a-z][\w-]*)(:?)/i.exec(source) ?? []
  return name !== undefined && (colon !== '' || !(SHOWN.has(name.toLowerCase()) || PLAYER.test(source)))
}
