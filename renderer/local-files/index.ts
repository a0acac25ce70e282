/** Where files lie on the user's device. */

export { locateDevicePath, revealDevicePath } from './device-paths.ts'
export {
  copyLocalPath,
  isDesktopApp,
  resolveLocalPath,
  restoredNote,
  revealLabel,
  revealLocalPath,
  trashName,
} from './local-files.ts'
