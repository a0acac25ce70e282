/*
 * Walks through the home page, sign-in, settings, canvas, chat and 3D scene in one language and
 * gathers the texts that appear on the way. `listen` runs inside the page and hands them through
 * `hear` to the set `heard`, which lives in the test and so survives page loads. At the end
 * `isForeign` judges them by word lists that are built from the app's own texts when the module
 * loads.
 */
import type { ElementHandle } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { openCanvasDesk, text } from '#tests/support/canvas-desk'
import { leadTo } from '#tests/support/lead-to'
import { readAppTexts } from '#tools/i18n/app-texts'
import { readValues, staysEnglish } from '#tools/i18n/language-files'

/** A language with letters of its own: other texts there are names, or nobody has translated them. */
const LANGUAGE = 'ta'
/**
 * Has to be changed together with `LANGUAGE`. One such letter is enough for a text to count as
 * translated, unless it has Chinese in it.
 */
const OWN_LETTERS = /\p{Script=Tamil}/u

/** What the user, the cloud and the graph library say, the languages' own names, and the text before any has loaded. */
const NOT_OURS = [
  '.gallery-card, .announcement, .node-title, .richInput, .mentionContent, .conversationTitle',
  '.vue-flow__handle, .vue-flow__edge, .vue-flow > [id], .language-card, .opening, script, style',
].join()
const NAMES = ['Tab', 'Plus / Pro / Business', 'Quorvex Canvas', 'Cursor']

test('all that the app says along a walk through it is in the chosen language', async () => {
  const { desk, page, signIn, show, press } = await openCanvasDesk(`?canvas&lang=${LANGUAGE}`)
  await using _ = desk
  await page.setViewport({ width: 1440, height: 900 })
  const heard = new Set<string>()
  await page.exposeFunction('hear', (texts: string[]) => texts.forEach(text => heard.add(text)))
  // Takes effect only in documents loaded from now on, so it has to come before `goHome`. The
  // function is sent as source text and can't reach this module's constants, which is why the
  // selector goes along as an argument.
  await page.evaluateOnNewDocument(listen, NOT_OURS)

  const click = (selector: string) => page.locator(selector).click()
  // Looks the elements up again for each click, since a click may have drawn them anew. The number
  // is taken once, so a list that shrinks meanwhile makes the test fail.
  async function each(selector: string, then: () => Promise<unknown> = async () => {}) {
    await page.waitForSelector(selector)
    const { length } = await page.$$(selector)
    for (let index = 0; index < length; index++) {
      const found = (await page.$$(selector))[index] as ElementHandle<HTMLElement>
      await found.asLocator().click()
      await then()
    }
  }
  const goHome = () => leadTo(page, `?lang=${LANGUAGE}`)

  await goHome()
  await click('.top-bar__pill.is-inviting')
  await each('.sign-in .option-group button')
  await signIn()
  await goHome()
  await each('.edge-rail button')
  await each('.settings nav button', () =>
    page.waitForSelector('.settings__content > div:not([style*=none]) > *'),
  )

  const kinds = [
    'imageGeneration',
    'videoGeneration',
    'image',
    'video',
    'audio',
    'director3d',
    'clipEdit',
    'storyboard',
  ]
  // Four to a row: `director3d` has index 5 and lands at x 500, y 700.
  const nodes = kinds.map((kind, index) => ({
    id: kind,
    type: `remote-${kind}Node`,
    position: { x: 500 * (index % 4), y: 700 * Math.floor(index / 4) },
    data: {},
  }))
  await show('1.json', { nodes: [...nodes, text('1', 0, 1300)], viewport: { x: 120, y: 110, zoom: 0.5 } })
  await click('[data-id=imageGeneration] .node-title')
  await click('.settings-button')
  await press('Escape')
  await page.locator('[data-id=image] .node-title').click({ button: 'right' })
  await press('Escape')
  await click('.canvas-rail .is-main')
  await press('Escape')

  await click('.agent-button__round')
  await page.waitForSelector('.model-chooser .model-logo')
  await page.waitForSelector('.richInput:focus')
  // The line break is typed as Enter and sends the message.
  await page.keyboard.type('!fail 500\n')
  await page.waitForSelector('#agentPanel [role=alert]')

  await click('[data-id=director3d] .card')
  await page.waitForSelector('.el-tour__footer')
  await press('Escape')
  await each('.sceneRail button')

  expect([...heard].filter(isForeign)).toEqual([])
})

/**
 * Leaves out placeholders, mail addresses, anything with a digit and single letters: "Pay {sum}
 * for a mp4 clip" gives pay, for, clip.
 */
const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .replace(/\{[^{}]*\}|\S+@\S+|[\w.-]*\d[\w.-]*/g, '')
    .match(/[a-z]{2,}/g) ?? []
const texts = [...readAppTexts(process.cwd()).values()]
const own = readValues(process.cwd(), LANGUAGE)
const english = new Set(texts.flatMap(text => wordsOf(text.english)))
/**
 * English words that translations keep. Values without a letter of the language don't count, or an
 * untranslated one would excuse its own words.
 */
const kept = new Set([...own.values()].filter(value => OWN_LETTERS.test(value)).flatMap(wordsOf))
/** New ones may wait for their translation, and show in English meanwhile. */
const waiting = texts
  .filter(text => !own.has(text.key) && !staysEnglish(text, LANGUAGE))
  .map(text => text.english.toLowerCase())

/** Chinese, or with a word that only the English texts have. */
function isForeign(text: string) {
  if (/\p{Script=Han}/u.test(text)) return true
  if (OWN_LETTERS.test(text) || NAMES.includes(text.trim())) return false
  const words = wordsOf(text)
  // A text waits if one untranslated English text contains all its words, in any order.
  const waits = waiting.some(other => words.every(word => other.includes(word)))
  return !waits && words.some(word => english.has(word) && !kept.has(word))
}

/** Tells each text and each accessible name as it appears in the page. */
function listen(notOurs: string) {
  const hear = (window as unknown as { hear: (texts: string[]) => void }).hear
  const names = ['title', 'aria-label', 'placeholder', 'alt', 'aria-valuetext']
  const isOurs = (element?: Element | null) => element && !element.closest(notOurs)
  const own = (node: Node) => {
    if (node instanceof Text) return isOurs(node.parentElement) ? [node.data] : []
    return node instanceof Element && isOurs(node) ? names.map(name => node.getAttribute(name)) : []
  }
  // The observer reports only the root of an inserted subtree, so its descendants are walked here.
  const all = (node: Node): (string | null)[] => [...own(node), ...[...node.childNodes].flatMap(all)]
  const watch = new MutationObserver(changes => {
    const texts = changes.flatMap(({ type, target, addedNodes }) =>
      type === 'childList' ? [...addedNodes].flatMap(all) : own(target),
    )
    hear([...new Set(texts)].filter(text => text?.trim()) as string[])
  })
  // Naming attributes in the filter also turns on watching them.
  watch.observe(document, { subtree: true, childList: true, characterData: true, attributeFilter: names })
}
