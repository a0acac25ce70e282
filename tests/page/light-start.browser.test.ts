import { globSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { openCanvasDesk } from '#tests/support/canvas-desk'
import { chatHands } from '#tests/support/chat-hands'
import { builtPage } from '#tools/setup/page-build'

/** Notes each module that the main process loads. */
const NOTE_MODULES = `
  import { appendFileSync } from 'node:fs'
  import { registerHooks } from 'node:module'
  registerHooks({
    load(url, context, next) {
      appendFileSync(process.env.LOADED_MODULES, url + '\\n')
      return next(url, context)
    },
  })`

const folder = mkdtempSync(join(tmpdir(), 'quorvex-light-'))
const loadedModules = join(folder, 'modules')
vi.stubEnv('LOADED_MODULES', loadedModules)
vi.stubEnv('NODE_OPTIONS', `--import=data:text/javascript,${encodeURIComponent(NOTE_MODULES)}`)
afterAll(() => rmSync(folder, { recursive: true }))

/** What the main process has loaded to call a model, to run its tools or to serve outside agents. */
const agentLibraries = () => {
  const libraries =
    /(?<=node_modules\/)(openai|@earendil-works\/pi-(coding-agent|mcp)|@modelcontextprotocol)\b/g
  return new Set(readFileSync(loadedModules, 'utf8').match(libraries))
}

/** How much of an area's code these scripts hold, by its longer texts; short ones are other areas' as well. */
function shareOf(area: string, scripts: Set<string>) {
  const tables = globSync(`renderer/${area}/**/messages.en.json`).map(file => readFileSync(file, 'utf8'))
  const texts = tables.flatMap(table => Object.keys(JSON.parse(table))).filter(text => text.length > 9)
  const code = codeOf(scripts)
  return texts.filter(text => code.includes(text)).length / texts.length
}

/** Without the tables of translations, which hold everybody's texts. */
const codeOf = (scripts: Set<string>) =>
  [...scripts]
    .filter(name => !name.startsWith('en-'))
    .map(name => readFileSync(join(builtPage(), 'assets', name), 'utf8'))
    .join('\n')

test('an empty canvas loads neither chat, documents, stages and video tools nor agents’ libraries', async () => {
  writeFileSync(loadedModules, '')
  const { desk, page, signIn, open, settled } = await openCanvasDesk('?canvas', { watchesRequests: true })
  await using _ = desk
  const scripts = new Set<string>()
  page.on('request', request => {
    const [, name] = /\/assets\/([^/]+\.js)$/.exec(request.url()) ?? []
    if (name) scripts.add(name)
  })
  await signIn()
  await open()
  await page.waitForSelector('.agent-button__round')
  await settled(async () => scripts.size)

  for (const area of ['agent-chat', 'documents', 'director', 'canvas/tools/video', 'canvas/tools/ffmpeg'])
    expect(shareOf(area, scripts), area).toBeLessThan(0.05)
  expect(codeOf(scripts)).not.toContain('THREE.')
  expect(agentLibraries()).toEqual(new Set())

  // the same eyes see what a first message brings
  const chat = chatHands(page)
  await chat.open()
  await chat.send('!say Here')
  await expect.poll(() => chat.rows()).toContain('Here')
  expect(shareOf('agent-chat', scripts)).toBeGreaterThan(0.3)
  expect(agentLibraries()).toContain('openai')
})
