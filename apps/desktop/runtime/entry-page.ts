import { hash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type DefaultTreeAdapterMap, parse } from 'parse5'

export type EntryPage = {
  /** Changes with the file. */
  identity: string
  body: Buffer
  /** Its content-security policy, which admits the file's own inline scripts by their digests. */
  policy: string
}

/** Answers the entry page for its path in the web root, and nothing for other paths. */
export function createDesktopEntryHtml(webRoot: string) {
  const file = join(webRoot, 'index.html')
  let cached: EntryPage | undefined

  return async (path: string): Promise<EntryPage | undefined> => {
    if (path !== file) return undefined
    const { dev, ino, size, mtimeMs, ctimeMs } = await stat(file)
    const identity = [dev, ino, size, mtimeMs, ctimeMs].join(':')
    if (cached?.identity !== identity) {
      const body = await readFile(file)
      cached = { identity, body, policy: contentPolicy(body.toString()) }
    }
    return cached
  }
}

function contentPolicy(html: string) {
  // the parser turns every line end into LF, and the browser hashes that form
  const digests = inlineScripts(parse(html)).map(text => `'sha256-${hash('sha256', text, 'base64')}'`)
  return [
    ["script-src 'self' blob:", ...new Set(digests)].join(' '),
    "style-src 'self' 'unsafe-inline'",
    "worker-src 'self' blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "frame-ancestors 'none'",
    "form-action 'self'",
  ].join('; ')
}

type HtmlNode = DefaultTreeAdapterMap['node']

function inlineScripts(node: HtmlNode): string[] {
  if (!('childNodes' in node)) return []
  if (node.nodeName !== 'script') return node.childNodes.flatMap(inlineScripts)
  if ('attrs' in node && node.attrs.some(attribute => attribute.name === 'src')) return []
  return [node.childNodes.map(child => ('value' in child ? child.value : '')).join('')]
}
