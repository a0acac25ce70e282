import { deviceFilesApi } from '#contracts/api/device-files'
import { msg } from '#contracts/i18n/message'
import { ask } from '#renderer/requests'

const told = { failed: () => msg`无法定位文件` }

export const locateDevicePath = (path: string) =>
  ask(deviceFilesApi.devicePath, { path, action: 'locate' }, told)

/** Shows it in the system's file manager; true when it is gone, and its nearest folder was shown. */
export const revealDevicePath = async (path: string) =>
  (await ask(deviceFilesApi.devicePath, { path, action: 'reveal' }, told)).missing
