import { EventEmitter } from 'node:events'
import type { PageEvents, ShellPage, ShellWindow } from '#shell/shell'

/** A window without a browser, for tests: raises what a test tells it to and notes what the host asks of it. */
export function fakeWindow() {
  const events = new EventEmitter()
  const log: string[] = []
  const sent: Array<{ channel: string; id: unknown }> = []
  let deaf = false

  const page = {
    crashed: false,
    on(event, listener) {
      events.on(event, listener)
      return () => events.off(event, listener)
    },
    send(channel, id) {
      if (deaf) throw new Error('The page is gone.')
      sent.push({ channel, id })
      log.push(channel)
    },
    reload: () => void log.push('reload'),
  } as Partial<ShellPage> as ShellPage

  const window = {
    page,
    destroyed: false,
    setEnabled: enabled => void log.push(enabled ? 'enable' : 'disable'),
    focus: () => void log.push('focus'),
    destroy() {
      log.push('destroy')
      window.destroyed = true
      raise('destroyed')
    },
  } as Partial<ShellWindow> as ShellWindow

  function raise<Name extends keyof PageEvents>(event: Name, ...args: PageEvents[Name]) {
    events.emit(event, ...args)
  }

  return {
    window,
    page,
    log,
    raise,
    /** The id of the newest request that the page was sent. */
    lastId: () => sent.at(-1)?.id,
    listeners: () => events.eventNames().reduce((sum, name) => sum + events.listenerCount(name), 0),
    deafen() {
      deaf = true
    },
  }
}
