/*
 * Turns the bytes of a reply into text, with the declared content type deciding how the encoding
 * is found.
 */
import { MIMEType } from 'node:util'
import sniffEncoding from 'html-encoding-sniffer'
import { failure } from '#contracts/errors'

/** The text of a reply, in the encoding that a browser would take it to have. */
export function decodeWebText(bytes: Uint8Array, contentType: string) {
  const { essence, params } = parseType(contentType)
  const charset = params.get('charset') ?? undefined
  const xml = /^(text\/xml|application\/(.+\+)?xml)$/.test(essence)
  const hints = { xml, transportLayerEncodingLabel: charset, defaultEncoding: 'UTF-8' }
  // Only HTML and XML are searched for an encoding of their own; other text goes by its label.
  const encoding = xml || essence === 'text/html' ? sniffEncoding(bytes, hints) : charset || 'utf-8'
  try {
    // Throws on an unknown label, while malformed bytes merely become replacement characters.
    return new TextDecoder(encoding).decode(bytes)
  } catch (cause) {
    throw failure('网页字符编码不受支持', 422, { cause })
  }
}

function parseType(contentType: string) {
  try {
    return new MIMEType(contentType)
  } catch (cause) {
    throw failure('网页内容类型无效', 422, { cause })
  }
}
