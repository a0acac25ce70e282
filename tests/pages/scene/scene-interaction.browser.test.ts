/*
 * Shows documents on the scene page in a real browser, works them with mouse, keyboard and
 * commands, and checks pixels, object positions and complaints. Media files are made once, before
 * the tests; the helpers then translate between scene units and page pixels. Functions given to
 * `page.evaluate` run inside the page: they see `window.sample` and their arguments, but no
 * variable of this module, and what they return must survive serialising. Where something loads or
 * runs in its own time, the checks poll. Tests that provoke complaints take them out of `scene`
 * and compare them.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import type { Page } from 'puppeteer-core'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { useScenePage } from './scene-page.ts'

const scene = useScenePage()
let page: Page

/**
 * Runs without a shell, throws when ffmpeg fails, and returns what it wrote to standard output,
 * which the GIF test needs for raw pictures. The buffer limit is 64 MiB.
 */
const ffmpeg = (...options: string[]) =>
  execFileSync('ffmpeg', ['-v', 'error', '-y', ...options], { maxBuffer: 2 ** 26 })

beforeAll(() => {
  const { webRoot } = scene.site
  // Options stand behind the input, so they apply to the file being written.
  const draw = (source: string, name: string, ...options: string[]) =>
    ffmpeg('-f', 'lavfi', '-i', source, ...options, join(webRoot, name))
  draw('color=red:s=16x16:d=1', 'red.png', '-frames:v', '1')
  draw('color=blue:s=32x32:r=10:d=1', 'blue.webm', '-c:v', 'libvpx')
  // Ten pictures a second for 0.6 seconds make the six that the GIF test counts.
  draw('testsrc2=s=48x32:r=10:d=0.6', 'moving.gif')
  draw('sine=f=440:d=1', 'tone.wav')
  // A scene packed as an archive, which the test of writing back loads as an external model.
  const balls = { objectList: [{ objType: 'sphere', subScene: [{ objType: 'sphere', position: { y: 1 } }] }] }
  writeFileSync(join(webRoot, 'balls.hvz'), zipSync({ 'scene.json': strToU8(JSON.stringify(balls)) }))
  // Resolved as Node resolves modules, so it is found wherever the library is installed.
  const font = 'three/examples/fonts/helvetiker_regular.typeface.json'
  copyFileSync(createRequire(import.meta.url).resolve(font), join(webRoot, 'font.json'))
})
beforeEach(async () => {
  // Set before each test, so helpers that use `page` must not run earlier. `place` and `colorAt`
  // count on this viewport of 400 by 300.
  page = scene.page
  await page.setViewport({ width: 400, height: 300 })
})

/** One unit is 30 pixels, and the scene's middle that of the page. */
const CAMERA = { type: 'orthographic', top: 5, bottom: -5, position: { z: 10 } }

/**
 * Resolves when the page's own `show` has. Entries of `sceneConfig` replace the defaults whole: a
 * test that passes `controls` also drops `enabled: false`.
 */
const show = (objectList: object[], sceneConfig = {}, options = {}) =>
  page.evaluate(
    (document, options) => window.sample.show(document, options),
    {
      assetLibrary: [{ id: 'red', url: '/red.png' }],
      objectList,
      sceneConfig: {
        camera: CAMERA,
        controls: { enabled: false },
        lights: [{ type: 'ambient', intensity: 3 }],
        ...sceneConfig,
      },
    },
    options,
  )

/**
 * Page coordinates grow downwards, so y changes its sign: (-4, 2) becomes (80, 90).
 */
const place = (x: number, y: number) => [200 + x * 30, 150 - y * 30] as const
const click = (x: number, y: number, options = {}) => page.mouse.click(...place(x, y), options)
/**
 * Fractions count from the lower left, so y keeps its sign here: (4, -2) becomes 0.8 and 0.3.
 */
const colorAt = (x: number, y: number) =>
  page.evaluate(
    (x, y) => window.sample.colorAt(window.sample.runtime, x, y),
    0.5 + (x * 30) / 400,
    0.5 + (y * 30) / 300,
  )

/** Where an object is, and whether it is shown; null where there is none. */
const stateOf = (id: string) =>
  page.evaluate(id => {
    const { engine, runtime } = window.sample
    // An object of the scene cannot leave the page, so its state goes out as plain values.
    const object = engine.getObjectByHalvixId(id, runtime.scene)
    return object && [object.visible, ...object.position.toArray()]
  }, id)

test('pictures, films and GIFs lie on solids and planes; a missing one costs only itself', async () => {
  // A `basic` material ignores lights, so what is read back comes from the picture or the colour
  // alone.
  const square = (x: number, y: number, objType: string, material: object) => ({
    ...{ objType, position: { x, y }, geometry: { width: 2, height: 2, depth: 1 } },
    material: { type: 'basic', ...material },
  })
  // The red picture is named once through the asset library that `show` supplies and twice by
  // address. The film's kind is spelt in two ways, which have to mean the same.
  await show([
    square(-4, 2, 'box', { textureUrl: 'lib://red' }),
    square(0, 2, 'plane', { textureUrl: '/red.png' }),
    square(4, 2, 'sphere', { textureUrl: '/red.png' }),
    square(-4, -2, 'box', { textureUrl: '/blue.webm', textureKind: 'Video' }),
    square(0, -2, 'plane', { textureUrl: '/blue.webm', textureKind: 'video' }),
    square(4, -2, 'box', { textureUrl: '/missing.png', color: '#00ff00' }),
  ])
  // The main channel may fall short of 255, but the other two must be exactly 0.
  const red = [expect.toSatisfy(value => value > 180), 0, 0]
  // Pictures may arrive after `show` has resolved, hence the polling.
  for (const [x, y] of [
    [-4, 2],
    [0, 2],
  ] as const)
    await expect.poll(() => colorAt(x, y)).toEqual(red)
  for (const [x, y] of [
    [-4, -2],
    [0, -2],
  ] as const)
    await expect.poll(() => colorAt(x, y)).toEqual([0, 0, expect.toSatisfy(value => value > 180)])
  // Without its picture, the box keeps its own green.
  expect(await colorAt(4, -2)).toEqual([0, expect.toSatisfy(value => value > 240), 0])
})

test("a GIF's pictures are ffmpeg's own, and stop with its scene", async () => {
  // Bytes in one picture: 48 * 32 pixels of four channels, 6144.
  const size = 48 * 32 * 4
  // Raw pictures follow one another with no header between them, so equal slices give one picture
  // each.
  const raw = ffmpeg('-i', join(scene.site.webRoot, 'moving.gif'), '-f', 'rawvideo', '-pix_fmt', 'rgba', '-')
  const own = Array.from({ length: raw.length / size }, (_, index) =>
    raw.subarray(index * size, (index + 1) * size).toString('base64'),
  )
  await show([
    { objType: 'plane', halvixId: 'gif', material: { textureUrl: '/moving.gif', textureKind: 'gif' } },
  ])
  const result = await page.evaluate(async own => {
    const { engine, runtime } = window.sample
    const plane = engine.getObjectByHalvixId('gif', runtime.scene)
    const { map } = Reflect.get(plane!, 'material')
    // `missing` loses a picture once it has been seen, and `strange` gathers what ffmpeg did not
    // produce. The loop ends when all have appeared or one is wrong; if a picture never appears,
    // the test runs into its time limit.
    const missing = new Set(own)
    const strange = new Set<string>()
    while (missing.size > 0 && strange.size === 0) {
      await new Promise(requestAnimationFrame)
      const { width, height } = map.image
      const { data } = map.image.getContext('2d').getImageData(0, 0, width, height)
      // Written in the same base64 form as the slices from ffmpeg, so that pictures compare as
      // strings.
      const picture = btoa(String.fromCharCode(...data))
      missing.delete(picture)
      // A canvas one pixel wide is passed over, as the animation has not filled it yet.
      if (width > 1 && !own.includes(picture)) strange.add(picture)
    }
    runtime.dispose()
    // A texture's version rises with each update. At ten pictures a second, 300 ms would bring
    // about three more if the animation were still running.
    const { version } = map
    await new Promise(resolve => setTimeout(resolve, 300))
    return { strange: strange.size, goesOn: map.version !== version }
  }, own)
  expect([own.length, result]).toEqual([6, { strange: 0, goesOn: false }])
})

// The last column is the least number of drawings that must happen, counted from the first that
// shows something.
test.each([
  ['a label', { objType: 'text', content: 'Sea' }, 1],
  ['a GIF', { objType: 'plane', material: { textureUrl: '/moving.gif', textureKind: 'gif' } }, 9],
  ['a film', { objType: 'plane', material: { textureUrl: '/blue.webm', textureKind: 'video' } }, 9],
])('%s shows what it has to by itself where a scene is drawn on demand', async (_name, record, pictures) => {
  // Nothing here asks for a drawing after the load, so further ones must come from the object
  // itself.
  await show([record], { renderLoop: { scheduleMode: 'demand' } })
  // not counting those in which nothing was to be seen yet
  const drawn = page.evaluate(async pictures => {
    const { render } = window.sample.runtime.renderer.info
    let first: number | undefined
    // A label needs 1 - 1 = 0 further drawings and ends with the first visible one; a film needs
    // eight more. Too few drawings leave the loop waiting until the test times out.
    while (first === undefined || render.frame - first < pictures - 1) {
      await new Promise(requestAnimationFrame)
      if (render.triangles > 0) first ??= render.frame
    }
    return true
  }, pictures)
  expect(await drawn).toBe(true)
})

test('texts in three modes face the camera from wherever it looks; what a font lacks is drawn', async () => {
  // `fields` is spread last, so a text can replace the content, or any other default.
  const text = (halvixId: string, y: number, fields: object) => ({
    ...{
      objType: 'text',
      halvixId,
      content: '海边 Sea',
      fontSize: 1.2,
      color: '#ff0000',
      billboard: true,
      position: { y },
    },
    ...fields,
  })
  await show([
    text('sdf', 3, {}),
    text('texture', 1, { mode: 'texture', texture: { planeWidth: 5, textStyle: { fontSizePx: 60 } } }),
    text('mesh', -1, { mode: 'mesh', content: 'Sea', mesh: { fontJsonUrl: '/font.json' } }),
    text('korean', -3, { content: '바다', texture: { planeWidth: 4, textStyle: { fontSizePx: 60 } } }),
    text('missing', -4.5, { content: 'Sea', fontUrl: '/missing.woff' }),
  ])
  // Counts red pixels in a band of 0.8 units to either side of four of the texts; the one at -4.5
  // is left out. Rows come from the bottom up, so y = 3 covers rows 216 to 263 of 300.
  const redPixels = () =>
    page.evaluate(() => {
      const { runtime, pixels } = window.sample
      const { width, height } = runtime.renderer.domElement
      const bytes = pixels(runtime)
      return [3, 1, -1, -3].map(y => {
        let count = 0
        for (let row = Math.round(height / 2 + (y - 0.8) * 30); row < height / 2 + (y + 0.8) * 30; row++)
          for (let column = 0; column < width; column++) {
            const start = (row * width + column) * 4
            if (bytes[start]! > 150 && bytes[start + 1]! < 80) count++
          }
        return count
      })
    })
  // More than a hundred red pixels in every band count as written, which also waits for the fonts.
  const isWritten = (counts: number[]) => counts.every(count => count > 100)
  await expect.poll(redPixels).toSatisfy(isWritten)
  const front = await redPixels()
  // No argument is passed, so the default is evaluated in the page and picks the camera out of the
  // runtime. From x = 10 a text that did not turn would be seen edge-on.
  await page.evaluate(({ camera } = window.sample.runtime) => {
    camera.position.set(10, 0, 0)
    camera.lookAt(0, 0, 0)
  })
  // A text that has turned to the camera covers about as many pixels as before; a quarter more or
  // a fifth less is tolerated.
  for (const [index, count] of (await redPixels()).entries())
    expect(count / front[index]!).toSatisfy(ratio => ratio > 0.8 && ratio < 1.25)
  const modes = await page.evaluate(({ scene } = window.sample.runtime) =>
    scene.children.flatMap(({ userData }) => userData.objJson?.mode ?? []),
  )
  // The first text asked for no mode and got `sdf`. The last two did not ask either, but one lacks
  // a character in its font and the other lacks the font, so both ended as `texture`.
  expect(modes).toEqual(['sdf', 'texture', 'mesh', 'texture', 'texture'])
  expect(scene.takeComplaints()).toEqual([
    expect.stringContaining('the font has no character "바"'),
    expect.stringContaining('HTTP 404'),
  ])
})

test('panels go by click, double click or Escape, and the next click reaches what is behind', async () => {
  // Stands at z = 2, between the camera and the box at z = 0.
  const panel = (halvixId: string, x: number, fields: object) => ({
    ...{ objType: 'infoPanel', halvixId, fix: false, text: '/red.png', panelWidth: 2, panelHeight: 2 },
    ...{ panelBoxType: 'plane', panel: { position: { x, y: 0, z: 2 } } },
    ...fields,
  })
  // Moves up by 3 when clicked, so its position tells whether a click got through.
  const behind = {
    objType: 'box',
    halvixId: 'behind',
    position: { x: -4 },
    events: { click: { script: 'self.moveBy(0, 3)' } },
  }
  await show([
    behind,
    panel('text', -4, { text: '你好', dismissTrigger: 'click', type: 'text' }),
    panel('img', 0, { type: 'img' }),
    panel('html', 4, {
      type: 'html',
      text: '<h1>你好</h1>',
      panelBoxType: 'sprite',
      dismissTrigger: 'keydown',
    }),
  ])
  // The first click has to close the panel without reaching the box; the second finds the way
  // free.
  await click(-4, 0)
  await expect.poll(() => stateOf('text')).toEqual([false, -4, 0, 2])
  expect(await stateOf('behind')).toEqual([true, -4, 0, 0])
  await click(-4, 0)
  await expect.poll(() => stateOf('behind')).toEqual([true, -4, 3, 0])
  // This panel names no trigger, and a double click closes it.
  await click(0, 0, { count: 2 })
  await expect.poll(() => stateOf('img')).toEqual([false, 0, 0, 2])
  // Still shown after all these clicks, because its trigger is a key.
  expect(await stateOf('html')).toEqual([true, 4, 0, 2])
  await page.keyboard.press('Escape')
  await expect.poll(() => stateOf('html')).toEqual([false, 4, 0, 2])

  // a patch shows it again, where and as it was
  const picture = await page.evaluate(async () => {
    const { engine, runtime, colorAt } = window.sample
    const context = engine.createCommandContext(runtime)
    await engine.executeSceneCommand(context, 'object.patch id=html partial={"visible":true}')
    // The panel reaches from x = 3 to 5, so 4.9 lies near its right edge, where the background is
    // expected rather than the heading.
    return colorAt(runtime, 0.5 + (4.9 * 30) / 400, 0.5)
  })
  expect(await stateOf('html')).toEqual([true, 4, 0, 2])
  // The darkest channel is tested, so the spot has to be bright in all three.
  expect(Math.min(...picture)).toBeGreaterThan(150)
})

test('a patched panel, label or page shows what it now says; one whose picture is missing stays', async () => {
  const board = (halvixId: string, x: number, fields: object) => ({
    ...{ objType: 'infoPanel', halvixId, panelBoxType: 'plane', panelWidth: 2, panelHeight: 2, opacity: 1 },
    ...{ panel: { position: { x, y: 0, z: 0 } }, ...fields },
  })
  // The three places at x = -4, 0 and 4 start out red, two by their background and one by its
  // picture.
  await show([
    board('board', -4, { backColor: '#ff0000', text: '.' }),
    board('picture', 0, { type: 'img', text: '/red.png', backColor: '#ffffff' }),
    {
      ...{ objType: 'text', halvixId: 'label', mode: 'texture', content: '.', position: { x: 4 } },
      texture: { planeWidth: 2, backgroundColor: '#ff0000' },
    },
    { objType: 'css3dPanel', halvixId: 'page', content: { html: 'before' }, position: { y: 4 } },
  ])
  const isRed = [expect.toSatisfy(value => value > 150), 0, 0]
  for (const x of [-4, 0, 4]) expect(await colorAt(x, 0.1)).toEqual(isRed)
  const answers = await page.evaluate(async () => {
    const { engine, runtime } = window.sample
    const context = engine.createCommandContext(runtime)
    const patch = async (line: string) =>
      (await engine.executeSceneCommand(context, `object.patch ${line}`)).ok
    // One patch is awaited before the next. The last names a picture that does not exist and has
    // to be refused.
    return [
      await patch('id=board partial={"backColor":"#0000ff","panel":{"position":{"x":-3}}}'),
      await patch('id=label partial={"texture":{"backgroundColor":"#0000ff"}}'),
      await patch('id=page path=content.html value=after'),
      await patch('id=picture partial={"text":"/missing.png"}'),
    ]
  })
  expect(answers).toEqual([true, true, true, false])
  const isBlue = [0, 0, expect.toSatisfy(value => value > 150)]
  // Moved to x = -3, the board covers -4 to -2. The spot at -2.1 was outside it before, so blue
  // there proves both the new place and the new colour.
  for (const x of [-2.1, 4]) expect(await colorAt(x, 0.1)).toEqual(isBlue)
  // The refused patch has left the old picture standing.
  expect(await colorAt(0, 0.1)).toEqual(isRed)
  // The markup lives in a shadow root. A single entry shows that the old page was replaced and not
  // joined by a second.
  const pages = await page.$$eval('.halvix-css3d-panel', panels =>
    panels.map(panel => panel.firstElementChild!.shadowRoot!.textContent),
  )
  expect(pages).toEqual(['after'])
})

test("a document's markup runs nothing and restyles nothing", async () => {
  // Each piece would leave a trace if it took effect: a global named `hacked`, a hidden canvas, a
  // stretched panel or an element that should be gone.
  const html = `<style>body, canvas { display: none } :host { position: fixed !important; inset: 0 }</style>
    <img src="x" onerror="hacked = 1"><script>hacked = 2</script><iframe src="/"></iframe>
    <a href="javascript:hacked = 3">a</a><form action="/"><button>b</button></form>`
  await show([
    { objType: 'infoPanel', type: 'html', text: html },
    { objType: 'css3dPanel', width: 90, height: 60, panelWidth: 3, content: { type: 'html', html } },
    {
      objType: 'css3dPanel',
      content: { type: 'url', src: '/red.png', sandbox: 'ALLOW-SCRIPTS allow-forms allow-top-navigation' },
    },
  ])
  const state = await page.evaluate(() => {
    const panel = document.querySelector('.halvix-css3d-panel')!
    const { shadowRoot } = panel.firstElementChild!
    const { width, height } = panel.firstElementChild!.getBoundingClientRect()
    // Assigning to an undeclared name in a page script creates a property of `window`, which is
    // what is looked for.
    return {
      hacked: Reflect.has(window, 'hacked'),
      canvas: getComputedStyle(document.querySelector('canvas')!).display,
      left: [...shadowRoot!.querySelectorAll('*')].map(({ localName }) => localName),
      href: shadowRoot!.querySelector('a')!.getAttribute('href'),
      fits: width < 100 && height < 100,
      sandbox: document.querySelector('iframe')!.getAttribute('sandbox'),
      offScreen: document.querySelector('[id^=tempCanvasParent]'),
    }
  })
  // The form is gone but its button has stayed, and the link has lost its target. The style
  // element may remain, since rules in a shadow root do not reach the canvas. Of the three sandbox
  // permissions asked for, only `allow-forms` is left.
  expect(state).toEqual({
    ...{ hacked: false, canvas: 'block', left: ['style', 'img', 'a', 'button'], href: null },
    ...{ fits: true, sandbox: 'allow-forms', offScreen: null },
  })
  // the parser of inert markup reports what it would have refused
  for (const line of scene.takeComplaints()) expect(line).toContain('Content Security Policy')
})

test.each([
  ['orbit', true],
  ['panel', false],
  ['auto', false],
])('under the policy "%s", a pointer goes through a CSS3D panel: %s', async (pointerPolicy, goesThrough) => {
  // Four units wide and just as high, so it covers y from -2 to 2: a drag at 0 starts on it, one
  // at 4 beside it.
  const panel = {
    objType: 'css3dPanel',
    width: 200,
    height: 200,
    panelWidth: 4,
    content: { html: '<button>press</button>' },
  }
  const behind = { objType: 'box', halvixId: 'behind', events: { click: { script: 'self.hide()' } } }
  // Replaces the helper's `controls`, so dragging turns the camera here. Without damping the
  // camera rests once the mouse does, and positions can be compared.
  const controls = { enableDamping: false }
  await show([panel, behind], { controls, extensions: { css3d: { pointerPolicy } } })
  const frames = () => scene.frames(2)
  await frames() // the panel takes its place with the first
  await click(0, 0.2)
  await frames()
  // The box hides itself when the click arrives, so it is still visible exactly where the panel
  // keeps the click.
  expect(await stateOf('behind')).toEqual([!goesThrough, 0, 0, 0])
  const eye = () => page.evaluate(() => window.sample.runtime.camera.position.x)
  // Drags one unit to the right, 30 pixels, and tells whether the camera has moved.
  const drag = async (y: number) => {
    const before = await eye()
    await page.mouse.move(...place(0, y))
    await page.mouse.down()
    await page.mouse.move(...place(1, y))
    await page.mouse.up()
    await frames()
    return (await eye()) !== before
  }
  // Beside the panel a drag reaches the controls under every policy.
  expect([await drag(0), await drag(4)]).toEqual([goesThrough, true])
  // Properties are evaluated in order: the first count is taken before `dispose`, and the comma
  // puts the second behind it.
  const { inside, after } = await page.evaluate(() => {
    const count = () => document.querySelectorAll('.halvix-css3d-panel').length
    return { inside: count(), after: (window.sample.runtime.dispose(), count()) }
  })
  expect([inside, after]).toEqual([1, 0])
})

test('the intro covers the canvas until its last slide, or until a click', async () => {
  // A minute is longer than the test should take, so slides do not end by themselves here: the
  // first is skipped for its missing picture, the second waits for the click.
  const slides = [
    { type: 'image', url: '/missing.png', durationMs: 60_000 },
    { type: 'text', content: '<b>欢迎</b>', durationMs: 60_000 },
  ]
  // Kept as a promise, because the click that ends the intro has to come while the page is still
  // showing it.
  const showing = show([], { intro: { postLoad: { slides, fadeInMs: 20, fadeOutMs: 20 } } })
  // The tags appear as characters, so a slide of type `text` is not read as markup.
  await page.waitForFunction(() => document.querySelector('[role=dialog]')?.textContent === '<b>欢迎</b>')
  await click(0, 0)
  await showing
  expect(await page.$('[role=dialog]')).toBeNull()
  expect(scene.takeComplaints()).toEqual([
    '[sceneIntro] slide skipped: failed to load intro image: /missing.png',
  ])
})

test('an intro goes with its scene', async () => {
  const intro = { postLoad: { slides: [{ type: 'text', content: 'Hello', durationMs: 60_000 }] } }
  const left = await page.evaluate(async intro => {
    const { createJsonScene } = window.sample.engine
    const canvas = document.querySelector('canvas')!
    let dispose = () => {}
    // `onRuntimeReady` hands out the runtime while the load is still pending, which allows it to
    // be disposed in the middle of the intro.
    const loading = createJsonScene(
      { sceneConfig: { intro } },
      { canvas, onRuntimeReady: ({ runtime }) => void ({ dispose } = runtime) },
    )
    // Waits until the slide is written; disposing earlier would not test a visible intro.
    while (!document.querySelector('[role=dialog]')?.textContent) await new Promise(requestAnimationFrame)
    dispose()
    // The slide would last a minute, so the load can settle in time only if `dispose` has ended
    // the intro.
    await loading
    return document.querySelector('[role=dialog]')
  }, intro)
  expect(left).toBeNull()
})

test("music and sounds begin with the user's first click, and are heard until their scene goes", async () => {
  const sound = { objType: 'audio', url: '/tone.wav', autoplay: true, loop: true }
  await show([
    { ...sound, mode: 'BGM', halvixId: 'music', volume: 0.5 },
    { ...sound, halvixId: 'buoy', position: { x: 3 } },
  ])
  // Browsers hold sound back until the user has done something on the page.
  await click(0, 0)
  const heard = await page.evaluate(async () => {
    const { engine, runtime } = window.sample
    const listener = runtime.camera.userData.halvixAudioListener
    // Listens in at the point where all sounds of the scene meet, without changing what is heard.
    const analyser: AnalyserNode = listener.context.createAnalyser()
    listener.getInput().connect(analyser)
    // The highest sample within 300 ms, read once per frame. It starts from 0, so silence gives
    // exactly 0.
    const loudness = async () => {
      const samples = new Float32Array(analyser.fftSize)
      let most = 0
      for (const end = performance.now() + 300; performance.now() < end;) {
        await new Promise(requestAnimationFrame)
        analyser.getFloatTimeDomainData(samples)
        most = Math.max(most, ...samples)
      }
      return most
    }
    // Music hangs on the camera and sounds the same everywhere; the buoy stands in the scene at a
    // place of its own.
    const parents = ['music', 'buoy'].map(id => engine.getObjectByHalvixId(id, runtime.scene)?.parent?.type)
    const playing = await loudness()
    runtime.dispose()
    // This result is dropped on purpose: the round gives samples from before the disposal time to
    // run out, so that the next one measures silence.
    await loudness()
    return { parents, playing: playing > 0.01, after: await loudness(), left: runtime.camera.children.length }
  })
  expect(heard).toEqual({ parents: ['OrthographicCamera', 'Scene'], playing: true, after: 0, left: 0 })
})

test('what arrives later is added once, and the answer waits for it', async () => {
  // An empty scene first, so that whatever any scene fetches is already in the count.
  await show([])
  const fetched = () => page.evaluate(() => performance.getEntriesByType('resource').length)
  const before = await fetched()
  await show([{ objType: 'box' }, { objType: 'plane' }])
  expect(await fetched()).toBe(before) // neither fonts nor readers that nothing here needs
  const added = await page.evaluate(async () => {
    const { engine, runtime } = window.sample
    const context = engine.createCommandContext(runtime)
    const add = async (line: string) => (await engine.executeSceneCommand(context, `object.add ${line}`)).ok
    // Commands run one after another, and each answer is taken when its command has settled, so a
    // missing file can still turn it to false.
    const answers = [
      await add('descriptor={"objType":"audio","halvixId":"sound","url":"/tone.wav"}'),
      await add('descriptor={"objType":"plane","halvixId":"picture","material":{"textureUrl":"/red.png"}}'),
      await add('descriptor={"objType":"infoPanel","halvixId":"panel","type":"html","text":"a"}'),
      await add('descriptor={"objType":"audio","halvixId":"music","mode":"bgm","url":"/tone.wav"}'),
      await add('descriptor={"objType":"audio","url":"/missing.wav"}'),
    ]
    // Lists direct children of the scene, which is why `music` is not expected here but among the
    // stored records.
    const ids = runtime.scene.children.flatMap(child => child.userData.objJson?.halvixId ?? [])
    const { objectList } = engine.sceneToStandardJson(runtime.scene, {}, { runtimeTarget: runtime })
    return { answers, ids, stored: (objectList as { halvixId: string }[]).map(({ halvixId }) => halvixId) }
  })
  const ids = ['sound', 'picture', 'panel']
  expect(added).toEqual({
    answers: [true, true, true, true, false],
    ids: expect.arrayContaining(ids),
    stored: expect.arrayContaining([...ids, 'music']), // it hangs on the camera
  })
  // `arrayContaining` would overlook duplicates. Filtering and comparing the whole list shows that
  // each came once, and in the order of the commands.
  expect(added.ids.filter(id => ids.includes(id))).toEqual(ids)
  expect(scene.takeComplaints()).toEqual([expect.stringContaining('load failed: /missing.wav')])
})

test('a grid takes no click from what stands on it', async () => {
  // Rises by 3 if the click reaches it and stays where it is if the grid takes it.
  const box = { objType: 'box', halvixId: 'box', events: { click: { script: 'self.moveBy(0, 3)' } } }
  await show([box], { helpers: { grid: { size: 10 } } })
  await click(0, 0.1)
  await expect.poll(() => stateOf('box')).toEqual([true, 0, 3, 0])
})

test('a click runs a script that moves, waits and adds; hovering and keys are heard; an endless one ends', async () => {
  // The added sphere is the last step, so once it is there the move and the wait are over too.
  const script =
    'self.moveBy(0, 2)\nawait wait(30)\nrun object.add descriptor={"objType":"sphere","halvixId":"new"}'
  await show([
    {
      ...{ objType: 'box', halvixId: 'door', position: { x: -4 } },
      events: {
        click: { script },
        pointerover: { script: 'ref("lamp").hide()' },
        pointerout: { script: 'ref("lamp").show()' },
      },
    },
    {
      ...{ objType: 'box', halvixId: 'lamp', position: { x: 4 } },
      events: {
        keydown: { script: 'if (payload.key == "m") { self.moveBy(0, 1) }' },
        dblclick: { script: 'while (true) { }' },
      },
    },
    {
      objType: 'box',
      halvixId: 'page',
      position: { y: 4 },
      events: { click: { mode: 'javascript', script: 'document.title = "hacked"' } },
    },
  ])
  // The door leaves the place of the click and stands at y = 2 afterwards; the next two moves of
  // the mouse go to its new place and back to the empty one.
  await click(-4, 0)
  await expect.poll(() => stateOf('new')).toEqual([true, 0, 0, 0])
  expect(await stateOf('door')).toEqual([true, -4, 2, 0])
  await page.mouse.move(...place(-4, 2))
  await expect.poll(() => stateOf('lamp')).toEqual([false, 4, 0, 0])
  await page.mouse.move(...place(-4, 0))
  await expect.poll(() => stateOf('lamp')).toEqual([true, 4, 0, 0])
  await page.keyboard.press('m')
  // The script answers to `m` alone, so the lamp may rise by 1 and no further.
  await page.keyboard.press('n')
  await expect.poll(() => stateOf('lamp')).toEqual([true, 4, 1, 0])
  // Aimed at y = 1, where the key has just moved the lamp.
  await click(4, 1, { count: 2 })
  const heard: string[] = []
  // Taking complaints empties the list, so they are gathered across polls. `push` returns the new
  // length: 0 until something has been heard, after which the latest complaint is returned.
  const complaint = () => heard.push(...scene.takeComplaints()) && heard.at(-1)
  await expect.poll(complaint).toContain('EventScript exceeded maxSteps (1000)')
  await click(0, 4)
  await expect.poll(complaint).toContain('page scripts are switched off')
  // The script that would have changed the title was refused, as this scene was shown without
  // `enablePageScripts`.
  expect(await page.title()).toBe('Scene')
})

test('a scene that is drawn on demand shows what a click, a script or a command has changed', async () => {
  const script = 'self.moveBy(0, 2)\nawait wait(100)\nself.moveBy(0, 1)'
  const objectList = [{ objType: 'box', halvixId: 'box', events: { click: { script } } }]
  await show(objectList, { renderLoop: { scheduleMode: 'demand' }, renderer: { scheduleMode: 'demand' } })
  const drawn = () => page.evaluate(() => window.sample.runtime.renderer.info.render.frame)
  // Lets the drawings that belong to the load pass before counting.
  await scene.frames(5)
  const before = await drawn()
  await scene.frames(5)
  // Five idle frames add no drawing, so later ones must have a cause.
  expect(await drawn()).toBe(before)
  await click(0, 0)
  await expect.poll(() => stateOf('box')).toEqual([true, 0, 3, 0])
  // At least two more drawings: the moves lie 100 ms apart, and the second has to be shown as
  // well.
  await expect.poll(drawn).toBeGreaterThan(before + 1)
  const after = await drawn()
  // The command comes from outside any event, and has to cause a drawing just the same.
  await page.evaluate(async () => {
    const { engine, runtime } = window.sample
    const context = engine.createCommandContext(runtime)
    await engine.executeSceneCommand(context, 'object.add descriptor={"objType":"sphere"}')
  })
  await expect.poll(drawn).toBeGreaterThan(after)
})

test('a host that trusts its documents lets them run code of the page', async () => {
  // Each statement leaves its own mark: the position, the scene's name taken from `event`, and the
  // object's name set by a command.
  const script =
    'await wait(1); self.moveBy(1); ctx.scene.name = event; await runCommand("object.patch id=a partial={\\"name\\":\\"b\\"}")'
  // The script hangs on `scene.ready`, so it runs without any input. The third argument carries
  // the permission, which is an option of the host and not part of the document.
  await show(
    [{ objType: 'box', halvixId: 'a', events: { 'scene.ready': { mode: 'javascript', script } } }],
    {},
    { enablePageScripts: true },
  )
  const { scene, name } = await page.evaluate(({ scene } = window.sample.runtime) => ({
    scene: scene.name,
    name: scene.children.find(child => child.userData.objJson?.halvixId === 'a')?.name,
  }))
  expect([scene, name, await stateOf('a')]).toEqual(['scene.ready', 'b', [true, 1, 0, 0]])
})

test('a scene that is written back gives the same picture', async () => {
  const pictures = await page.evaluate(async () => {
    const { engine, fingerprint } = window.sample
    // One context serves all loads, so what an export leaves in it is there for the next load.
    const context = engine.createCommandContext()
    // Called without `json`, it relies on the document that the context holds after
    // `scene.export`. The canvas is never put on the page; drawing and reading need only its
    // context.
    const load = async (json?: object) => {
      const canvas = document.createElement('canvas')
      await engine.executeSceneCommand(context, { op: 'scene.load', args: { json, options: { canvas } } })
      // its picture arrives after the load
      const box = context.scene!.getObjectByName('crate')!
      // Without this wait a fingerprint could catch the crate bare and differ for no good reason.
      while (!Reflect.get(box, 'material').map) await new Promise(requestAnimationFrame)
      return fingerprint({ ...context } as never)
    }
    // Mixes kinds of record that have to survive writing: a library address, nested groups, a
    // panel, drawn text, an external scene, instances and geometries with children.
    const first = await load({
      assetLibrary: [{ id: 'red', url: '/red.png' }],
      sceneConfig: {
        canvasWidth: 200,
        canvasHeight: 150,
        scene: { background: '#203040' },
        camera: { fov: 40, position: { x: 2, y: 3, z: 6 }, lookAt: { x: 0.5, y: 0, z: 0 } },
        controls: { enabled: false },
        lights: [
          { type: 'hemisphere', color: '#bcd4ff', groundColor: '#443322', intensity: 2 },
          { type: 'directional', position: { x: 2, y: 5, z: 1 }, target: { x: 1, y: 0, z: 0 } },
        ],
      },
      objectList: [
        { name: 'crate', material: { textureUrl: 'lib://red', type: 'standard' }, rotation: { y: 0.5 } },
        {
          objType: 'group',
          position: { x: 1 },
          subScene: [{ objType: 'sphere', position: { y: 1 }, material: { color: '#46a758' } }],
        },
        {
          objType: 'infoPanel',
          panelBoxType: 'sprite',
          text: '你好',
          panelWidth: 1,
          panelHeight: 1,
          panel: { position: { x: -1.5, y: 0, z: 0 } },
        },
        { objType: 'text', mode: 'texture', content: '你好', billboard: true, position: { y: 1 } },
        { objType: 'externalModel', modelPath: '/balls.hvz', position: { x: -2, y: -1 } },
        { objType: 'sprite', width: 0.5, height: 1, material: { color: 'red' }, position: { x: 2 } },
        { objType: 'tube', points: [{ x: 0 }, { x: 1, y: 1 }, { x: 2 }], radius: 0.1, position: { y: -1 } },
        { objType: 'instanced', transforms: [{ position: { x: -1, z: -2 } }, { position: { x: 3, z: -2 } }] },
        {
          geometry: { type: 'TorusKnotGeometry', radius: 0.4, tube: 0.1 },
          material: { color: '#8e4ec6' },
          position: { x: -2, y: 1 },
          children: [{ geometry: { type: 'IcosahedronGeometry', radius: 0.2 }, material: {} }],
        },
      ],
    })
    const others = []
    // The second round writes out what was itself loaded from an export, so a loss that shows only
    // after repetition is found too.
    for (let round = 0; round < 2; round++) {
      await engine.executeSceneCommand(context, 'scene.export')
      others.push(await load())
    }
    return [first, ...others]
  })
  // Three equal fingerprints leave one entry in the set.
  expect(new Set(pictures).size).toBe(1)
})
