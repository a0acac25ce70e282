/*
 * Gives each agent conversation its own browser session and runs its actions there, one after
 * another. `execute` checks the request, finds or opens the owner's session, then puts the action
 * in the session's queue under one time limit. `owners` leads from a conversation to its session,
 * which may still be opening; `sessions` finds one by id once it exists, also for those who watch.
 * A closing session leaves both maps at once, while `changing` keeps its ending until the browser
 * is gone, so that `closeAll` can wait for it.
 */
import { resolve } from 'node:path'
import { parseRequest } from '#adapters/device/parse-request'
import type { ToolContentPart } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'
import { runAction } from './agent-actions.ts'
import { browserActionSchema, browserConfigSchema, browserInputSchema } from './browser-protocol.ts'
import { BrowserSession } from './browser-session.ts'
import { findBrowser } from './find-browser.ts'
import { launchBrowser } from './launch-browser.ts'
import type { BrowserListener } from './live-view.ts'
import { isTimeout, TIME_LIMIT_MS } from './time-limit.ts'
import { applyUserInput } from './user-input.ts'

export type BrowserRuntime = ReturnType<typeof createBrowserRuntime>

type Opening = {
  directory: string
  owner: string
  executablePath: string
  visible: boolean
  signal: AbortSignal
}

/** The agents' browsers: at most one session for each owner, which is a conversation in a working directory. */
export function createBrowserRuntime() {
  const sessions = new Map<string, BrowserSession>()
  /** Entered at once, so that an owner's second call waits for the browser that its first one starts. */
  const owners = new Map<string, Promise<BrowserSession>>()
  /** Browsers that are starting or ending. */
  const changing = new Set<Promise<unknown>>()
  const closing = new AbortController()

  function track(change: Promise<unknown>) {
    const forget = () => changing.delete(change)
    changing.add(change)
    change.then(forget, forget)
  }

  function open({ executablePath, signal, ...options }: Opening) {
    // Only if the entry is still this opening; a newer browser of the same owner must stay.
    const disown = () => owners.get(options.owner) === opening && owners.delete(options.owner)

    async function start() {
      const starting = AbortSignal.any([signal, closing.signal])
      const launched = await launchBrowser(await findBrowser(executablePath), options.visible, starting)
      const session = new BrowserSession(launched, {
        ...options,
        // Called as the closing starts, so the owner can open anew without waiting for the old
        // browser to end.
        onClose(ended) {
          sessions.delete(session.id)
          disown()
          track(ended)
        },
      })
      // Entered before the first tab opens, so that `closeAll` finds the session in that time too.
      sessions.set(session.id, session)
      try {
        await session.openTab()
        // the browser's own first window isn't part of the session, and would only stand beside it
        for (const page of await launched.browser.defaultBrowserContext().pages()) await page.close()
        starting.throwIfAborted()
        return session
      } catch (error) {
        await session.close()
        // An abort explains the failure better than the error it caused in the browser.
        starting.throwIfAborted()
        throw error
      }
    }

    const opening = start()
    owners.set(options.owner, opening)
    // The tracked promise doesn't reject; the caller gets the error from `opening` itself.
    track(opening.catch(disown))
    return opening
  }

  /** Closes a session, as soon as there is one. */
  async function abandon(owner: string, opening: Promise<BrowserSession> | undefined) {
    if (owners.get(owner) === opening) owners.delete(owner)
    await opening?.then(
      session => session.close(),
      () => {}, // it never opened
    )
  }

  // Async, so that a refusal comes as a rejected promise, like an opening that fails, and
  // `execute` can treat both alike.
  async function ownedSession(owner: string, id: string) {
    const session = sessions.get(id)
    if (session?.owner !== owner) throw failure('浏览器会话不存在，或不属于当前 Agent 对话')
    return session
  }

  function sessionIn(directory: string, id: string) {
    const session = sessions.get(id)
    return session?.directory === resolve(directory) ? session : undefined
  }

  function watchedSession(directory: string, id: string) {
    const session = sessionIn(directory, id)
    if (!session) throw failure('浏览器会话不存在或已关闭', 404)
    return session
  }

  return {
    /** Runs one action of an agent. One that is cut short takes its session with it, so that nothing goes on unseen. */
    async execute(
      directory: string,
      scope: string,
      request: unknown,
      configuration: unknown = {},
      callerSignal?: AbortSignal,
      onProgress?: (update: { content: ToolContentPart[]; details: object }) => void,
    ) {
      const action = parseRequest(browserActionSchema, request)
      const { executablePath } = parseRequest(browserConfigSchema, configuration)
      closing.signal.throwIfAborted()
      if (!scope) throw failure('浏览器操作缺少 Agent 会话身份')
      callerSignal?.throwIfAborted()

      const owner = ownerKey(directory, scope)
      // One limit for the whole call: starting the browser, waiting for a turn and the action.
      const timer = AbortSignal.timeout(TIME_LIMIT_MS)
      const signal = callerSignal ? AbortSignal.any([callerSignal, timer]) : timer
      const visible = action.action === 'open' ? action.visible : undefined
      const known = action.browserSessionId ? ownedSession(owner, action.browserSessionId) : owners.get(owner)
      if (!known && action.action !== 'open') throw failure('请先调用 open 打开浏览器')
      // Nothing is awaited between the look into `owners` and the entry that `open` makes, so two
      // calls at once can't start two browsers.
      const opening =
        known ?? open({ directory: resolve(directory), owner, executablePath, visible: !!visible, signal })

      // A call that starts the browser is under way from the beginning; one that joins is so only
      // from its turn. That decides below whether a cut also closes the session.
      let underWay = !known
      try {
        const session = await untilAborted(opening, signal)
        if (visible !== undefined && visible !== session.state.visible)
          throw failure(
            '当前浏览器会话的显示模式不同。切换模式须先 close，再 open；新会话不会继承当前登录态、表单或标签页，请先确认任务是否需要重新打开。',
          )
        const turn = session.enqueue(async () => {
          // `untilAborted` may have given up on this turn while it was still queued; it then ends
          // here without touching the page.
          signal.throwIfAborted()
          underWay = true
          const details = { action: action.action, message: '浏览器正在执行操作' }
          onProgress?.({ content: [{ type: 'text', text: JSON.stringify(details) }], details })
          return runAction(session, action, signal)
        })
        return await untilAborted(turn, signal)
      } catch (cause) {
        // Ordinary failures, such as a stale ref, pass through and leave the session open.
        if (!timer.aborted && !callerSignal?.aborted && !isTimeout(cause)) throw cause
        if (underWay) await abandon(owner, opening)
        // The caller's own reason comes before the timeout messages.
        callerSignal?.throwIfAborted()
        throw underWay
          ? failure('浏览器操作超时，已关闭当前浏览器会话，避免操作继续执行', 504, { cause })
          : failure('浏览器操作等待超时，本次操作尚未执行', 504)
      }
    },

    /** Whoever shows a session asks this first: the three below check only the working directory. */
    hasOwner: (directory: string, scope: string, id: string) =>
      sessions.get(id)?.owner === ownerKey(directory, scope),
    getSession: (directory: string, id: string) => sessionIn(directory, id)?.state,
    subscribe: (directory: string, id: string, listener: BrowserListener) =>
      watchedSession(directory, id).view.subscribe(listener),
    async input(directory: string, id: string, tabId: string, event: unknown, signal?: AbortSignal) {
      const input = parseRequest(browserInputSchema, event)
      closing.signal.throwIfAborted()
      return applyUserInput(watchedSession(directory, id), tabId, input, signal)
    },

    closeOwner(directory: string, scope: string) {
      const owner = ownerKey(directory, scope)
      return abandon(owner, owners.get(owner))
    },

    /** For good: later work is refused. */
    async closeAll() {
      // Comes first: it stops browsers that are starting and refuses new calls.
      closing.abort(failure('浏览器运行时正在关闭', 409))
      for (const session of sessions.values()) void session.close()
      // Repeats, because a session that closes while this waits adds its own ending to the set.
      while (changing.size) await Promise.allSettled(changing)
    },
  }
}

/**
 * JSON keeps the two parts apart whatever characters they contain, as in `["/work","ann"]`;
 * resolving lets two spellings of one directory meet.
 */
const ownerKey = (directory: string, scope: string) => JSON.stringify([resolve(directory), scope])
