/*
 * Drives a real page through one shared desk to check how node plug-ins are installed, configured,
 * replaced, switched off and removed, and what becomes of the cards and wires that use them.
 * `change` posts to the server from within the page and then fires the event that open canvases
 * listen for; `shows` polls the screen, while `stored` reads the canvas file back through the
 * server. The desk is opened once, so plug-ins installed by one test are still there in the next,
 * and the tests therefore use their own plug-in names. After each test the collected page errors
 * must be empty.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { expectAccessible } from '#tests/support/accessibility'
import { text, wire } from '#tests/support/canvas-desk'
import { leadTo } from '#tests/support/lead-to'
import { openMediaDesk, type MediaDesk } from '#tests/support/media-desk'
import { buildSamplePlugin } from '#tests/support/sample-plugin'

/**
 * Set once before the first test and shared by all of them. The check after each test empties
 * `errors` with `splice(0)`, so that a failure in one test is not reported again in the next. The
 * closing hook uses `?.` because `app` is still undefined if opening failed.
 */
let app: MediaDesk
beforeAll(async () => void (app = await openMediaDesk()))
afterEach(() => expect(app.errors.splice(0)).toEqual([]))
afterAll(() => app?.[Symbol.asyncDispose]())

/**
 * Several canvases can be mounted at once, and those behind are inert. Without this prefix a
 * selector could find a card on a hidden canvas.
 */
const FRONT = '.canvas:not([inert])'
/**
 * A plug-in's node type is its install name behind `remote-`: `card('front', 'note')` is a node of
 * type `remote-note` with the id `front`. `data` starts empty, so a plug-in has to cope with
 * missing fields.
 */
const card = (id: string, name: string, x = 0, y = 0) => ({
  id,
  type: `remote-${name}`,
  position: { x, y },
  data: {},
})
/**
 * `$eval` throws while nothing matches the selector. The catch turns that into an empty text, so
 * polling goes on until the element appears and holds the words. Only the first match is read.
 */
const shows = (selector: string, words: string) =>
  expect
    .poll(() => app.page.$eval(selector, ({ textContent }) => textContent).catch(() => ''))
    .toContain(words)
const stored = (path: string) => app.ask<CanvasDocument>('GET', `files?path=${path}`)

/** As the settings do it; or `unheard`, as another window would. */
const change = (route: string, body: { name: string } & Record<string, unknown>, unheard = false) =>
  app.page.evaluate(
    async (route, body, unheard) => {
      // This function runs inside the page and can't see the variables of the test, which is why
      // `route`, `body` and `unheard` are handed over as arguments.
      const init = { method: 'POST', headers: { 'x-quorvex-workspace': '1' }, body: JSON.stringify(body) }
      const reply = await fetch(`/api/nodes/${route}`, init)
      // Throwing here rejects the `evaluate` call, so a refused change fails the test with the
      // server's own words.
      if (!reply.ok) throw new Error(await reply.text())
      // Only an install has an event of its own; `config`, `toggle` and `remove` all share the
      // other one.
      const event = route === 'install' ? 'quorvex:plugin-installed' : 'quorvex:node-config-updated'
      if (!unheard) dispatchEvent(new CustomEvent(event, { detail: { type: 'node', name: body.name } }))
    },
    route,
    body,
    unheard,
  )
/**
 * `force` goes with every install because tests put a second and third bundle under the same name,
 * as with `note`. The hand-written scripts carry their version only as displayed text.
 */
const install = (name: string, bundle: string) => change('install', { name, bundle, force: true })

/** A plug-in written by hand, which keeps what is typed to itself until it is asked. */
const notePlugin = (name: string, version: string, { before = '', ports = ['text'] } = {}) => `{
  const { framework: { h, ref }, nodeSkeleton, useNodeContext } = quorvexNodeHost
  quorvexNodes.${name} = {
    handles: ${JSON.stringify(ports.map(id => ({ id, type: 'source', dataType: 'STRING' })))},
    ${before.includes('await') ? 'async ' : ''}setup() {
      const { node, nodeProps, nodeEvent } = useNodeContext()
      const draft = ref(node.data.note ?? '')
      nodeEvent.on('save', reason => {
        if (reason !== 'reload') return
        if (window.busy) throw new Error('busy')
        node.data.note = draft.value
      })
      ${before}
      const field = () => h('input', { class: 'nodrag', value: draft.value, onInput: event => (draft.value = event.target.value) })
      return () => h(nodeSkeleton, nodeProps.value, () => [field(), h('p', '${version}: ' + draft.value)])
    },
  }
}`

test('the sample is installed in the settings, and its nodes work like our own', async () => {
  const { page } = app
  const sample = await buildSamplePlugin()
  writeFileSync(app.at('promptCard.umd.js'), sample)
  // Placed far to the right, so that the wire dragged later to x 520 ends on empty canvas and not
  // on this card.
  const generation = card('gen', 'imageGenerationNode', 1300)
  await app.show('sample.json', { nodes: [text('a', -2000, 0), text('b', 0, 600)] })
  // With nothing but text nodes on the canvas, the scripts that serve plug-ins must not have been
  // fetched. This has to be checked before the plug-in is installed or shown, since the resource
  // list keeps whatever was loaded.
  expect(
    await page.evaluate(() =>
      performance
        .getEntriesByType('resource')
        .map(({ name }) => name)
        .join(),
    ),
  ).not.toMatch(/plugin-libraries|node-extra-host|rich-text-host/)

  await leadTo(page, '?studio')
  await page.waitForSelector('.studio')
  await page.locator('.project-card').click()
  await page.waitForSelector('[data-canvas-ready]')
  await page.evaluate(
    () => void dispatchEvent(new CustomEvent('quor-desktop-settings', { detail: { panel: 'nodes' } })),
  )
  await app.click('安装插件')
  await app.upload('选择文件', 'promptCard.umd.js')
  await expectAccessible(page, '.plugin-dialog')
  await app.click('信任并安装', '配置 Prompt card')
  await page.locator('.plugin-dialog input').fill('golden hour')
  await app.click('保存')
  await page.waitForSelector('.plugin-dialog', { hidden: true })
  // The same file again has the same version, so the first attempt is turned down with an alert.
  // Only after the switch is set does the same button go through.
  await app.click('安装插件')
  await app.upload('选择文件', 'promptCard.umd.js')
  await app.click('信任并安装')
  await shows('.plugin-dialog [role=alert]', '不高于现有版本')
  await page.locator('.plugin-dialog .el-switch').click()
  await app.click('信任并安装')
  await page.waitForSelector('.plugin-dialog', { hidden: true })
  await page.locator('::-p-aria(导出 Prompt card)').click()
  // The read throws until the download has arrived, and the poll simply tries again. The exported
  // file must equal the uploaded one exactly.
  await expect.poll(() => readFileSync(join(app.desk.downloads, 'promptCard.umd.js'), 'utf8')).toBe(sample)
  await expectAccessible(page, '.settings')
  await page.keyboard.press('Escape')
  await app.click('添加节点')
  await page.locator('[role=menu] ::-p-text(Prompt card)').click()
  // `golden hour` was typed in the dialog after the install, so this shows that the plug-in's
  // settings reach a newly added card.
  await shows('.vue-flow__node output', '35 mm lens, golden hour')
  await expect.poll(async () => (await stored('sample.json')).nodes).toHaveLength(3)

  // by a wire into the void, and on into a generation's prompt
  await app.show('wired.json', { nodes: [text('fox', 0, 0, 'a fox'), generation] })
  // The drag starts at the middle of the port: its left edge plus half its width, its top plus
  // half its height. Dropping the wire on empty canvas opens the menu of nodes that can be added
  // there.
  const port = (await (await page.waitForSelector('[data-nodeid=fox].source'))!.boundingBox())!
  await app.drag([port.x + port.width / 2, port.y + port.height / 2], [520, 300])
  await page.locator('[role=menu] ::-p-text(Prompt card)').click()
  await app.click('Use the input')
  await shows('output', 'a fox, 35 mm lens, golden hour')
  // The height of this slider track comes from the stylesheet, so a positive value shows that the
  // widget styles apply within a plug-in's card.
  expect(await page.$eval('.el-slider__runway', ({ clientHeight }) => clientHeight)).toBeGreaterThan(0)
  // The open card must take up the new style through the event alone, without a reload.
  await change('config', { name: 'promptCard', config: { style: 'fog' } })
  await shows('output', 'lens, fog')

  const agent = app.conversation('wired.json')
  // The app chose this id when the card was added from the menu, so it has to be read from the
  // page. Only the sample draws an `output` element.
  const id = await page.$eval('.vue-flow__node:has(output)', node => node.getAttribute('data-id')!)
  await agent('connectNodes', {
    connections: [{ source: id, sourceHandle: 'text', target: 'gen', targetHandle: 'in' }],
  })
  const { path } = await agent('nodeTools', {
    nodeId: id,
    name: 'node:setSubject',
    args: { subject: 'asleep' },
  })
  expect(path).toMatch(`assets/${id}/`)
  expect(readFileSync(await app.fetchFile(path), 'utf8')).toBe('asleep, 35 mm lens, fog')
  // The generation has to list the sample among its references, which it can do only through the
  // connection that the agent made above.
  expect(
    JSON.stringify(await agent('nodeTools', { nodeId: 'gen', name: 'node:getReferences', args: {} })),
  ).toContain(id)

  // The click selects the card, which the duplicate shortcut works on. Undo must then bring the
  // file back to three nodes: the text, the generation and the sample.
  await page.click('output')
  await app.press('Control', 'd')
  await expect.poll(() => page.$$eval('output', all => all.length)).toBe(2)
  await app.press('Control', 'z')
  await expect.poll(async () => (await stored('wired.json')).nodes).toHaveLength(3)
  await app.open()
  await shows('output', 'asleep, 35 mm lens, fog')

  // Plug-ins belong to a project. The same node type in a second project shows the notice that the
  // plug-in has to be installed and enabled.
  const { project } = await app.ask<{ project: { id: string } }>('POST', 'projects', { name: 'Other' })
  await app.show('other.json', { nodes: [card('a', 'promptCard')] }, project.id)
  await shows('[data-id=a]', '请确认插件已安装并启用')
  await app.open()
})

test('a new version takes over what was typed, on all open canvases, unless a node refuses', async () => {
  const { page } = app
  await install('note', notePlugin('note', 'one', { ports: ['text', 'old'] }))
  await app.show('behind.json', { nodes: [card('behind', 'note')] })
  // The second wire leaves from the port `old`, which version one has and version two lacks, as
  // `notePlugin` gives only `text` by default.
  const edges = [wire('front', 'a'), { ...wire('front', 'b'), sourceHandle: 'old' }]
  await app.show('front.json', {
    nodes: [card('front', 'note'), text('a', 600, 0), text('b', 600, 400)],
    edges,
  })
  // `front` comes last on purpose: its field keeps the focus, and the keystrokes after the next
  // install depend on that.
  for (const name of ['behind', 'front']) {
    await page.locator(`[role=tab]::-p-text(${name})`).click()
    await page.locator(`${FRONT} [data-id=${name}] input`).fill(`typed ${name}`)
  }
  // the one who types goes on with the version that is there
  await install('note', notePlugin('note', 'two'))
  await page.keyboard.type(', all of it', { delay: 50 })
  await shows('[data-id=front]', 'one: typed front, all of it')
  // Leaving the field lets the waiting version in. The old body is asked to save with the reason
  // `reload` and writes its draft into `node.data.note`, from which the new body fills its own
  // draft.
  await page.keyboard.press('Tab')
  await shows('[data-id=behind]', 'two: typed behind')
  await shows('[data-id=front]', 'two: typed front, all of it')
  // The wire from `old` goes with its port; the one from `text` stays.
  await expect.poll(async () => (await stored('front.json')).edges.map(({ id }) => id)).toEqual(['front-a'])

  // While `busy` is set, the save handler of the running version throws. The card must then keep
  // that version and its text instead of losing the draft.
  await page.evaluate('window.busy = true')
  await install('note', notePlugin('note', 'three'))
  await app.says('note已安装，但当前节点无法刷新')
  await shows('[data-id=front]', 'two: typed front')
  await page.evaluate('window.busy = false')
  // Selecting the card brings up its refresh button. With `busy` cleared the same handover now
  // succeeds, and version three shows the text typed under version one.
  await page.click('[data-id=front] p')
  await app.click('刷新节点')
  await shows('[data-id=front]', 'three: typed front')
})

test('where connections run in a ring, an output that follows its input comes to rest', async () => {
  // Each card puts its own id before whatever it hears, so in a ring every round makes the text
  // longer: `ba` at `b` gives `aba` at `a`, then `baba` at `b`. Something outside the script has
  // to stop that.
  await install(
    'echo',
    `quorvexNodes.echo = {
      handles: [{ id: 'in', type: 'target', dataType: 'STRING' }, { id: 'text', type: 'source', dataType: 'STRING' }],
      setup() {
        const { framework: { h }, nodeSkeleton, useNodeContext } = quorvexNodeHost
        const { node, outputs, nodeProps, nodeEvent } = useNodeContext()
        const press = () => { throw new Error('out of ink') }
        nodeEvent.on('input:in', ([heard]) => (outputs.text = { dataType: 'STRING', value: node.id + (heard?.value ?? '') }))
        return () => h(nodeSkeleton, nodeProps.value, () => [h('output', outputs.text?.value), h('button', { class: 'nodrag', onClick: press }, 'Print')])
      },
    }`,
  )
  const { page } = app
  const ring = { nodes: [card('a', 'echo'), card('b', 'echo', 600)], edges: [wire('a', 'b')] }
  await app.show('ring.json', ring)
  // `a` hears nothing yet and gives `a`; `b` puts its id in front, which makes `ba`.
  await shows('[data-id=b]', 'ba')
  await app.conversation('ring.json')('connectNodes', {
    connections: [{ source: 'b', sourceHandle: 'text', target: 'a', targetHandle: 'in' }],
  })
  // The button throws when pressed. That the press gets through and its message appears shows that
  // the page still responds after the ring was closed.
  await page.locator('[data-id=a] button::-p-text(Print)').click()
  await app.says('out of ink')
})

test('wires stay until a body has added its own ports, however late it comes', async () => {
  // The script declares no ports, so the saved wire has nowhere to attach when the canvas opens.
  // `onMounted` is registered before the `await`, because Vue ties such hooks to a component only
  // during the synchronous part of `setup`.
  await install(
    'growing',
    `quorvexNodes.growing = { handles: [], async setup() {
      const { framework: { h, onMounted }, nodeSkeleton, useNodeContext } = quorvexNodeHost
      const { handles, nodeProps } = useNodeContext()
      onMounted(() => (handles.value = [{ id: 'text', type: 'source', dataType: 'STRING' }]))
      await new Promise(go => (window.go = go))
      return () => h(nodeSkeleton, nodeProps.value, () => handles.value.length + ' ports')
    } }`,
  )
  await app.show('growing.json', {
    nodes: [card('growing', 'growing'), text('a', 900, 0)],
    edges: [wire('growing', 'a')],
  })
  // `go` exists only once `setup` has reached its promise; calling it earlier would throw in the
  // page.
  await app.page.waitForFunction('window.go')
  await app.page.evaluate('go()')
  await shows('[data-id=growing]', '1 ports')
  expect((await app.look()).at(-1)).toBe(1)
})

test('a plug-in that is broken, switched off or gone spoils nothing but its own cards', async () => {
  const { page } = app
  // Five ways to misbehave: throwing while loading, defining no component, throwing while drawing,
  // staying in `setup` until `go()` is called, and drawing without the common frame or any
  // context.
  const scripts = {
    throwing: 'quorvexNodes; throw new Error("no luck")',
    silent: '// quorvexNodes',
    drawing: 'quorvexNodes.drawing = { render() { throw new Error("no brush") } }',
    waiting: notePlugin('waiting', 'late', { before: 'await new Promise(go => (window.go = go))' }),
    bare: 'quorvexNodes.bare = () => "no frame"',
  }
  for (const [name, script] of Object.entries(scripts)) await install(name, script)
  // Three cards to a row, 450 apart, with the second row at 300. Index 4 lands at x 450, y 300,
  // which leaves x 900 in that row for the text node.
  const nodes = Object.keys(scripts).map((name, index) =>
    card(name, name, (index % 3) * 450, index > 2 ? 300 : 0),
  )
  await app.show('broken.json', {
    nodes: [...nodes, text('a', 900, 300)],
    edges: [wire('waiting', 'a')],
    viewport: { x: 150, y: 220, zoom: 0.9 },
  })
  const agent = app.conversation('broken.json')
  await shows('[data-id=throwing] [role=alert]', '节点脚本加载失败：no luck')
  await shows('[data-id=silent] [role=alert]', '节点脚本未导出 silent 组件')
  await shows('[data-id=drawing] [role=alert]', 'no brush')
  await shows('[data-id=waiting]', '加载中')
  // The agent gets the card's own failure as an error and is not left waiting for a body that will
  // never be ready.
  await expect(agent('getNodeTools', { nodeIds: ['drawing'] })).rejects.toThrow('节点加载失败：no brush')
  await agent('getNodeTools', { nodeIds: ['bare'] }) // a body that asks for no context is ready all the same
  await page.evaluate('go()')
  await shows('[data-id=waiting]', 'late:')

  // The page is not told of this install, so the card can recover only through its own reload
  // button.
  await change('install', { name: 'drawing', bundle: notePlugin('drawing', 'mended'), force: true }, true)
  await page.locator('[data-id=drawing] ::-p-text(重新加载节点)').click()
  await shows('[data-id=drawing]', 'mended:')

  // `match` with the `g` flag gives a list of hits, or null when there are none. Only these two
  // names are looked for, so other plug-ins left by earlier tests don't matter.
  const offered = async () =>
    JSON.stringify(await agent('getCanvas', { include: ['nodeTypes'] })).match(/remote-(throwing|waiting)/g)
  expect(await offered()).toEqual(['remote-waiting'])
  await change('toggle', { name: 'waiting', enabled: false })
  expect(await offered()).toBeNull()
  // Switching a plug-in off takes it from the list of types on offer, but a card already on the
  // canvas goes on running.
  await shows('[data-id=waiting]', 'late:')

  await change('remove', { name: 'waiting' })
  await agent('deleteNodes', { nodeIds: ['silent'] }) // which saves
  const before = await stored('broken.json')
  await app.open()
  await app.says('画布里的 remote-waiting 需要先安装插件')
  await shows('[data-id=waiting] [role=alert]', '请确认插件已安装并启用')
  // This saves the canvas while the plug-in of `waiting` is absent. Its node and wire must come
  // through unchanged, so only `bare` may differ between the two files.
  await agent('deleteNodes', { nodeIds: ['bare'] })
  const after = await stored('broken.json')
  expect([after.nodes, after.edges]).toEqual([before.nodes.filter(({ id }) => id !== 'bare'), before.edges])
  await install('waiting', notePlugin('waiting', 'back'))
  await shows('[data-id=waiting]', 'back:')
  expect((await app.look()).at(-1)).toBe(1)
})

test('scripts find what the guide promises, under its names', async () => {
  // The script notes the sorted member names of each object it is given. It also checks that each
  // service is found under both its plain name and the matching `Symbol.for` key, and that both
  // give the same object.
  await install(
    'probe',
    `quorvexNodes.probe = { setup() {
      const { framework: { inject }, useNodeContext, nodeSkeleton } = quorvexNodeHost
      const context = useNodeContext()
      const services = ['workspaceFiles', 'batchCanvasHistory', 'nodeConfig', 'reloadRemoteNode']
      window.found = {
        ...Object.fromEntries(
          Object.entries({ quorvexNodeHost, quorvexRichTextHost, context, files: context.files, frame: nodeSkeleton.props })
            .map(([name, members]) => [name, Object.keys(members).sort().join(' ')]),
        ),
        services: services.every(name => inject(name) && inject(name) === inject(Symbol.for(name))),
      }
      return () => 'probed'
    } }`,
  )
  await app.show('probe.json', { nodes: [card('probe', 'probe')] })
  await app.says('probed')
  // `frame` is taken out because it is held to a looser rule. The rest must match exactly, so
  // adding a member to the host fails this test just as removing one does.
  const { frame, ...found } = (await app.page.evaluate('found')) as Record<string, string>
  expect(found).toEqual({
    quorvexNodeHost:
      'framework graphView nodeSkeleton showErrorToast useNodeContext useNodeDataFlow useNodeEvent widgetKit zod',
    quorvexRichTextHost:
      'core findAndReplace framework highlight image list markdown markdownParser model sanitizer starterKit state subscript superscript table textAlign view',
    context:
      'ai config ffmpeg files handles id node nodeEvent nodeProps nodeTools outputs previewReady updateNodeInternals',
    files: 'getWorkspaceFiles removeNodeFiles retainMedia uploadFile useFileName useFileUrl',
    services: true,
  })
  const inputs =
    'label modelLabel mediaMeta mediaMetaTitle handles outputs icon loading previewReady topWidth bottomWidth downloadUrl downloadName fullscreenDisabled mediaFrameHeight topVisible bottomVisible'
  // The frame may have further props, but none of these may go missing.
  expect(frame!.split(' ')).toEqual(expect.arrayContaining(inputs.split(' ')))
})
