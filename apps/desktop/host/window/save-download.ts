import { DISK_FULL, isDiskFull } from '#runtime-core/disk-trouble'
import { t, translate } from '#runtime-core/translation'
import type { Download, Shell, ShellWindow } from '#shell/shell'

/** The user chooses where a download goes, and hears when it doesn't get there. */
export async function saveDownload(shell: Shell, parent: ShellWindow, { name, saveTo }: Download) {
  const report = (advice: string) => shell.showError(t`无法保存 ${name}`, advice)
  if (!saveTo) return report(translate('下载未完成，请重试。'))
  try {
    const target = await shell.pickSavePath({ folder: shell.paths.downloads, name, parent })
    if (target) await saveTo(target)
  } catch (error) {
    await report(translate(isDiskFull(error) ? DISK_FULL : '请选择其他位置后重试。'))
  }
}
