/*
 * Drives the app through its page to test pictures on a canvas, and draws and reads pictures with
 * ffmpeg. Files go in and out as requests of the page, while nodes and their functions are reached
 * through the graph that is dug out of Vue's tree. `show` stores a canvas, makes it the active one
 * and reloads; the hands that follow work on whichever canvas is in front. The running app sits in
 * one variable that `crash` replaces, so each hand looks up the page when it is called.
 */
import { execFileSync } from 'node:child_process'
import type { Page } from 'puppeteer-core'
import type { ComponentInternalInstance, VNode } from 'vue'
import { control, pressControl } from '#tests/support/control'
import { controlCloud } from '#tools/local-cloud/testing'
import { openTestDesk, type StartOptions, type TestApp } from './app.ts'
import { requestAsPage } from './page-requests.ts'

/* eslint-disable @typescript-eslint/no-explicit-any -- a test reads just what it expects */

const ffmpeg = (input: Buffer | undefined, ...args: string[]) =>
  execFileSync('ffmpeg', ['-v', 'error', ...args, '-frames:v', '1', '-f', 'image2pipe', '-'], {
    input,
    maxBuffer: 1 << 28,
  })

/** A PNG of one of ffmpeg's own sources, such as `testsrc2=s=64x48`. */
export const drawPicture = (source: string, codec = 'png') =>
  ffmpeg(undefined, '-f', 'lavfi', '-i', source, '-c:v', codec)

/** The pixels of a picture as ffmpeg sees them, after a filter. */
export function readPixels(file: Buffer, filter = 'null') {
  // PAM is a short text header followed by the plain rows, here four bytes for each pixel, so no
  // decoder is needed.
  const pam = ffmpeg(file, '-i', '-', '-vf', `format=rgba,${filter}`, '-pix_fmt', 'rgba', '-c:v', 'pam')
  // In latin1 one byte is one character, so the length of the matched header is also the offset at
  // which the pixels begin.
  const [head, across, down] = /^P7\nWIDTH (\d+)\nHEIGHT (\d+)\n.*?ENDHDR\n/s.exec(
    pam.toString('latin1', 0, 120),
  )!
  const [width, height, data] = [Number(across), Number(down), pam.subarray(head.length)]
  /** At fractions of its sides. */
  const at = (x: number, y: number) => {
    // In a picture of 64 by 48, `at(0.5, 0.5)` is row 24 and column 32: (24 * 64 + 32) * 4 = 6272.
    // Fractions must stay below 1, since x = 1 lands in the next row and y = 1 past the end.
    const offset = (Math.floor(y * height) * width + Math.floor(x * width)) * 4
    return [...data.subarray(offset, offset + 4)]
  }
  return { width, height, data, at }
}

export const pictureNode = (id: string, x: number, y: number, url: string, type = 'remote-imageNode') => ({
  id,
  type,
  position: { x, y },
  data: {
    label: id,
    outputs: {
      image: {
        dataType: 'IMAGE',
        value: { url, mimeType: url.endsWith('.jpg') ? 'image/jpeg' : 'image/png' },
      },
    },
  },
})

/** The graph of the canvas in front, which no page offers by itself. */
export const graphInFront = (page: Page) =>
  page.evaluateHandle(() => {
    // Goes down Vue's tree depth first: through `subTree` for a component, through the children
    // for an element. Children that aren't an array, such as text, end the branch.
    function find({ component, children }: VNode): unknown {
      // The search for the canvas starts at the parent of the component's root element, so a
      // component whose root is the canvas itself doesn't count, only those within it.
      const isInFront = ({ subTree }: ComponentInternalInstance) =>
        (subTree.el as Element | null)?.parentElement?.closest('.canvas:not([inert])')
      const inside = (instance: ComponentInternalInstance) =>
        (isInFront(instance) && instance.props.graph) || find(instance.subTree)
      if (component) return inside(component)
      return Array.isArray(children)
        ? children.map(child => child && find(child as VNode)).find(Boolean)
        : undefined
    }
    return find((document.getElementById('root') as any)._vnode) as any
  })

/** The app with a signed-in user, and hands to work on the pictures of its canvas. */
export async function openPictureDesk(options: StartOptions = {}) {
  const desk = await openTestDesk()
  let app!: TestApp
  let canvases = 0
  const ready = () => app.page.waitForSelector('[data-canvas-ready]')

  async function start() {
    app = await desk.start({ settings: { page: '/?canvas&lang=en' }, ...options })
    await app.page.setViewport({ width: 1440, height: 900 })
    await ready()
  }
  // The wait for the navigation starts together with the reload, as one begun afterwards could
  // miss it. `void` keeps `evaluate` from waiting for a result out of a page that is going away.
  async function reload() {
    await Promise.all([
      app.page.waitForNavigation(),
      app.page.evaluate(() => void window.quorDesktop!.reload()),
    ])
    await ready()
  }
  await start()
  await app.signIn()
  await reload()

  const request = (address: string, put?: { bytes: Buffer; type: string }) =>
    requestAsPage(app.page, put ? 'PUT' : 'GET', `/api/imagine/${address}`, put)
  const put = (path: string, bytes: Buffer, type = path.endsWith('.jpg') ? 'image/jpeg' : 'image/png') =>
    request(`workspace/files?exclusive=1&path=${path}`, { bytes, type })
  const json = async (address: string) => JSON.parse(String(await request(address)))

  const graph = () => graphInFront(app.page)
  // Passed as JSON, so a test gets a copy and can't change the graph through it. The fields of
  // `data` are spread last and would win over `id`, `type` or `parentNode`.
  const nodes = async (): Promise<any[]> =>
    JSON.parse(
      await (
        await graph()
      ).evaluate(({ nodes }) =>
        JSON.stringify(
          nodes.value.map(({ id, type, data, parentNode }: any) => ({ id, type, parentNode, ...data })),
        ),
      ),
    )
  const named = (role: string, name: string) => control(app.page, name, role)

  return {
    // A getter, because `crash` starts another app: a page that a test kept from before belongs to
    // the one that was killed.
    get page() {
      return app.page
    },
    [Symbol.asyncDispose]: () => desk[Symbol.asyncDispose](),
    reload,
    /** Shows the last canvas of that account. */
    async signIn(email?: string) {
      await app.signIn(email)
      await ready()
    },
    // The old process must have ended before the next one starts on the same desk. There is no new
    // sign-in here, unlike at the first start.
    async crash() {
      app.kill('main')
      await app.exited
      await start()
    },
    put,
    /** As another editor would. */
    async overwrite(path: string, text: string) {
      // The write names the revision that was just read, where `put` asks for an exclusive one.
      // The file must therefore be there already.
      const { entries } = await json('workspace/files')
      const { revision } = entries.find((entry: any) => entry.path === path)
      await request(`workspace/files?path=${path}&revision=${revision}`, {
        bytes: Buffer.from(text),
        type: 'text/plain',
      })
    },
    /** Opens a new canvas with these nodes, and gives its path. */
    async show(shown: object[], { edges = [] as object[], viewport = { x: 420, y: 160, zoom: 1 } } = {}) {
      const path = `pictures-${++canvases}.json`
      await put(
        path,
        Buffer.from(JSON.stringify({ quorvexCanvas: true, viewport, nodes: shown, edges })),
        'application/json',
      )
      // The page learns of the new canvas only from these keys when it loads, so the file is
      // stored before and the reload comes after. Keys that don't exist yet aren't made.
      await app.page.evaluate(path => {
        for (const key of Object.keys(localStorage))
          if (key.startsWith('quorvex.canvas.active')) localStorage[key] = path
      }, path)
      await reload()
      // The nodes shown must include one that draws a `.picture`, or this wait runs into its
      // timeout.
      await app.page.waitForSelector('.picture')
      return path
    },
    graph,
    nodes,
    /** The file that a node shows; of the newest node when none is named. */
    async pictureOf(id?: string) {
      // Without an id each node is compared with itself, so the last of the list is taken.
      const node = (await nodes()).findLast(node => node.id === (id ?? node.id))
      return request(`workspace/files?path=${node.outputs.image.value.url}`)
    },
    read: (path: string) => request(`workspace/files?path=${path}`),
    files: async () => (await json('workspace/files')).entries as { path: string }[],
    credits: async () => (await json('session?fresh=1')).session.user.points as number,
    /** A node's function, as an agent calls it. */
    call: async (nodeId: string, name: string, args = {}): Promise<any> =>
      JSON.parse(
        await (
          await graph()
        ).evaluate(
          async (graph, nodeId, name, args) => {
            // `Symbol.for` gives the same symbol to every script of the page, so the app's
            // functions can be found without an import.
            const tool = graph[Symbol.for('quorvex.nodeTools')].byNode.get(nodeId).get(`node:${name}`)
            return JSON.stringify(await tool.execute(args, new AbortController().signal))
          },
          nodeId,
          name,
          args,
        ),
      ),
    control: (action: string, values = {}) => controlCloud(desk.cloud, action, values),
    press: (name: string) => pressControl(app.page, name),
    /** Opens a menu by its button, and follows its entries. */
    async choose(button: string, ...entries: string[]) {
      await named('button', button).click()
      for (const entry of entries) await named('menuitem', entry).click()
    },
    /** Selects a node and brings it into view. */
    async focus(id: string) {
      // Goes through `this`, so it has to be called on the desk and not as a function taken out of
      // it.
      await this.call(id, 'focusNode')
    },
    /** Across an element, between fractions of its sides. */
    async drag(selector: string, from: [number, number], to: [number, number]) {
      await app.page.locator(selector).hover() // once it no longer moves
      // Measured after the hover, which may have scrolled the element. With a box at x = 100 that
      // is 200 wide, a fraction of 0.25 is x = 150.
      const { x, y, width, height } = (await (await app.page.waitForSelector(selector))!.boundingBox())!
      const { mouse } = app.page
      await mouse.move(x + from[0] * width, y + from[1] * height)
      await mouse.down()
      // Moves in between let the page see a drag and not one jump.
      await mouse.move(x + to[0] * width, y + to[1] * height, { steps: 4 })
      await mouse.up()
    },
  }
}

export type PictureDesk = Awaited<ReturnType<typeof openPictureDesk>>
