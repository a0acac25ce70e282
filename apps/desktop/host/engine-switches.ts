/** The engine keeps no passwords and forms, and a bounded cache. */
const everywhere = {
  'disable-features':
    'PasswordManager,PasswordLeakDetection,AutofillServerCommunication,AutofillEnableAccountWalletStorage',
  'disable-save-password-bubble': true,
  'disk-cache-size': String(256 * 1024 * 1024),
} as const
/** On Windows the whole window is painted anew, never a part of it. */
const onWindows = { 'disable-partial-raster': true, 'ui-disable-partial-swap': true } as const

export const engineSwitches = (platform: NodeJS.Platform): Record<string, string | true> => ({
  ...everywhere,
  ...(platform === 'win32' && onWindows),
})
