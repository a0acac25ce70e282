import { desktopBuild } from './release-order.ts'

export type ReleaseFile = {
  url: string
  /** In Base64. */ sha512?: string
  /** In bytes. */ size: number | null
}
export type ReleaseDescription = { version: string | null; build: number; files: ReleaseFile[] }

/** Reads the few lines of a feed's description that the app needs. The packager writes it, as a plain kind of YAML. */
export function parseReleaseDescription(text: string): ReleaseDescription {
  const release: ReleaseDescription = { version: null, build: 0, files: [] }
  let file: ReleaseFile | undefined
  for (const line of text.split(/\r?\n/)) {
    if (/^\s*(#|$)/.test(line)) continue
    const [, url] = /^\s*-\s*url\s*:(.*)$/.exec(line) ?? []
    const [, indent, key, rest = ''] = /^(\s*)([a-z][\w-]*)\s*:(.*)$/i.exec(line) ?? []
    const value = unquoteFeedValue(url ?? rest)
    if (url !== undefined) release.files.push((file = { url: value, size: null }))
    else if (key && indent) {
      if (file && key === 'sha512') file.sha512 = value
      if (file && key === 'size') file.size = Number(value) || null
    } else {
      file = undefined
      if (key === 'version') release.version = value || null
      if (key === 'build') release.build = desktopBuild(value)
    }
  }
  return release
}

const unquoteFeedValue = (value: string) => value.trim().replace(/^["']/, '').replace(/["']$/, '')

/** The archive that can take the place of an installed app. */
export const pickUpdateZip = (files: ReleaseFile[], arch: string) =>
  files.find(file => file.sha512 && endsIn(file, `-${arch}.zip`))

/** Where users get the release for themselves: its disk image, its archive, or else the feed's folder. */
export function manualDownloadUrl(files: ReleaseFile[], arch: string, feed: string) {
  const file = ['dmg', 'zip'].map(type => files.find(each => endsIn(each, `-${arch}.${type}`))).find(Boolean)
  return (file && URL.parse(file.url, feed)?.href) || feed
}

/** A whole record of a Windows installer, which users can fetch and run themselves. */
export const pickWindowsInstaller = (files: ReleaseFile[]) =>
  files.find(
    file =>
      endsIn(file, '-Windows-x64.exe') &&
      /^[a-z\d+/]{86}==$/i.test(file.sha512 ?? '') &&
      Number(file.size) > 0,
  )

const endsIn = ({ url }: ReleaseFile, end: string) =>
  url.replace(/\?.*/s, '').toLowerCase().endsWith(end.toLowerCase())
