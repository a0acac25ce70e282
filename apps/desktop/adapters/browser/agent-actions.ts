/*
 * Carries out one agent action on a session's current tab and packs the outcome as JSON text, with
 * the same data in `details`. `runAction` ends a `close` itself; for the rest it finds the tab,
 * hands over a scene and calls the entry of `actions` under the action's name. What that entry
 * returns is laid over the session state, refreshed just before, so the agent also sees where the
 * page has got to. Refs and tab ids are resolved by `locate` and `tabOf`, which throw on
 * strangers.
 */
import type { ToolContentPart } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { BrowserAction, BrowserSessionState } from './browser-protocol.ts'
import type { BrowserSession } from './browser-session.ts'
import { type BrowserTab, isAllowedAddress } from './browser-tab.ts'
import { VIEWPORT } from './launch-browser.ts'
import { pressKeys } from './press-keys.ts'

/** `details` is the session's state with the action's own fields; the first part of `content` is its JSON. */
export type BrowserResult = { content: ToolContentPart[]; details: BrowserSessionState & JsonRecord }

type Scene = { session: BrowserSession; tab: BrowserTab; signal: AbortSignal }
type Answer = (JsonRecord & { jpeg?: string }) | void
/**
 * Each handler is typed with its own action's fields, so an action added to the schema without a
 * handler doesn't compile.
 */
type Actions = {
  [Action in BrowserAction as Action['action']]: (scene: Scene, action: Action) => Promise<Answer>
}

const TEXT_PAGE = 12_000
const TAB_PAGE = 20
const WHEEL = { left: [-1, 0], right: [1, 0], up: [0, -1], down: [0, 1] } as const

/** Before these the user's hands are taken off the page. */
const DRIVING: BrowserAction['action'][] = [
  'navigate',
  'newTab',
  'click',
  'hover',
  'type',
  'pressKey',
  'scroll',
]

const actions: Omit<Actions, 'close'> = {
  open: async ({ tab }, { url }) => (url ? tab.goTo(url) : undefined),
  navigate: ({ tab }, { url }) => tab.goTo(url),
  snapshot: ({ session, tab }, { offset }) => session.snapshot.read(tab.page, offset),

  async read({ tab }, { offset }) {
    const whole = await tab.page.evaluate(() => document.body?.innerText ?? '')
    if (offset > whole.length) throw failure('正文 offset 超出内容范围')
    let end = Math.min(whole.length, offset + TEXT_PAGE)
    // A code point above 0xffff here starts a surrogate pair whose second half lies beyond this
    // piece, so the pair moves whole to the next one. With a pair at 11,999 and 12,000, `end` goes
    // from 12,000 to 11,999.
    if (whole.codePointAt(end - 1)! > 0xffff) end--
    return {
      text: whole.slice(offset, end),
      offset,
      total: whole.length,
      nextOffset: end < whole.length ? end : null,
    }
  },

  click: async (scene, { ref }) => (await locate(scene, ref)).click({ signal: scene.signal }),
  hover: async (scene, { ref }) => (await locate(scene, ref)).hover({ signal: scene.signal }),
  type: async (scene, { ref, text }) => (await locate(scene, ref)).fill(text, { signal: scene.signal }),
  pressKey: ({ tab, signal }, { key }) => pressKeys(tab.page.keyboard, key, signal),

  async scroll({ tab: { page } }, { direction, amount }) {
    const [x, y] = WHEEL[direction]
    // Wheel events land where the mouse is, so from the middle the scroll reaches whatever element
    // lies there.
    await page.mouse.move(VIEWPORT.width / 2, VIEWPORT.height / 2)
    await page.mouse.wheel({ deltaX: x * amount, deltaY: y * amount })
  },

  screenshot: async ({ tab }) => ({
    jpeg: await tab.page.screenshot({ type: 'jpeg', quality: 80, encoding: 'base64' }),
  }),

  async tabs({ session, tab: current }, { offset }) {
    const all = [...session.tabs.values()]
    if (offset > all.length) throw failure('标签页 offset 超出内容范围')
    const end = offset + TAB_PAGE
    const tabs = all.slice(offset, end).map(async tab => ({
      tabId: tab.id,
      url: isAllowedAddress(tab.page.url()) ? tab.page.url().slice(0, 2000) : 'about:blank',
      title: (await tab.title()).slice(0, 300),
      active: tab === current,
    }))
    return { tabs: await Promise.all(tabs), total: all.length, nextOffset: end < all.length ? end : null }
  },

  async newTab({ session }, { url }) {
    const tab = await session.openTab()
    if (url) await tab.goTo(url)
  },

  selectTab: ({ session }, { tabId }) => session.select(tabOf(session, tabId)),

  async closeTab({ session, tab }, { tabId = tab.id }) {
    await tabOf(session, tabId).page.close()
    // Does nothing while the current tab is still open; after the last tab it closes the session,
    // and the result then says `closed`.
    await session.replaceClosedTab()
  },
}

/** Does one action on the session's current tab. Its turn in the session's queue has come. */
export async function runAction(
  session: BrowserSession,
  action: BrowserAction,
  signal: AbortSignal,
): Promise<BrowserResult> {
  if (session.closed) throw failure('浏览器会话已关闭，请重新 open')
  // Comes before the tab check, so that a session without a usable tab can still be closed.
  if (action.action === 'close') return resultOf(session, await session.close())
  const tab = session.currentTab
  if (!tab) throw failure('浏览器没有可用标签页，请重新 open')
  if (DRIVING.includes(action.action)) await tab.takeOver()
  // The compiler can't tie the handler looked up to this member of the union; the shared key does,
  // hence the cast.
  const answer = await actions[action.action]({ session, tab, signal }, action as never)
  // Handlers such as `screenshot` don't get the signal, so an abort meanwhile shows only here.
  signal.throwIfAborted()
  await session.refresh()
  return resultOf(session, answer)
}

function resultOf(session: BrowserSession, answer: Answer): BrowserResult {
  // The picture is taken out first, so that its base64 data stays out of the JSON.
  const { jpeg, ...fields } = answer ?? {}
  const details = { ...session.state, ...fields }
  const content: ToolContentPart[] = [{ type: 'text', text: JSON.stringify(details) }]
  if (jpeg) content.push({ type: 'image', data: jpeg, mimeType: 'image/jpeg' })
  return { content, details }
}

async function locate({ session, tab }: Scene, ref: string) {
  const { handle, link } = await session.snapshot.element(ref)
  // A relative link counts by where it leads from the current page; this holds for hovering and
  // typing too.
  if (link && !isAllowedAddress(URL.parse(link, tab.page.url())?.href ?? ''))
    throw failure('不能打开非 HTTP/HTTPS 链接')
  return handle.asLocator()
}

function tabOf(session: BrowserSession, id: string) {
  const tab = session.tabs.get(id)
  if (!tab) throw failure('标签页不属于当前浏览器会话')
  return tab
}
