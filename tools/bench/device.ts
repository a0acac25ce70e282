/*
 * Compares three of the device tools with plain counterparts: searching files, taking a snapshot
 * of a page, and copying a large file in and out. Each function builds its own input, in a
 * temporary folder or on a local server, and lets it go when it ends. `fastest` times both sides,
 * with fewer rounds the more a round costs.
 */
import { randomBytes } from 'node:crypto'
import {
  appendFileSync,
  createReadStream,
  createWriteStream,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { mkdtempDisposable } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { SerializedAXNode } from 'puppeteer-core'
import { createBrowserRuntime } from '#adapters/browser/browser-runtime'
import { findBrowser } from '#adapters/browser/find-browser'
import { launchBrowser } from '#adapters/browser/launch-browser'
import { localSearchTools } from '#adapters/computer/search/search-tools'
import { exportToDevice, importFromDevice } from '#adapters/computer/transfer/transfer-files'
import { LocalStore } from '#adapters/store/local-store'
import { openDesktopFiles } from '#adapters/workspace/workspace-files'
import { openServer } from '#tests/support/open-server'
import { toolWorkspaceFiles } from '#workspace-core/tools/tool-workspace-files'
import { fastest, type Comparison } from './comparison.ts'

/**
 * Nobody holds its controller, so it cannot abort; it fills the place of a signal where the tools
 * take one.
 */
const never = new AbortController().signal

/** `grep` over 20,000 small files, against a loop that reads and tests them. */
export async function compareDeviceGrep(): Promise<Comparison> {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'quorvex-bench-'))
  for (let index = 0; index < 20_000; index++) {
    // The first hundred files each make their folder just before they are written into it; file
    // 12,345 later goes into folder 45.
    if (index < 100) mkdirSync(join(folder.path, `${index}`))
    writeFileSync(join(folder.path, `${index % 100}/${index}.txt`), 'A line of a small file.\n'.repeat(40))
  }
  const [, grep] = localSearchTools(folder.path)
  // The pattern occurs in no file, so neither side can stop at a match and both must look through
  // all 20,000. The limit lies above that number.
  const ours = await fastest(() => grep!.execute('', { pattern: 'needle\\d', maxEntries: 30_000 }, never), 3)
  const bare = await fastest(
    () =>
      readdirSync(folder.path, { recursive: true, withFileTypes: true }).filter(
        entry => entry.isFile() && /needle\d/.test(readFileSync(join(entry.parentPath, entry.name), 'utf8')),
      ),
    3,
  )
  return { name: 'Grep on the device', unit: 'ms', ours, bare, goal: 'at most 3' }
}

/** The agent's snapshot of a long page, against the library's with 60 handles. */
export async function compareDeviceSnapshot(): Promise<Comparison> {
  const html = '<p>A paragraph with <a href="/">a link</a> and <button>a button</button></p>'.repeat(1000)
  await using server = createServer((_request, response) =>
    response.setHeader('content-type', 'text/html').end(html),
  )
  const url = await openServer(server)

  // The page is opened outside the timing, and this browser is closed before the other one starts,
  // so the two do not compete.
  const runtime = createBrowserRuntime()
  await runtime.execute('.', 'bench', { action: 'open', url })
  const ours = await fastest(() => runtime.execute('.', 'bench', { action: 'snapshot' }), 5)
  await runtime.closeAll()

  const { context, close } = await launchBrowser(await findBrowser(''), false, never)
  const page = await context.newPage()
  await page.goto(url)
  // Lists a node before its children, in the order of the page, so the slice below takes the first
  // 60 from the top.
  const flat = (node: SerializedAXNode): SerializedAXNode[] => [node, ...(node.children ?? []).flatMap(flat)]
  const bare = await fastest(async () => {
    // Taken anew in each round, so the tree is part of the time along with the handles.
    const nodes = flat((await page.accessibility.snapshot({ includeIframes: true }))!)
    await Promise.all(nodes.slice(0, 60).map(node => node.elementHandle()))
  }, 5)
  await close()
  return { name: 'Snapshot in the agent’s browser', unit: 'ms', ours, bare, goal: 'at most 2' }
}

/** A gigabyte into the project and out again, against a streamed copy. */
export async function compareDeviceTransfer(): Promise<Comparison[]> {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'quorvex-bench-'))
  const [source, copy] = [join(folder.path, 'film.mp4'), join(folder.path, 'copy')]
  const piece = randomBytes(2 ** 20)
  // Appends 1,024 pieces of one MiB; the gigabyte is never in memory, which would spoil the
  // reading of it below.
  for (let count = 0; count < 1024; count++) appendFileSync(source, piece)
  const { KVT_MEDIA_ROOT: mediaRoot = '' } = process.env
  process.env.KVT_MEDIA_ROOT = join(folder.path, 'projects')
  const store = await LocalStore.open(folder.path)
  const { files } = toolWorkspaceFiles(openDesktopFiles(store))
  const scope = { files, project: 'default', scratch: folder.path }

  // One round only, as each moves a gigabyte.
  const bare = await fastest(() => pipeline(createReadStream(source), createWriteStream(copy)), 1)
  // Frees the path, which the export then writes to itself.
  rmSync(copy)
  // Taken after the plain copy, so that what the copy left in memory does not count against the
  // tools.
  const before = process.memoryUsage.rss()
  let [peak, path] = [before, '']
  // Samples every 20 ms when the event loop is free, so a shorter peak may be missed. `using`
  // clears the timer when the function ends; left running, it would keep the process alive.
  using _watch = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 20)
  // `fastest` returns only the time, so the work itself puts the new path into the outer variable.
  // The export needs it and must come second.
  const imported = await fastest(
    async () => ({ path } = await importFromDevice(scope, source, undefined, never)),
    1,
  )
  const exported = await fastest(() => exportToDevice(scope, path, copy, never), 1)
  await store.close()
  process.env.KVT_MEDIA_ROOT = mediaRoot
  return [
    { name: 'Import from the device', unit: 'ms', ours: imported, bare, goal: 'at most 3' },
    { name: 'Export to the device', unit: 'ms', ours: exported, bare, goal: 'at most 3' },
    {
      name: 'Memory for both, against the file',
      unit: 'MB',
      ours: (peak - before) / 2 ** 20,
      bare: 1024,
      goal: 'under 0.2',
    },
  ]
}
