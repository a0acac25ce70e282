const APP = /(?:quorvex|quorvex-desktop)(?:-dev)?\/(\d+\.\d+\.\d+)/i
const systems: Record<string, string> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' }

/** The app and the system it runs on, as far as the page can tell; "" for what it can't. */
export function thisDevice() {
  const platform: string = window.quorDesktop?.platform ?? ''
  return {
    appVersion: APP.exec(navigator.userAgent)?.[1] ?? '',
    platform,
    system: systems[platform] ?? platform,
  }
}
