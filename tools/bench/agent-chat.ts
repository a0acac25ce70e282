import type { Page } from 'puppeteer-core'
import { measure } from './canvas-frames.ts'
import { openBrowser, openPage, serveCanvas } from './canvas-pages.ts'
import { median, type Comparison } from './comparison.ts'

const ROUNDS = 3

/** The chat's work stays the same however long the reply and the conversation are, and an idle one costs nothing. */
export async function compareChat(): Promise<Comparison[]> {
  await using browser = await openBrowser()
  async function growing(messages: number, characters: number) {
    await using served = await serveCanvas(browser, 4)
    await using page = await openPage(browser, served.address, 4)
    await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]) // one patch, one step
    await openChat(page, messages, characters)
    return await growReply(page)
  }
  async function dragging(withChat: boolean) {
    await using served = await serveCanvas(browser, 400) // anew, since the drag is saved
    await using page = await openPage(browser, served.address, 400)
    if (withChat) await openChat(page, 20, 0)
    // as a press on the canvas does: the caret and what lies over it are layers of their own
    await page.evaluate(() => (document.activeElement as HTMLElement).blur())
    return (await measure(page, ['drag'])).drag
  }

  const rounds: { ours: number; bare: number }[][] = []
  while (rounds.length < ROUNDS) {
    const [usual, long, many] = [
      await growing(20, 8000),
      await growing(20, 40_000),
      await growing(2000, 8000),
    ]
    rounds.push([
      { ours: long.step, bare: usual.step },
      { ours: many.slowFrame, bare: usual.slowFrame },
      { ours: await dragging(true), bare: await dragging(false) },
    ])
  }
  return [
    { name: 'Chat, a step of a reply at 40,000 characters against 8,000', goal: 'at most 2' },
    { name: 'Chat, slow frames of a reply after 2,000 messages against 20', goal: 'at most 1.5' },
    { name: 'Canvas of 400 nodes beside an idle chat, drag: slow frames', goal: 'at most 1.2' },
  ].map((row, at) => ({
    ...row,
    unit: 'µs',
    ours: median(rounds.map(round => round[at]!.ours)),
    bare: median(rounds.map(round => round[at]!.bare)),
  }))
}

type Scripted = { sendLine: (line: object) => void; messageCount: number }

const PARAGRAPH = `${'The **fox** crosses a field of `fresh` snow. '.repeat(8)}\n\n`

/** The page gets its conversation from a script, so that only its own work is measured. */
async function openChat(page: Page, count: number, characters: number) {
  await page.evaluate(
    (count, characters, paragraph) => {
      const messages = Array.from({ length: count }, (_, at) => {
        const streaming = characters > 0 && at === count - 1
        const content = paragraph.repeat(streaming ? characters / paragraph.length : 1)
        const parts = [{ id: `p${at}`, type: 'text', content }]
        return { id: `m${at}`, role: at % 2 ? 'assistant' : 'user', content, parts, streaming }
      })
      const lists = { subAgents: [], pendingInputs: [], pausedInputs: [], answeredInputIds: [] }
      const session = {
        file: 'agent/bench.json',
        name: 'Bench',
        nativeId: 1,
        running: characters > 0,
        messages,
        ...lists,
      }
      const real = fetch
      window.fetch = async (address, init) => {
        if (String(address).includes('agent/list')) return Response.json({ code: 200, data: [], session })
        if (!String(address).includes('agent/observe')) return real(address, init)
        const { readable, writable } = new TextEncoderStream()
        const writer = writable.getWriter()
        const sendLine = (line: object) => void writer.write(`${JSON.stringify(line)}\n`)
        Object.assign(window, { sendLine, messageCount: count })
        sendLine({ type: 'snapshot', conversation: session })
        return new Response(readable)
      }
    },
    count,
    characters,
    PARAGRAPH,
  )
  await page.locator('.agent-button__round').click()
  await page.waitForSelector('.is-last [data-stream-markdown=strong]')
}

/** Over the length of a whole chunk, since a step costs what the last chunk does. In microseconds. */
const growReply = (page: Page) =>
  page.evaluate(async paragraph => {
    const { sendLine, messageCount } = window as unknown as Scripted
    const reply = document.querySelector('.is-last .messageMarkdown')!
    const shown = reply.textContent.length
    const times: number[] = []
    for (const piece of paragraph.repeat(22).match(/[^]{1,60}/g)!) {
      await new Promise(requestAnimationFrame)
      const start = performance.now()
      const drawn = new Promise(resolve =>
        new MutationObserver((_, watch) => resolve(watch.disconnect())).observe(reply, {
          subtree: true,
          childList: true,
          characterData: true,
        }),
      )
      sendLine({ type: 'patch', ops: [['a', ['messages', messageCount - 1, 'parts', 0, 'content'], piece]] })
      await drawn
      await new Promise(requestAnimationFrame)
      times.push(1000 * (performance.now() - start))
    }
    if (reply.textContent.length < shown + 5000) throw new Error('The reply did not grow.')
    times.sort((one, other) => one - other)
    return { step: times[times.length >> 1]!, slowFrame: times[Math.floor(times.length * 0.95)]! }
  }, PARAGRAPH)
