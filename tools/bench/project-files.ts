/*
 * Runs comparisons inside throwaway projects and times the workspace's file operations there:
 * listing, merging a canvas, taking a stream and removing. A shared function creates the folder,
 * the store and the file layer, hands them to the comparison and clears them away; the media and
 * remake comparisons go through it too. Test data is prepared outside the timed functions, so the
 * figures hold only the operation itself.
 */
import { createWriteStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { flushFile } from '#runtime-core/atomic-file'
import { LocalStore } from '#adapters/store/local-store'
import { type DesktopWorkspaceFiles, openDesktopFiles } from '#adapters/workspace/workspace-files'
import { fastest, type Comparison } from './comparison.ts'

/**
 * The file layer is opened on this same database, so rows inserted directly are the ones it lists.
 * The folder also takes scratch files for the bare side.
 */
type Project = { folder: string; database: LocalStore; files: DesktopWorkspaceFiles }

/** The list of a project with 10,000 files, against the bare query. */
export function compareFileList() {
  return inProject(async ({ database, files }) => {
    const add = `INSERT INTO workspace_files (user_id, project_id, path, mime, revision, updated_at)
      VALUES ('local', 'default', ?, 'image/png', ?, ?)`
    // One transaction spares a commit for each of the 10,000 rows. Only the table is filled; no
    // pictures are written.
    await database.transaction(async () => {
      for (let at = 0; at < 10_000; at++)
        await database.run(add, `folder${at % 50}/${at}.png`, crypto.randomUUID(), new Date().toISOString())
    })
    await files.listSnapshot() // names them
    const query = `SELECT path, mime, size, revision, updated_at, display_name, original_name, name_revision,
      name_source, asset_tags, asset_tags_revision FROM workspace_files
      WHERE user_id = ? AND project_id = ? ORDER BY path`
    const bare = await fastest(async () => JSON.stringify(await database.all(query, 'local', 'default')))
    // Writing notes.txt with new random text changes the project, so the list cannot simply be the
    // one given before.
    const ours = await fastest(
      async () => JSON.stringify(await files.listSnapshot()),
      10,
      () => files.upsert('notes.txt', 'text/plain', Buffer.from(crypto.randomUUID())),
    )
    return { name: 'List of 10,000 files', unit: 'ms', ours, bare, goal: 'under 3' }
  })
}

/** A canvas of 2,000 nodes that somebody else has changed, against reading and writing its text once. */
export function compareCanvasMerge() {
  return inProject(async ({ folder, files }) => {
    const data = { label: 'A picture', prompt: 'a few words '.repeat(15), model: { name: 'm', size: [1, 2] } }
    const nodes = Array.from({ length: 2000 }, (_, at) => ({
      id: `n${at}`,
      position: { x: at, y: at },
      data,
    }))
    // Dropping the first node shifts the indexes by one, so each edge leads to the next node: e0
    // joins n0 to n1, and 2,000 nodes give 1,999 edges.
    const edges = nodes.slice(1).map(({ id }, at) => ({ id: `e${at}`, source: `n${at}`, target: id }))
    const base = { quorvexCanvas: true, nodes, edges, viewport: { x: 0, y: 0, zoom: 1 } }
    const text = JSON.stringify(base)
    await files.upsert('board.json', 'application/json', Buffer.from(text))
    const copy = join(folder, 'copy.json')
    const bare = await fastest(async () => {
      writeFileSync(copy, JSON.stringify(JSON.parse(text)))
      await flushFile(copy)
    })
    let changed = 0
    const ours = await fastest(() => {
      // The first argument is read before changed++ takes effect, so both refer to the same node.
      // Each run edits another node of the untouched original. From the second run on, the stored
      // board thus holds earlier edits that base lacks, and the outdated revision keeps the save
      // from passing as one made on the latest text.
      const mine = nodes.with(changed, { ...nodes[changed++]!, data: { ...data, label: 'Mine' } })
      const canvas = { ...base, nodes: mine }
      return files.mutate({
        operation: 'saveCanvas',
        path: 'board.json',
        revision: 'old',
        base,
        canvas,
      })
    })
    return { name: 'Merge of a 2,000-node canvas', unit: 'ms', ours, bare, goal: 'under 4' }
  })
}

/** A stream into the project, against the same stream into a file. */
export function compareUpload() {
  return inProject(async ({ folder, files }) => {
    // 65,536 bytes times 16 make 1 MiB, so 256 of them are 4,096 chunks. They are all this one
    // buffer, which keeps the source cheap.
    const chunk = Buffer.alloc(65_536, 7)
    const megabytes = 256
    // A function and not a stream, because a stream can be read only once and each round needs a
    // new one.
    const source = () => Readable.from(Array.from({ length: megabytes * 16 }, () => chunk))
    const write = (stream: Readable) =>
      files.writeStream({ path: 'a.mp4', mime: 'video/mp4', stream, overwrite: true })
    // With flush the data is forced to disk before the file closes, so the bare figure includes
    // that wait.
    const plain = (stream: Readable) =>
      pipeline(stream, createWriteStream(join(folder, 'a'), { flush: true }))
    // Turns the shortest time into a rate: 512 ms give 256 × 1000 / 512 = 500. Unlike in the other
    // comparisons here, more is better, so the goal is a lower bound.
    const rate = async (use: (stream: Readable) => Promise<unknown>) =>
      (megabytes * 1000) / (await fastest(() => use(source())))
    return {
      name: 'Upload',
      unit: 'MB/s',
      ours: await rate(write),
      bare: await rate(plain),
      goal: 'over 0.7',
    }
  })
}

/** A removal beside 200 canvases that were read before, against reading them once more. */
export function compareInUseTest() {
  return inProject(async ({ files }) => {
    const write = (path: string, text: string) => files.upsert(path, 'application/json', Buffer.from(text))
    // Each canvas names 200 notes, 40,000 references in all, and none of them is the file being
    // removed.
    const nodes = Array.from({ length: 200 }, (_, at) => ({
      id: `n${at}`,
      data: { textPath: `notes/${at}.md`, prompt: 'a few words '.repeat(15) },
    }))
    const text = JSON.stringify({ quorvexCanvas: true, nodes, edges: [] })
    const canvases = Array.from({ length: 200 }, (_, at) => `${at}.json`)
    for (const path of canvases) await write(path, text)
    // Has to run before the removals are timed, as these reads are what makes the canvases already
    // read by then.
    const bare = await fastest(async () => {
      for (const path of canvases) JSON.parse((await files.read(path)).bytes.toString())
    })
    // The removal reads this variable when it is called. A removed file cannot be removed again,
    // so a.txt is written anew as the preparation, and the revision from that write is the one the
    // removal names.
    let revision = ''
    const remove = () => files.mutate({ operation: 'remove', path: 'a.txt', revision, discard: true })
    const ours = await fastest(remove, 10, async () => (revision = await write('a.txt', 'a')))
    return { name: 'Removal beside 200 canvases', unit: 'ms', ours, bare, goal: 'under 0.5' }
  })
}

/**
 * The media root is set for the whole process, so comparisons using this function must run one
 * after another. It is set before the file layer is opened.
 */
export async function inProject(compare: (project: Project) => Promise<Comparison>) {
  const folder = mkdtempSync(join(tmpdir(), 'quor-bench-'))
  process.env.KVT_MEDIA_ROOT = join(folder, 'projects')
  const database = await LocalStore.open(folder)
  try {
    // Awaiting here holds back the cleanup; returning the bare promise would close the database
    // under a comparison still running.
    return await compare({ folder, database, files: openDesktopFiles(database) })
  } finally {
    // Closed before the folder goes, since the store was opened in it.
    await database.close()
    rmSync(folder, { recursive: true })
  }
}
