import {
  type BridgePushes,
  bridgeChannels,
  type QuorDesktop,
  type UpdateStatus,
} from '#contracts/desktop/bridge'
import type { PageTransport, Shell } from '#shell/shell'

/** The script that gives the page its `quorDesktop`, before the page's own code runs. */
export function pageBridge({
  platform,
  systemTitleBar,
}: Pick<Shell, 'platform' | 'systemTitleBar'>): (transport: PageTransport) => void {
  // a shell carries the function over as text, so its settings have to be part of that text
  const setup: PageBridgeSetup = { channels: bridgeChannels, platform, systemTitleBar }
  return new Function('transport', `(${installBridge})(transport, ${JSON.stringify(setup)})`) as ReturnType<
    typeof pageBridge
  >
}

type PageBridgeSetup = {
  channels: typeof bridgeChannels
  platform: NodeJS.Platform
  systemTitleBar: boolean
}

/** Runs in the page: it can use nothing but its arguments and the page's globals. */
function installBridge(transport: PageTransport, { channels, platform, systemTitleBar }: PageBridgeSetup) {
  const { saveReady, saveComplete, setLanguage, ...requests } = channels
  const saveHandlers = new Set<() => unknown>()
  const updateListeners = new Set<(status: UpdateStatus) => void>()
  let flushing: Promise<void> | null = null
  let pendingChange: string | null = null

  /** Tells the host something that it needn't answer; it may be gone already. */
  const report = (channel: string, ...args: unknown[]) => transport.request(channel, ...args).catch(() => {})
  const on = <Channel extends keyof BridgePushes>(
    channel: Channel,
    listener: (...args: BridgePushes[Channel]) => void,
  ) => transport.on(channel, listener as (...args: unknown[]) => void)

  async function saveAll() {
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur() // commits pending input
    const results = await Promise.allSettled([...saveHandlers].map(async handler => handler()))
    const failed = results.find(result => result.status === 'rejected')
    if (failed) throw new Error(failed.reason?.message || String(failed.reason || '工作区尚未保存'))
  }

  const requestMembers = Object.entries(requests).map(([name, channel]) => [
    name,
    (...args: unknown[]) => transport.request(channel, ...args),
  ])
  const members: QuorDesktop = {
    ...(Object.fromEntries(requestMembers) as QuorDesktop),
    platform,
    systemTitleBar,
    registerSaveHandler(handler) {
      if (typeof handler !== 'function') throw new Error('保存回调无效')
      saveHandlers.add(handler)
      return () => saveHandlers.delete(handler)
    },
    flushSave() {
      flushing ??= saveAll().finally(() => {
        flushing = null
      })
      return flushing
    },
    getSessionTransition: () => pendingChange,
    async completeSessionChange(id) {
      const matched = (await transport.request(requests.completeSessionChange, id)) === true
      if (matched && pendingChange === id) pendingChange = null
      return matched
    },
    onUpdateStatus(listener) {
      if (typeof listener !== 'function') return () => {}
      updateListeners.add(listener)
      return () => updateListeners.delete(listener)
    },
  }
  transport.publish('quorDesktop', members)

  on('desktop:save-before-close', async id => {
    // a save that runs may be that of a page which stays, and leaves out what ends only with the window
    await flushing?.catch(() => {})
    members.flushSave().then(
      () => report(saveComplete, id, true),
      (error: Error) => report(saveComplete, id, false, error.message),
    )
  })
  on('desktop:session-restored', id => {
    pendingChange = typeof id === 'string' ? id : null
    dispatchEvent(new Event('quor-desktop-session'))
  })
  on('desktop:mcp-enabled', () => {
    dispatchEvent(new CustomEvent('quor-mcp-settings-changed', { detail: { enabled: true } }))
  })
  on('desktop:update-status', status => {
    for (const listener of updateListeners) {
      try {
        listener(status)
      } catch (error) {
        reportError(error) // the others still want to know
      }
    }
  })

  function documentParsed() {
    const root = document.documentElement
    const reportLanguage = () => report(setLanguage, root.lang)
    void report(saveReady)
    void reportLanguage()
    new MutationObserver(reportLanguage).observe(root, { attributeFilter: ['lang'] })
  }
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', documentParsed)
  else documentParsed()
}
