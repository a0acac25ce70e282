import { translate } from '#runtime-core/translation'
import type { MenuGroup, MenuItem, MenuRole, ShellWindow } from '#shell/shell'

export type ApplicationMenuActions = {
  openData(): void
  /** The window that has the focus, if any. */
  reload(window: ShellWindow | null): void
}

/** The menu bar in the current language. */
export function applicationMenu(platform: NodeJS.Platform, actions: ApplicationMenuActions): MenuGroup[] {
  const group = (label: string, items: MenuItem[]) => ({ label: translate(label), items })
  const standard = (role: MenuRole, label: string) => ({ role, label: translate(label) })
  const appItems = [
    standard('about', '关于Quorvex'),
    standard('hide', '隐藏Quorvex'),
    standard('hideOthers', '隐藏其他应用'),
    standard('quit', '退出Quorvex'),
  ]
  return [
    ...(platform === 'darwin' ? [group('Quorvex', appItems)] : []),
    group('文件', [{ label: translate('打开项目文件夹'), run: actions.openData }]),
    group('编辑', [
      standard('undo', '撤销'),
      standard('redo', '重做'),
      standard('cut', '剪切'),
      standard('copy', '复制'),
      standard('paste', '粘贴'),
      standard('selectAll', '全选'),
    ]),
    group('视图', [
      { label: translate('重新加载'), shortcut: 'CommandOrControl+R', run: actions.reload },
      standard('fullscreen', '切换全屏'),
    ]),
  ]
}
