import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'

type Log = (line: string) => void

/** What a browser keeps of forms and passwords; the app has no use for any of it. */
const AUTOFILL_STORES = [
  'Web Data',
  'Web Data-journal',
  'Login Data',
  'Login Data-journal',
  'Login Data For Account',
  'Login Data For Account-journal',
  'AutofillStrikeDatabase',
]

/** Runs before the browser opens its profile. */
export function clearAutofillStores(userData: string, log: Log) {
  // the profile's folder depends on the shell
  const profiles = ['Default', 'quor-desktop'].map(name => join(userData, 'Partitions', name))
  const stores = profiles.flatMap(profile =>
    AUTOFILL_STORES.filter(name => existsSync(join(profile, name))).map(name => ({ name, profile })),
  )
  const deleted = stores.filter(({ name, profile }) =>
    remove(join(profile, name), reason => log(`桌面临时数据清理失败：${name}（${reason}）`)),
  )
  if (deleted.length) log(`已清理桌面分区内的自动填充与密码库：${deleted.map(({ name }) => name).join('、')}`)
}

/** Sign-ins of platforms that the app no longer has. */
export function clearRetiredPlatformLogins(userData: string, log: Log) {
  const partitions = join(userData, 'Partitions')
  const retired = listFolder(partitions).filter(name => /^quor-(doubao|dola)-[0-9a-f]{64}$/.test(name))
  const deleted = retired.filter(name =>
    remove(join(partitions, name), reason => log(`旧平台登录数据清理失败：${name}（${reason}）`)),
  )
  if (deleted.length) log(`已清除此设备上已下线平台的登录记录：${deleted.length} 个分区`)
}

function listFolder(folder: string) {
  try {
    return readdirSync(folder)
  } catch {
    return [] // never made
  }
}

function remove(path: string, onFailure: (reason: string) => void) {
  try {
    rmSync(path, { recursive: true, force: true })
    return true
  } catch (error) {
    onFailure((error as Error).message)
    return false
  }
}
