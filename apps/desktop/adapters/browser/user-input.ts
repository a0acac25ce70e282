import type { KeyInput } from 'puppeteer-core'
import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'
import { type BrowserInput, MODIFIERS } from './browser-protocol.ts'
import type { BrowserSession } from './browser-session.ts'
import { type BrowserTab, UNTIL_CONTENT } from './browser-tab.ts'
import { VIEWPORT } from './launch-browser.ts'
import { isUnknownKey, pressKeys } from './press-keys.ts'
import { isTimeout, TIME_LIMIT_MS } from './time-limit.ts'

/** `check` fails when the picture that the user acted on is no longer true; it stands between an event's steps. */
type Scene = { session: BrowserSession; tab: BrowserTab; check(): void }
type Input<Type> = Extract<BrowserInput, { type: Type }>
type Inputs = {
  [Type in Exclude<BrowserInput['type'], 'release'>]: (scene: Scene, input: Input<Type>) => Promise<unknown>
}

const inputs: Inputs = {
  async mouse(scene, input) {
    const { buttons, page } = scene.tab
    await pointAt(scene, input, input.event === 'down')
    if (input.event === 'up' && buttons.delete(input.button)) await page.mouse.up(input)
    if (input.event !== 'down') return
    buttons.add(input.button)
    await page.mouse.down(input)
  },

  async click(scene, input) {
    await pointAt(scene, input, true)
    const { mouse } = scene.tab.page
    await mouse.down(input).finally(() => mouse.up(input))
  },

  async wheel(scene, input) {
    await pointAt(scene, input, true)
    await scene.tab.page.mouse.wheel(input)
  },

  async key(scene, { event, modifiers, key: name }) {
    const { keys, page } = scene.tab
    const key = name as KeyInput
    await holdModifiers(scene, modifiers, key)
    if (event === 'press') return pressKeys(page.keyboard, key)
    if (event === 'down') keys.add(key)
    else keys.delete(key)
    await page.keyboard[event](key)
  },

  text: ({ tab }, { text }) => tab.page.keyboard.sendCharacter(text),
  navigate: (scene, { url }) => travel(scene, () => scene.tab.goTo(url)),
  back: scene => travel(scene, () => scene.tab.page.goBack(UNTIL_CONTENT)),
  forward: scene => travel(scene, () => scene.tab.page.goForward(UNTIL_CONTENT)),
  reload: scene => travel(scene, () => scene.tab.page.reload(UNTIL_CONTENT)),
}

/** Applies one event of a user who watches, unless the page has changed under it while it waited. */
export async function applyUserInput(
  session: BrowserSession,
  tabId: string,
  input: BrowserInput,
  callerSignal?: AbortSignal,
) {
  const tab = session.tabs.get(tabId)
  const seen = { navigation: tab?.navigationVersion, input: tab?.inputVersion }
  const releases = input.type === 'release'
  if (releases && tab) tab.inputVersion++
  const timer = AbortSignal.timeout(TIME_LIMIT_MS)
  const signal = callerSignal && !releases ? AbortSignal.any([timer, callerSignal]) : timer

  function check() {
    if (!tab || tab !== session.currentTab) throw failure('标签页已切换，请等待新画面后重试', 409)
    if (tab.navigationVersion !== seen.navigation || tab.inputVersion !== seen.input)
      throw failure('页面或输入状态已变化，请等待新画面后重试', 409)
    return tab
  }

  let started = false
  const work = session.enqueue(async () => {
    signal.throwIfAborted()
    if (session.closed) throw failure('浏览器会话已关闭', 404)
    if (releases) return tab?.release()
    const scene = { session, tab: check(), check }
    started = true
    await perform(scene, input)
  })

  try {
    // once begun, an event is finished: half of it would leave a key or a button down
    await untilAborted(work, signal).catch(error =>
      started ? untilAborted(work, timer) : Promise.reject(error),
    )
    return session.state
  } catch (cause) {
    if (started && (timer.aborted || isTimeout(cause))) {
      await session.close()
      throw failure('浏览器输入超时，已关闭当前浏览器会话，避免操作继续执行', 504, { cause })
    }
    // what was dropped may have been the end of a press
    const holds = 'event' in input && input.event !== 'press'
    if (!started && signal.aborted && holds && tab && tab.inputVersion === seen.input)
      session.releaseLater(tab)
    throw cause
  }
}

async function perform(scene: Scene, input: Exclude<BrowserInput, { type: 'release' }>) {
  const { session, tab } = scene
  const event = 'event' in input ? input.event : undefined
  if (event !== 'move' && event !== 'up') session.snapshot.drop()
  try {
    await inputs[input.type](scene, input as never)
  } catch (error) {
    await tab.takeOver()
    throw isUnknownKey(error) ? failure('不支持此按键', 400) : error
  }
  if (event !== 'move') session.refreshLater()
}

/** Moves the mouse to the place in the page that the user's picture shows at x and y. */
async function pointAt(
  scene: Scene,
  { x, y, modifiers }: Input<'mouse' | 'click' | 'wheel'>,
  inside: boolean,
) {
  const { session, tab, check } = scene
  const frame = session.view.latestFrame
  const { width, height } = frame?.tabId === tab.id ? frame : (tab.page.viewport() ?? VIEWPORT)
  if (inside && (x < 0 || y < 0 || x >= width || y >= height)) throw failure('输入坐标超出浏览器画面', 400)
  const { cssVisualViewport: visual } = await tab.ask(protocol => protocol.send('Page.getLayoutMetrics'))
  check()
  await holdModifiers(scene, modifiers)
  await tab.page.mouse.move((x * visual.clientWidth) / width, (y * visual.clientHeight) / height)
  check()
}

/** Without a list, what is held stays held. */
async function holdModifiers({ tab: { keys, page }, check }: Scene, wanted?: KeyInput[], except?: KeyInput) {
  for (const key of MODIFIERS) {
    if (!wanted || key === except || wanted.includes(key) === keys.has(key)) continue
    if (keys.delete(key)) await page.keyboard.up(key)
    else {
      keys.add(key)
      await page.keyboard.down(key)
    }
    check()
  }
}

async function travel({ session, tab, check }: Scene, go: () => Promise<unknown>) {
  await tab.release()
  check()
  tab.inputVersion++
  await go()
  await session.refresh()
}
