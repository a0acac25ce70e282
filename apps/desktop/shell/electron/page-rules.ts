import type { BridgeSender, WindowOptions } from '#shell/shell'

// What a page may do, decided from what the engine reports.

type Frame = { url: string; parent: object | null }

/** A frame that has gone meanwhile speaks for nobody. */
export const senderOf = (frame: Frame | null): BridgeSender =>
  frame ? { mainFrame: frame.parent === null, url: frame.url } : { mainFrame: false, url: 'about:blank' }

export type PermissionRequest = {
  permission: string
  mainFrame: boolean
  requestingUrl: string
  pageUrl: string
}

/** Without `allowed` the page belongs to none of the app's windows. */
export function mayHave(
  { permission, mainFrame, requestingUrl, pageUrl }: PermissionRequest,
  allowed?: Pick<WindowOptions, 'origin' | 'permissions'>,
) {
  if (!allowed?.permissions?.some(name => name === permission)) return false
  return mainFrame && [requestingUrl, pageUrl].every(url => staysAt(url, allowed.origin))
}

/** Whether an address belongs to the server whose pages a window may show. */
export const staysAt = (url: string, origin: string) => URL.parse(url)?.origin === origin

/** Electron names itself and the app; pages see the browser and what the app calls itself. */
export const pageUserAgent = (engine: string, own: string) =>
  `${engine.replace(/(?<=\(KHTML, like Gecko\) ).*?(?=Chrome\/)/, '').replace(/ Electron\/\S+/, '')} ${own}`
