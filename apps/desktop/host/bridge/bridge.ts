import { bridgeChannels, type BridgeRequests } from '#contracts/desktop/bridge'
import { failure } from '#contracts/errors'
import type { BridgeSender, ShellPage } from '#shell/shell'

/** A handler for each request. What the page sends is checked here, not believed: arguments arrive as `unknown`. */
export type BridgeHandlers = {
  [Name in keyof BridgeRequests]: (
    ...args: Unknowns<Parameters<BridgeRequests[Name]>>
  ) => ReturnType<BridgeRequests[Name]> | Promise<ReturnType<BridgeRequests[Name]>>
}

type Unknowns<Arguments extends unknown[]> = { [Index in keyof Arguments]: unknown }

const memberOfChannel = new Map(
  Object.entries(bridgeChannels).map(([name, channel]) => [channel, name as keyof BridgeRequests]),
)

/** Answers the page's requests, and only those of its main frame while that shows the app itself. */
export function answerBridge(page: ShellPage, origin: string, handlers: BridgeHandlers) {
  page.handle((sender, channel, args) => {
    const name = memberOfChannel.get(channel as (typeof bridgeChannels)[keyof BridgeRequests])
    if (!name || !isOwnPage(sender, origin)) throw failure('调用来源无效', 403)
    return (handlers[name] as (...args: unknown[]) => unknown)(...args)
  })
}

function isOwnPage({ mainFrame, url }: BridgeSender, origin: string) {
  return mainFrame && URL.parse(url)?.origin === origin
}
