import { hasUrlScheme } from '#contracts/workspace/workspace-path'

/**
 * The project path that an address in a document means, undefined for web, mail and in-page links. Addresses that
 * lead out of the project fail.
 */
export function resolveMarkdownPath(address: string, documentPath = ''): string | undefined {
  if (/^(https?:|mailto:|#)/i.test(address)) return
  if (isAbsoluteAddress(address)) throw new Error('文件路径必须位于工作区内')
  const path = decodeURIComponent(address.replace(/[?#][^]*/, '')).replaceAll('\\', '/')
  if (!path || isAbsoluteAddress(path) || path.includes('\0')) throw new Error('文件路径无效')

  const folder = foldersOf(documentPath.replaceAll('\\', '/'))
  for (const segment of path.split('/')) {
    if (segment === '..') {
      if (folder.pop() === undefined) throw new Error('文件路径超出工作区')
    } else if (segment && segment !== '.') folder.push(segment)
  }
  return folder.join('/')
}

/** The same, and undefined also for addresses that lead out of the project. */
export function findMarkdownPath(address: string, documentPath: string) {
  try {
    return resolveMarkdownPath(address, documentPath)
  } catch {
    return
  }
}

/** The address by which a document names a project file, encoded so that it stays one word in any markup. */
export function relativeMarkdownPath(path: string, documentPath: string) {
  const folder = foldersOf(documentPath)
  const target = path.split('/')
  let common = 0
  while (common < target.length - 1 && folder[common] === target[common]) common++
  const names = target.slice(common)
  const ways = folder.slice(common).fill('..')
  if (!ways.length && hasUrlScheme(names[0]!)) ways.push('.') // else "a:b.md" would be an address of scheme "a"
  return [...ways, ...names.map(encodeAddressPart)].join('/')
}

/** As `encodeURIComponent`, and the characters that end an address in markdown. */
export function encodeAddressPart(text: string) {
  return encodeURIComponent(text.toWellFormed()).replace(
    /[!'()*]/g,
    character => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  )
}

/** Begins with a scheme, "/" or "\\": names no place relative to the document. */
export function isAbsoluteAddress(address: string) {
  return hasUrlScheme(address) || /^[\\/]/.test(address)
}

const foldersOf = (path: string) => path.split('/').slice(0, -1)
