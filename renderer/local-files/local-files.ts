import { msg } from '#contracts/i18n/message'
import type { WorkspaceFileReference } from '#renderer/files'
import { requestJson } from '#renderer/requests'

/** Where a file lies on this device. */
export type LocalFile = {
  path: string
  /** The path as people read it. */
  display: string
  /** The path leads to a copy: the file itself has no name of its own on the disk. */
  copy: boolean
}

export const isDesktopApp = () => Boolean(window.quorDesktop)

/** What the system calls showing a file in its folder; a text for `translateUi`. */
export function revealLabel() {
  if (window.quorDesktop?.platform === 'darwin') return '在访达中显示'
  return window.quorDesktop?.platform === 'win32' ? '在文件资源管理器中显示' : '打开所在文件夹'
}

/** What the system calls its trash; a text for `translateUi`. */
export const trashName = () => (/Macintosh/.test(navigator.userAgent) ? '废纸篓' : '回收站')

/** `prepare` makes a copy for others to open where the file has no name of its own. */
export async function resolveLocalPath(file: WorkspaceFileReference, prepare = false): Promise<LocalFile> {
  const { path, display, copy } = await ask('local-path', { ...file, prepare })
  return { path: String(path), display: String(display || path), copy: copy === true }
}

export const revealLocalPath = (file: WorkspaceFileReference) => ask('reveal', file)

export async function copyLocalPath(file: WorkspaceFileReference) {
  const { path } = await resolveLocalPath(file, true)
  await window.quorDesktop!.writeClipboardText(path)
}

const ask = (action: string, body: object) =>
  requestJson(`/api/desktop/${action}`, {
    method: 'POST',
    body: JSON.stringify(body),
    failed: () => msg`无法定位文件`,
  })
