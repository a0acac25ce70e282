import { takeCanvasChannel } from '#tests/support/canvas-channel'
import { openCanvasDesk, text } from '#tests/support/canvas-desk'
import { toolWorkspaceFiles } from '#workspace-core/tools/tool-workspace-files'
import { fastest, type Comparison } from './comparison.ts'
import { inProject } from './project-files.ts'

/** What an agent waits for, from the main process to the window and back, on small canvases and large ones. */
export async function compareAgentCalls(): Promise<Comparison[]> {
  const app = await openCanvasDesk()
  await using _desk = app.desk
  using channel = await takeCanvasChannel(app.page)
  app.page.setDefaultTimeout(120_000)

  async function onCanvas(count: number) {
    const path = `${crypto.randomUUID()}.json`
    const nodes = Array.from({ length: count }, (_, at) =>
      text(`n${at}`, (at % 40) * 400, Math.floor(at / 40) * 300),
    )
    await app.show(path, { nodes })
    return channel.conversation(path)
  }

  async function reading(count: number) {
    const call = await onCanvas(count)
    const nodeIds = Array.from({ length: 20 }, (_, at) => `n${at * 9}`)
    return fastest(() => call('getCanvasNodes', { nodeIds }))
  }

  async function adding(calls: number) {
    const call = await onCanvas(400)
    await call('getCanvas')
    const start = performance.now()
    for (let at = 0; at < calls; at++)
      await call('addNode', { type: 'remote-textNode', position: { x: at * 400, y: -400 } })
    return performance.now() - start
  }

  const unit = 'ms'
  return [
    {
      name: 'An agent reads 20 of 2,000 nodes, or of 200',
      unit,
      bare: await reading(200),
      ours: await reading(2000),
      goal: 'at most 3',
    },
    {
      name: 'An agent adds 100 nodes to 400, or 10',
      unit,
      bare: await adding(10),
      ours: await adding(100),
      goal: 'at most 12',
    },
  ]
}

/** A tool's write among 10,000 files, against one among 1,000. */
export function compareGuardedWrite() {
  return inProject(async ({ database, files }) => {
    const add = `INSERT INTO workspace_files (user_id, project_id, path, mime, revision, updated_at)
      VALUES ('local', 'default', ?, 'image/png', ?, ?)`
    async function writingAfter(more: number) {
      await database.transaction(async () => {
        for (let at = 0; at < more; at++)
          await database.run(add, `folder${more}/${at}.png`, crypto.randomUUID(), new Date().toISOString())
      })
      return fastest(() =>
        toolWorkspaceFiles(files).files.upsert('notes.txt', 'text/plain', Buffer.from('a')),
      )
    }
    const bare = await writingAfter(1000)
    const name = 'A guarded write among 10,000 files, or 1,000'
    return { name, unit: 'ms', bare, ours: await writingAfter(9000), goal: 'at most 12' }
  })
}
