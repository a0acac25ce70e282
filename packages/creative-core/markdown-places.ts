import { parse, postprocess, preprocess } from 'micromark'
import { decodeString } from 'micromark-util-decode-string'
import { htmlTargets } from './html-targets.ts'
import { unquotedHtml } from './unquoted-html.ts'

/** An address, decoded, and where its source text stands. */
export type MarkdownPlace = { url: string; start: number; end: number; html: boolean }

/**
 * The addresses that follow a moved file, in the order of the text: those of links, images and labels, and in HTML
 * those of `a` and `img`. Slower than `markdownAddresses`, which knows no places.
 */
export function markdownPlaces(text: string): MarkdownPlace[] {
  if (!/\](\(|:)|<[a-z]/i.test(text)) return []
  const document = parse({ extensions: [unquotedHtml] }).document()
  const events = postprocess(document.write(preprocess()(text, undefined, true)))
  const places: MarkdownPlace[] = []
  let html = { start: 0, text: '' }
  for (const [phase, token] of events) {
    const [start, end] = [token.start.offset, token.end.offset]
    const source = text.slice(start, end)
    switch (`${phase} ${token.type}`) {
      case 'enter resourceDestinationString':
      case 'enter definitionDestinationString':
        places.push({ url: decodeString(source), start, end, html: false })
        break
      case 'enter htmlFlow':
      case 'enter htmlText':
        html = { start, text: '' }
        break
      // In quotes and lists each line has a prefix; blanks in its place keep the offsets.
      case 'enter htmlFlowData':
      case 'enter htmlTextData':
        html.text = html.text.padEnd(start - html.start) + source
        break
      case 'exit htmlFlow':
      case 'exit htmlText':
        places.push(...htmlPlaces(html))
    }
  }
  return places
}

function htmlPlaces({ start, text }: { start: number; text: string }): MarkdownPlace[] {
  return htmlTargets(text)
    .filter(({ tag, attribute }) => tag === 'a' || (tag === 'img' && attribute === 'src'))
    .map(target => ({ url: target.url, start: start + target.start, end: start + target.end, html: true }))
}
