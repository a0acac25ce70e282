/*
 * Renames and copies files and folder trees. Both entry points turn their routes into a plan of
 * moves, one for each row, and give relocate() that plan and a function that changes one row. New
 * contents are staged under their new paths before the transaction and matched to the rows by that
 * path inside it. The revision check in sourceTree() ties the two together: when the source has
 * changed in between, the second plan is refused and the staged contents are not used.
 */
import type { MutationReply, WorkspaceMutation } from '#contracts/api/files'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { isRecord } from '#contracts/json'
import { isMarkdownFile, isWithin } from '#contracts/workspace/workspace-path'
import { assertWorkspaceTreeSnapshot } from '#contracts/workspace/workspace-tree'
import { prepareCanvasCopies } from '#creative-core/canvas-copies'
import { rebaseMarkdownPaths } from '#creative-core/markdown/markdown-rebase'
import type { Staging } from '#workspace-core/contents/staging'
import type { StagedFile } from '#workspace-core/contents/streamed-media'
import type { FileRow } from '#workspace-core/file-index'
import { isFolder } from '#workspace-core/file-index'
import type { FileScope } from '#workspace-core/file-scope'
import type { FileStore } from '#workspace-core/file-store'
import { WORKSPACE_FILE_MAX_BYTES } from '#workspace-core/file-types'
import { inParallel } from '#workspace-core/in-parallel'
import { assertFileSize, hasFileAbove } from './write-files.ts'

export const CHANGED_ELSEWHERE = '文件已在其他页面更新，请刷新后再编辑；当前改动未覆盖在线数据'

/** Where a file or folder goes, or its copy. */
type Route = Pick<WorkspaceMutation, 'path' | 'revision' | 'sourceEntries' | 'canvasCopies'> & {
  target: string
}
/** One row's part in it. */
type Move = { row: FileRow; next: string; route: Route }
/** What a file becomes on the way. Blobs that stay as they are need none. */
type NewContent = StagedFile & { rewritten: boolean; mime: string }

/** Moves a file or folder; documents in it keep pointing at what they pointed at. */
export async function renameTree(
  store: FileStore,
  scope: FileScope,
  mutation: WorkspaceMutation,
): Promise<MutationReply> {
  const route: Route = { ...mutation, target: store.index.path(mutation.target) }
  const plan = async () => {
    const rows = await sourceTree(store, scope, route)
    // Asked for a rename alone, since a copy leaves the source where its users expect it.
    await store.use.assertUnused(scope, route.path, { kind: 'rename' })
    return routeRows(store, scope, rows, route)
  }
  return relocate(store, scope, mutation, plan, async ({ row, next }, content) => {
    // Content that was merely brought into a blob has the same bytes, so the file keeps its
    // revision and a page that has it open isn't out of date. Rewritten links are a real change
    // and get a new one.
    const revision = content?.rewritten ? crypto.randomUUID() : row.revision
    await store.index.move(scope, row.path, { ...row, ...placeOf(row, content), path: next, revision })
    // The old content is let go after the row has stopped naming it.
    if (content) await store.contents.release(scope, [row], 'replaced')
    return revision
  })
}

/** Copies files and folders; every canvas among them must come as an independent copy. */
export async function copyTrees(
  store: FileStore,
  scope: FileScope,
  mutation: WorkspaceMutation,
): Promise<MutationReply> {
  // Without `copies` the mutation is itself the one route and brings its sourceEntries and
  // canvasCopies along. Routes of a batch have a path, a target and a revision, nothing more.
  const routes = mutation.copies === undefined ? [mutation as Route] : readBatch(store, mutation.copies)
  for (const route of routes) store.index.path(route.target)
  const plan = async () => {
    const moves: Move[] = []
    for (const route of routes) {
      const rows = await sourceTree(store, scope, route)
      if (mutation.copies && rows.some(isFolder)) throw failure('批量素材复制只支持普通文件')
      moves.push(...(await routeRows(store, scope, rows, route)))
    }
    return moves
  }
  return relocate(store, scope, mutation, plan, async ({ row, next }, content) => {
    const revision = crypto.randomUUID()
    const mime = content?.mime ?? row.mime
    await store.index.put(scope, { ...placeOf(row, content), path: next, mime, revision })
    return revision
  })
}

/** The rows that a change of a file or folder touches, when they are still those that the page saw. */
export async function sourceTree(
  { index }: FileStore,
  scope: FileScope,
  change: Pick<WorkspaceMutation, 'path' | 'revision' | 'sourceEntries'>,
) {
  // A path without a row of its own counts as revision null, and the page must say so: leaving the
  // revision out is refused. With null and nothing below the path either, the answer is 404
  // further down.
  const row = await index.row(scope, index.path(change.path))
  if (change.revision === undefined || change.revision !== (row?.revision ?? null))
    throw failure(CHANGED_ELSEWHERE, 409)
  const rows = await index.tree(scope, change.path)
  assertWorkspaceTreeSnapshot(change.path, rows, change)
  if (!rows.length) throw failure('文件不存在', 404)
  return rows
}

/**
 * The frame of both. The plan is made twice: first to refuse at once and to prepare the contents, which may be many
 * gigabytes, then in the transaction, which changes names and rows only.
 */
async function relocate(
  store: FileStore,
  scope: FileScope,
  mutation: WorkspaceMutation,
  plan: () => Promise<Move[]>,
  change: (move: Move, content: NewContent | undefined) => Promise<string>,
) {
  await using staging = await store.contents.blobs.staging()
  const contents = await prepareContents(store, scope, mutation, await plan(), staging)
  // The `await` matters: without it, leaving the function would dispose of the staging area while
  // the transaction was still using it.
  return await store.database.transaction(async () => {
    await store.hooks.userMutationGuard?.(scope.project, mutation)
    const moves = await plan()
    // Before any row changes, because adopt() reuses a blob already in place when a row names it.
    // Rows written first would make an unnamed leftover look like one in use.
    await store.contents.blobs.adopt(contents.values())
    const entries = []
    for (const move of moves)
      entries.push({ path: move.next, revision: await change(move, contents.get(move.next)) })
    const files = moves.map(({ row, next }) => ({
      path: next,
      mime: row.mime,
      created: true,
      from: row.path,
    }))
    const kind = mutation.operation === 'rename' ? 'rename' : 'copy'
    await store.hooks.indexed?.(scope.project, files, { kind, mutation })
    return { revision: null, entries }
  })
}

/** New contents by new path: documents with other links, independent canvases, and an earlier version's files. */
async function prepareContents(
  store: FileStore,
  scope: FileScope,
  mutation: WorkspaceMutation,
  moves: readonly Move[],
  staging: Staging,
) {
  const canvases =
    mutation.operation === 'rename' ? new Map<Move, Uint8Array>() : await copiedCanvases(store, scope, moves)
  const contents = new Map<string, NewContent>()
  await inParallel(moves, async move => {
    const { row, next } = move
    if (isFolder(row)) return
    const canvas = canvases.get(move)
    // The order decides: an independent canvas comes first, then a document with new links, and
    // what is left keeps its bytes and differs by where they are stored.
    const rewritten = canvas ?? (await relocatedMarkdown(store, scope, move))
    const mime = canvas ? 'application/json' : row.mime
    if (rewritten) {
      contents.set(next, { ...(await staging.bytes(rewritten)), rewritten: true, mime })
      return
    }
    if (row.inRow) {
      const { bytes } = await store.reader.read(scope, row.path)
      contents.set(next, { ...(await staging.bytes(bytes)), rewritten: false, mime })
      return
    }
    // Looked up even for a blob, so that missing content is refused before the transaction. A blob
    // that is there needs no staging, as the new row names the same hash; a plain file is copied,
    // which leaves the original in place if the change fails.
    const source = await store.contents.find(scope, row)
    if (!source) throw failure('文件不存在', 404)
    if (row.blob) return
    contents.set(next, { ...(await staging.copy(source.path)), rewritten: false, mime })
  })
  return contents
}

async function copiedCanvases({ reader }: FileStore, scope: FileScope, moves: readonly Move[]) {
  // Keyed by move, not by path: a batch may copy one source to several targets, and each route has
  // its own canvases. Within one route a source path occurs once, so there the path is enough.
  const canvases = new Map<Move, Uint8Array>()
  for (const [route, tree] of Map.groupBy(moves, move => move.route)) {
    const readBytes = async (path: string) => (await reader.read(scope, path)).bytes
    const rows = tree.map(move => move.row)
    const copies = await prepareCanvasCopies(rows, route, readBytes, WORKSPACE_FILE_MAX_BYTES)
    for (const move of tree) {
      const bytes = copies.get(move.row.path)
      if (bytes) canvases.set(move, bytes)
    }
  }
  return canvases
}

/** A document's text with links that still resolve from its new place; undefined when they do as they are. */
async function relocatedMarkdown({ reader, use }: FileStore, scope: FileScope, { row, next, route }: Move) {
  if (!isMarkdownFile(row.path, row.mime)) return undefined
  const { bytes } = await reader.read(scope, row.path)
  const text = readUtf8(bytes, row.path)
  // Links into the tree follow it, others stay. With 笔记 going to archive/x, 笔记/b.md becomes
  // archive/x + /b.md, while outside.png is returned as it is.
  const mapPath = (path: string) =>
    isWithin(path, route.path) ? route.target + path.slice(route.path.length) : path
  const moved = rebaseMarkdownPaths(text, row.path, next, { mapPath, scope: use.referenceScope(scope) })
  // Equal text means no new content, so the file keeps its blob and, in a rename, its revision.
  if (moved === text) return undefined
  const content = Buffer.from(moved)
  // New links can be longer than the old ones and push a document over the size limit.
  assertFileSize(content)
  return content
}

function readUtf8(bytes: Uint8Array, path: string) {
  try {
    // Without `fatal`, unreadable bytes would turn into replacement characters and be written back
    // for good. `ignoreBOM` keeps a byte order mark in the text, so it survives the rewriting.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw failure(msg`无法转换 Markdown ${path} 的编码，原文件已保留`)
  }
}

/** Gives each row its new path, when the whole target is free. Parents come first. */
async function routeRows(
  store: FileStore,
  scope: FileScope,
  rows: readonly FileRow[],
  route: Route,
): Promise<Move[]> {
  const { path, target } = route
  if (isWithin(target, path)) throw failure('目标路径无效')
  await store.contents.folders.assertProject(scope)
  // Looks both ways: at the target with all below it, and for a file among the folders above it,
  // as with b/x.txt/a where b/x.txt is a file.
  const taken = (await store.index.tree(scope, target)).length || (await hasFileAbove(store, scope, target))
  if (taken) throw failure('目标文件已存在', 409)
  const moves = rows.map(row => ({
    row,
    next: store.index.path(target + row.path.slice(path.length)),
    route,
  }))
  // A parent's path is the beginning of its children's paths and so shorter, which makes length
  // enough to put it before them.
  return moves.sort((one, other) => one.row.path.length - other.row.path.length)
}

function placeOf(row: FileRow, content: NewContent | undefined) {
  // Hash and size are taken from the same side, so a row can't name one content with the length of
  // another.
  return content ? { blob: content.sha256, size: content.size } : { blob: row.blob, size: row.size }
}

function readBatch({ index }: FileStore, copies: unknown): Route[] {
  if (!Array.isArray(copies) || !copies.length || copies.length > 100 || !copies.every(isRecord))
    throw failure('素材复制数据无效')
  const targets: string[] = []
  const routes = copies.map(({ path, target, revision }) => ({
    path: index.path(path),
    target: index.path(target),
    revision,
  }))
  for (const { target, revision } of routes) {
    if (typeof revision !== 'string' || !revision || targets.includes(target))
      throw failure('素材复制路径或版本无效')
    // routeRows() compares a target with the index alone and can't see the rest of the batch, so
    // clashes are found here. Both directions are needed: b.txt may come before b.txt/c or after
    // it.
    if (targets.some(other => isWithin(target, other) || isWithin(other, target)))
      throw failure('目标文件已存在', 409)
    targets.push(target)
  }
  return routes as Route[]
}
