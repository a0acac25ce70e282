import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { requestJson } from '#renderer/requests'

/** A place on the user's device that is no project file, such as an agent's working folder. */
export type DevicePath = { path: string; missing: boolean }

export const locateDevicePath = (path: string) => ask(path, 'locate')

/** Shows it in the system's file manager; true when it is gone, and its nearest folder was shown. */
export const revealDevicePath = async (path: string) => (await ask(path, 'reveal')).missing

async function ask(path: string, action: 'locate' | 'reveal'): Promise<DevicePath> {
  const reply = await requestJson('/api/desktop/device-path', {
    method: 'POST',
    body: JSON.stringify({ path, action }),
    failed: () => msg`无法定位文件`,
  })
  if (typeof reply.path !== 'string' || !reply.path) throw failure('无法定位文件', 502)
  return { path: reply.path, missing: reply.missing === true }
}
