import type { ContextBridge, IpcRenderer } from 'electron'
import type { PageTransport, WindowOptions } from '#shell/shell'

/** The one channel on which pages ask. */
export const ASK = 'quorvex'
/** A failure travels as a value: thrown over the channel, its text would be lost among Electron's own words. */
export type Reply = { result: unknown } | { error: string }

type Bridge = NonNullable<WindowOptions['bridge']>

/**
 * The source of a sandboxed page's first script: one CommonJS file, which runs in a context of its own beside the
 * page's.
 */
export const preloadSource = (bridge: Bridge) => `const { contextBridge, ipcRenderer } = require('electron');
(${bridge})((${openTransport})(contextBridge, ipcRenderer, ${JSON.stringify(ASK)}))
`

/** Runs in the page, as source text: it can use nothing but its arguments. */
function openTransport(contextBridge: ContextBridge, ipcRenderer: IpcRenderer, ask: string): PageTransport {
  return {
    async request(channel, ...args) {
      const reply: Reply = await ipcRenderer.invoke(ask, channel, args)
      if ('error' in reply) throw new Error(reply.error)
      return reply.result
    },
    on(channel, listener) {
      ipcRenderer.on(channel, (_event, ...args) => listener(...args))
    },
    publish(name, members) {
      contextBridge.exposeInMainWorld(name, members)
    },
  }
}
