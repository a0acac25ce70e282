import { randomUUID } from 'node:crypto'
import { Script } from 'node:vm'
import type { CDPSession } from 'puppeteer-core'
import { messageOf } from '#contracts/errors'
import type { ShellPage, WindowOptions } from '#shell/shell'
import type { FromPage, PageNotices, ToPage } from './page/channel.ts'
import { firstScript } from './page/first-script.ts'

export type PageBridge = {
  handle: ShellPage['handle']
  /** Throws when the page has no document that could listen. */
  tell(message: ToPage): void
}

type Notices = { [Name in keyof PageNotices]: (...args: PageNotices[Name]) => void }
/** A document's world of scripts, as the browser names it. */
type ScriptContext = { id: number; origin: string; mainFrame: boolean }

/** Ties the documents of a page to the app, from the next one on. */
export async function connectBridge(
  session: CDPSession,
  mainFrameId: string,
  script: WindowOptions['bridge'],
  notices: Notices,
): Promise<PageBridge> {
  const names = { binding: `_${randomUUID()}`, receiver: `_${randomUUID()}`, key: randomUUID() }
  const source = firstScript(names, script)
  new Script(source) // a bridge that is no expression would silently leave the page without any of it
  const contexts = new Map<number, ScriptContext>()
  let answer: Parameters<ShellPage['handle']>[0] = () => {
    throw new Error('Nobody answers this page yet.')
  }

  const tellContext = (executionContextId: number, message: ToPage) =>
    session
      .send('Runtime.callFunctionOn', {
        executionContextId,
        functionDeclaration: 'function (receiver, key, message) { this[receiver]?.(key, message) }',
        arguments: [{ value: names.receiver }, { value: names.key }, { value: message }],
      })
      .catch(() => {}) // the document left while it was being told

  async function answerRequest(from: ScriptContext, id: number, channel: string, args: unknown[]) {
    const sender = { mainFrame: from.mainFrame, url: from.origin }
    const reply = await (async () => answer(sender, channel, args))().then(
      (result: unknown) => ({ id, result }),
      (error: unknown) => ({ id, error: messageOf(error) }),
    )
    await tellContext(from.id, reply)
  }

  session.on('Runtime.executionContextCreated', ({ context }) => {
    const { isDefault, frameId } = context.auxData as { isDefault: boolean; frameId: string }
    const mainFrame = isDefault && frameId === mainFrameId
    // a document without an origin of its own must not look like one of the app's
    const origin = URL.canParse(context.origin) ? context.origin : 'about:blank'
    contexts.set(context.id, { id: context.id, origin, mainFrame })
  })
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    contexts.delete(executionContextId)
  })
  session.on('Runtime.executionContextsCleared', () => contexts.clear())
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    const from = contexts.get(executionContextId)
    if (name !== names.binding || !from) return
    const message = JSON.parse(payload, reviveBytes) as FromPage
    if ('channel' in message) void answerRequest(from, message.id, message.channel, message.args)
    else (notices[message.notice] as (...args: unknown[]) => void)?.(...message.args)
  })

  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: names.binding }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
  ])

  return {
    handle(handler) {
      answer = handler
    },
    tell(message) {
      const main = contexts.values().find(context => context.mainFrame)
      if (!main) throw new Error('The page is gone.')
      void tellContext(main.id, message)
    },
  }
}

function reviveBytes(_name: string, value: unknown) {
  const bytes = (value as { $bytes?: unknown } | null)?.$bytes
  return typeof bytes === 'string' ? new Uint8Array(Buffer.from(bytes, 'base64')) : value
}
