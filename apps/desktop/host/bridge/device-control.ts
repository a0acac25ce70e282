import type { ComputerStatus } from '#contracts/desktop/bridge'
import { failure } from '#contracts/errors'
import type { DesktopRuntime } from '#runtime/index'
import { translate } from '#runtime-core/translation'
import type { Shell, ShellWindow } from '#shell/shell'

/** Lets the signed-in user decide whether agents may use this device, and where they work. */
export function createDeviceControlConsent(shell: Shell, window: ShellWindow, runtime: DesktopRuntime) {
  const { cloud, computer } = runtime
  let enabling: Promise<ComputerStatus> | null = null

  function signedInAccount() {
    if (!cloud.account) throw failure('请先登录。', 401)
    return cloud.account
  }

  async function askToEnable() {
    const account = signedInAccount()
    const status = computer.status()
    if (status.enabled) return status
    const answer = await shell.ask({
      parent: window,
      title: translate('开启此设备操作'),
      message: translate('允许 Agent 帮你操作此设备？'),
      detail: [
        translate(
          '开启后，当前账号的 Agent 可以按你的要求读取、创建和修改此设备上的文件，运行命令，并使用已安装的软件。任务需要的文件内容会发送给模型处理。授权持续有效，可随时在“设置 → 此设备操作”关闭。访问范围受系统权限限制。',
        ),
        translate('连接到Quorvex的外部 Agent 也会得到这些权限，包括以前为操作画布而连接的。'),
      ].join('\n\n'),
      buttons: [translate('暂不开启'), translate('允许并开启')],
      defaultButton: 0,
    })
    return answer === 1 ? computer.grant(account) : status
  }

  return {
    /** Two quick clicks show one question. */
    enable() {
      enabling ??= askToEnable().finally(() => {
        enabling = null
      })
      return enabling
    },

    async chooseDirectory() {
      const account = signedInAccount()
      const status = computer.status()
      const title = translate('选择默认工作文件夹')
      const folder = await shell.pickFolder({ title, start: status.directory, parent: window })
      return folder ? computer.setDirectory(folder, account) : status
    },
  }
}
