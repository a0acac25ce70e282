import { deviceFilesApi } from '#contracts/api/device-files'
import { msg } from '#contracts/i18n/message'
import type { WorkspaceFileReference } from '#renderer/files'
import { onMac } from '#renderer/page'
import { ask } from '#renderer/requests'

const told = { failed: () => msg`无法定位文件` }

export const isDesktopApp = () => Boolean(window.quorDesktop)

/** What the system calls showing a file in its folder; a text for `translateUi`. */
export function revealLabel() {
  if (window.quorDesktop?.platform === 'darwin') return '在访达中显示'
  return window.quorDesktop?.platform === 'win32' ? '在文件资源管理器中显示' : '打开所在文件夹'
}

/** What the system calls its trash; a text for `translateUi`. */
export const trashName = () => (onMac ? '废纸篓' : '回收站')

/** `prepare` makes a copy for others to open where the file has no name of its own. */
export const resolveLocalPath = (file: WorkspaceFileReference, prepare = false) =>
  ask(deviceFilesApi.locate, { ...file, prepare }, told)

export const revealLocalPath = (file: WorkspaceFileReference) => ask(deviceFilesApi.reveal, file, told)

export async function copyLocalPath(file: WorkspaceFileReference) {
  const { path } = await resolveLocalPath(file, true)
  await window.quorDesktop!.writeClipboardText(path)
}
