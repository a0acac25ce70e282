import { ElMessage } from 'element-plus'
import { deviceFilesApi, type LocalFile } from '#contracts/api/device-files'
import { msg } from '#contracts/i18n/message'
import type { WorkspaceFileReference } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { onMac } from '#renderer/page'
import { ask } from '#renderer/requests'

/** To read it while another program comes to the front. */
const LONG_ENOUGH_MS = 8000

const told = { failed: () => msg`无法定位文件` }

export const isDesktopApp = () => Boolean(window.quorDesktop)

/** What the system calls showing a file in its folder; a text for `translateUi`. */
export function revealLabel() {
  if (window.quorDesktop?.platform === 'darwin') return '在访达中显示'
  return window.quorDesktop?.platform === 'win32' ? '在文件资源管理器中显示' : '打开所在文件夹'
}

/** What the system calls its trash; a text for `translateUi`. */
export const trashName = () => (onMac ? '废纸篓' : '回收站')

/** What the user gets of a canvas or a project that they put back from there. */
export const restoredNote = () =>
  translateUi('还原后得到的是文字、图片和视频等文件，画布或项目本身不能再打开。')

/** `prepare` makes a copy for others to open where the file has no name of its own. */
export const resolveLocalPath = (file: WorkspaceFileReference, prepare = false) =>
  ask(deviceFilesApi.locate, { ...file, prepare }, told)

export const revealLocalPath = async (file: WorkspaceFileReference) =>
  tellOfCopy(await ask(deviceFilesApi.reveal, file, told))

export async function copyLocalPath(file: WorkspaceFileReference) {
  const found = await resolveLocalPath(file, true)
  await window.quorDesktop!.writeClipboardText(found.path)
  tellOfCopy(found)
}

/** Before somebody edits it there, and looks for their work here. */
function tellOfCopy({ copy }: Pick<LocalFile, 'copy'>) {
  const message = translateUi('这是一份副本：在其他程序里对它的修改会保留，但不会回到项目中。')
  if (copy) ElMessage.info({ message, duration: LONG_ENOUGH_MS, grouping: true })
}
