/*
 * Carries JSON messages between a page and the shell. Outgoing requests and notices go through the
 * browser's binding; the shell answers by calling a receiver on the global object, which settles
 * the waiting request, calls a channel's listeners or shows a menu. Requests and replies are
 * matched by id, while notices carry none and get no answer. openChannel is put into the page as
 * source text, so its body can't use anything from this module's scope.
 */
import type { PageTransport } from '#shell/shell'

/** Names that tie a page to the shell. Only the page's first script and the shell know `key`. */
export type ChannelSetup = { binding: string; receiver: string; key: string }

/** What the shell's own scripts in the page report. */
export type PageNotices = {
  leave: [url: string]
  focus: []
  resize: []
  title: [title: string]
  shortcut: [accelerator: string]
  contextMenu: [target: { mediaUrl: string; x: number; y: number }]
  menuChoice: [index: number]
}

export type FromPage =
  { id: number; channel: string; args: unknown[] } | { notice: keyof PageNotices; args: unknown[] }

export type ToPage =
  | { id: number; result?: unknown; error?: string }
  | { channel: string; args: unknown[] }
  | { menu: string[]; x: number; y: number }

export type PageChannel = {
  transport: PageTransport
  notify<Name extends keyof PageNotices>(notice: Name, ...args: PageNotices[Name]): void
  onMenu(show: (labels: string[], at: { x: number; y: number }) => void): void
}

/**
 * Runs in every frame before the page's own code: takes the browser's binding away from the page and keeps it for
 * the scripts that are given the channel.
 */
export function openChannel({ binding, receiver, key }: ChannelSetup): PageChannel {
  const global = globalThis as unknown as Record<string, unknown>
  // The binding has to be read before the delete, since this closure then holds the only reference
  // made here.
  const post = global[binding] as (text: string) => void
  delete global[binding]

  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  const listeners = new Map<string, Array<(...args: unknown[]) => void>>()
  let showMenu: Parameters<PageChannel['onMenu']>[0] = () => {}
  let lastId = 0

  // Bytes are wrapped as { $bytes: base64 }, because plain JSON would turn a Uint8Array into an
  // object with one key per byte.
  const send = (message: FromPage) =>
    post(
      JSON.stringify(message, (_name, value) =>
        value instanceof Uint8Array
          ? { $bytes: (value as unknown as { toBase64(): string }).toBase64() }
          : value,
      ),
    )

  function receive(givenKey: string, message: ToPage) {
    // The receiver stays reachable as a global, so calls without the right key are ignored.
    if (givenKey !== key) return
    if ('menu' in message) showMenu(message.menu, message)
    else if ('channel' in message) {
      for (const listener of listeners.get(message.channel) ?? []) listener(...message.args)
    } else {
      const call = waiting.get(message.id)
      // Removed before it settles, so a second reply with the same id finds no call and does
      // nothing.
      waiting.delete(message.id)
      if (message.error === undefined) call?.resolve(message.result)
      else call?.reject(new Error(message.error))
    }
  }
  // Defined this way, the property can't be overwritten, deleted or enumerated.
  Object.defineProperty(global, receiver, { value: receive })

  return {
    transport: Object.freeze({
      request(channel: string, ...args: unknown[]) {
        const call = Promise.withResolvers<unknown>()
        // Registered before sending, so that the reply finds it; the first id is 1.
        waiting.set(++lastId, call)
        send({ id: lastId, channel, args })
        return call.promise
      },
      on(channel: string, listener: (...args: unknown[]) => void) {
        // A new array each time, so a listener added during a dispatch first hears the next
        // message.
        listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
      },
      publish(name: string, members: object) {
        Object.defineProperty(global, name, { value: Object.freeze(members), enumerable: true })
      },
    }),
    notify: (notice, ...args) => send({ notice, args }),
    onMenu(show) {
      showMenu = show
    },
  }
}
