/*
 * Checks the shortening for both platforms on any system, since the platform is passed in.
 */
import { expect, test } from 'vitest'
import { displayPath } from './display-path.ts'

const unix = { home: '/home/ann', appData: '/home/ann/.config' }
const windows = { home: 'C:\\Users\\ann', appData: 'C:\\Users\\ann\\AppData\\Roaming' }

// "/home/anna" only shares its first letters with the home folder, and "..data" is a name inside
// it, not a step up.
test.each([
  ['linux', unix, '/home/ann/.quorvex', '~/.quorvex'],
  ['linux', unix, '/home/ann', '~'],
  ['linux', unix, '/home/anna/data', '/home/anna/data'],
  ['linux', unix, '/home/ann/..data', '~/..data'],
  ['win32', windows, 'C:\\Users\\ann\\AppData\\Roaming\\x', '%APPDATA%\\x'],
  ['win32', windows, 'C:\\Users\\ann\\.quorvex', '%USERPROFILE%\\.quorvex'],
  ['win32', windows, 'D:\\data', 'D:\\data'],
] as const)('on %s %j shows %s as %s', (platform, folders, path, shown) => {
  expect(displayPath(path, folders, platform)).toBe(shown)
})
