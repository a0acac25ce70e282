import type { DesktopRuntime } from '#runtime/index'
import { translate } from '#runtime-core/translation'
import type { Shell, ShellPage } from '#shell/shell'

/** The project file that an address of the local server stands for. */
export function projectFileOfUrl(url: string, origin: string) {
  const parsed = URL.parse(url)
  if (parsed?.origin !== origin || parsed.pathname !== '/api/imagine/workspace/files') return
  const path = parsed.searchParams.get('path')
  if (path) return { path, project: parsed.searchParams.get('project') || 'default' }
}

/** Offers the file behind an image or video of the page in a context menu. */
export function offerProjectFileMenu(shell: Shell, page: ShellPage, runtime: DesktopRuntime) {
  page.on('contextMenu', ({ mediaUrl, x, y }) => {
    const file = projectFileOfUrl(mediaUrl, runtime.address)
    if (!file) return
    const withLocalFile = (act: (path: string) => unknown) => async () => {
      try {
        const { path } = await runtime.localFile(file.path, file.project)
        await act(path)
      } catch (error) {
        await shell.showError(translate('无法定位文件'), translate((error as Error).message ?? ''))
      }
    }
    const items = [
      { label: translate(revealLabel(shell.platform)), run: withLocalFile(path => shell.revealPath(path)) },
      { label: translate('复制文件路径'), run: withLocalFile(path => shell.clipboard.writeText(path)) },
    ]
    page.popupMenu(items, { x, y })
  })
}

function revealLabel(platform: NodeJS.Platform) {
  if (platform === 'darwin') return '在访达中显示'
  return platform === 'win32' ? '在文件资源管理器中显示' : '打开所在文件夹'
}
