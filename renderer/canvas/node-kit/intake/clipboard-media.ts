import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { generalSettings } from '#renderer/app-settings'
import { hasWords } from '#renderer/files'
import { formatShortcut, splitShortcutAlternatives } from '#renderer/shortcuts'

/** Media of the system's clipboard, where no paste event brings them. */
export async function readClipboardMediaFiles({ butNotOfWords = false } = {}): Promise<File[]> {
  const isPictureOfWords = (html?: string) => butNotOfWords && hasWords(html)
  if (window.quorDesktop) {
    const media = await window.quorDesktop.readClipboardMedia()
    return media
      .filter(({ html }) => !isPictureOfWords(html))
      .map(({ data, name, type }) => new File([bytesOf(data)], name, { type }))
  }
  const files: File[] = []
  for (const item of (await navigator.clipboard?.read?.()) ?? []) {
    const html = item.types.includes('text/html') ? await item.getType('text/html') : undefined
    if (isPictureOfWords(await html?.text())) continue
    for (const type of item.types.filter(each => /^(image|audio|video)\//.test(each))) {
      const extension = type.slice(type.indexOf('/') + 1).replace(/[^a-z\d]/gi, '') || 'bin'
      files.push(new File([await item.getType(type)], `pasted-media-${files.length}.${extension}`, { type }))
    }
  }
  return files
}

/** The keys for pasting bring what no button may read: copied files, and anything without the user's leave. */
export function unreadableClipboard() {
  const keys = generalSettings.value.canvasShortcuts.paste
  const own = splitShortcutAlternatives(keys).some(key => /^(Ctrl|Meta)\+KeyV$/.test(key))
  return own
    ? failure(msg`无法读取剪贴板，请在画布上按 ${formatShortcut(keys)} 粘贴`, 403)
    : failure('无法读取剪贴板，请允许浏览器访问剪贴板', 403)
}

const bytesOf = (base64: string) => Uint8Array.from(atob(base64), character => character.charCodeAt(0))
