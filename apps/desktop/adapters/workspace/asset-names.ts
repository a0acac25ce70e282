/*
 * Keeps a display name for each file in the columns of its row in `workspace_files`, apart from
 * its path. Changes to the index come in through `indexed`, which names new files, carries names
 * over to copies and lets some names follow a move. What can't be named then keeps an empty
 * display name until `nameUnnamed` fills it in, either called directly or by `of` when such a file
 * is asked for. Names of node files come from labels in the project's canvases, which are cached
 * by revision. Every write gives the row a new name revision, which `rename` uses to refuse stale
 * requests.
 */
import type { WorkspaceMutation } from '#contracts/api/files'
import {
  assetDisplayName,
  generatedAssetName,
  givenAssetName,
  isOpaqueAssetName,
  safeAssetName,
} from '#contracts/workspace/asset-name'
import { failure } from '#contracts/errors'
import { isRecord, trimmed } from '#contracts/json'
import { isSystemPath, mayBeCanvas, nodeOf, nodeTextFile } from '#contracts/workspace/project-layout'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { LOCAL_USER } from '#runtime-core/local-user'
import { SingleFlight } from '#runtime-core/single-flight'
import { translate } from '#runtime-core/translation'
import type { FileScope } from '#workspace-core/file-scope'
import type { AssetNaming, IndexChange, IndexedFile, WorkspaceFiles } from '#workspace-core/file-types'
import type { LocalStore } from '#adapters/store/local-store'
import { lastSegment } from '#contracts/workspace/workspace-path'

/** What a file is called in the asset library; its path stays its own. */
export type AssetName = {
  /**
   * Empty as long as the file hasn't been named.
   */
  displayName: string
  /** The name it arrived with; empty for what was made here. */
  originalName: string
  /** New at every change of the name. */
  nameRevision: string
  /** Who named it: "upload", "generated", "copy", "user", "legacy" or "restored". */
  sourceKind: string
}

/**
 * Both revisions are those the caller last saw. The name is unchecked input until `rename` has
 * looked at it.
 */
export type AssetRename = { path: string; revision: string; nameRevision: string; displayName: unknown }

/**
 * `number` is the rowid, which goes into generated names, and `time` is when the row was last
 * updated.
 */
type UnnamedRow = { number: number; path: string; mime: string; time: string }
type Row = AssetName & { path: string; mime: string; revision: string; tags: string }

export const ASSET_NAME_COLUMNS = `display_name AS displayName, original_name AS originalName,
  name_revision AS nameRevision, name_source AS sourceKind`
/**
 * Callers bind the user first and then the project, at the place where this text stands in their
 * statement.
 */
const IN_PROJECT = 'user_id = ? AND project_id = ?'
const CANVAS_MAX_BYTES = 16 * 1024 * 1024
/** The text of a new node is there before its canvas is saved, which says what the node is called. */
const NODE_UNKNOWN_MS = 60_000

/** Names every file of the projects, and lets the user rename them. */
export class AssetNames {
  #store: LocalStore
  #files: WorkspaceFiles
  /**
   * Runs are keyed by project, so different projects don't wait for each other.
   */
  #naming = new SingleFlight<void>()
  /** What each canvas calls its nodes, by project and path: one is read again only when it has changed. */
  #labels = new Map<string, { revision: string; labels: [string, string][] }>()

  constructor(store: LocalStore, files: WorkspaceFiles) {
    this.#store = store
    this.#files = files
  }

  /**
   * Reading can write: a file without a name causes all unnamed files of its project to be named
   * first. The name may still be empty afterwards, for a folder or for a fresh node text whose
   * label isn't known.
   */
  async of(scope: FileScope, path: string): Promise<AssetName | undefined> {
    let row = await this.#row(scope, path)
    if (row && !row.displayName && row.mime !== FOLDER_MIME) {
      await this.nameUnnamed(scope)
      row = await this.#row(scope, path)
    }
    if (!row) return undefined
    const { displayName, originalName, nameRevision, sourceKind } = row
    return { displayName, originalName, nameRevision, sourceKind }
  }

  /** Names what is left. Nodes' files are called after their nodes, which takes reading the canvases. */
  async nameUnnamed(scope: FileScope) {
    // Inside a transaction the work runs directly as part of it, instead of joining a run that
    // somebody else may have started outside.
    if (this.#store.isTransaction()) return this.#nameUnnamed(scope)
    return this.#naming.run(scope.project, () => this.#nameUnnamed(scope))
  }

  /** In the transaction of a change: new files get the name they came with, moved and copied ones keep theirs. */
  async indexed(scope: FileScope, files: readonly IndexedFile[], { kind, mutation }: IndexChange) {
    // A file that was merely overwritten matches no branch and keeps its name. A new node file
    // that came without a name is left unnamed here, because its label has to be read from a
    // canvas.
    for (const file of files) {
      if (file.mime === FOLDER_MIME) continue
      if (kind === 'copy') await this.#nameCopy(scope, file, mutation)
      else if (kind === 'rename') await this.#followMove(scope, file)
      else if (file.created && !(await this.#nameNew(scope, file, file.naming)) && !nodeOf(file.path))
        await this.#nameByPath(scope, await this.#unnamed(scope, file.path))
    }
  }

  async rename(scope: FileScope, change: AssetRename, assertCurrent: () => unknown = () => {}) {
    return this.#store.transaction(async () => {
      // Asked before anything is read and again after the write, still inside the transaction, so
      // a caller can refuse at either end.
      await assertCurrent()
      const path = this.#files.path(change.path)
      const row = await this.#row(scope, path)
      if (!row) throw failure('文件不存在', 404)
      if (row.mime === FOLDER_MIME || isSystemPath(path)) throw failure('文件操作无效')
      // One revision covers the content, the other the name. Of two renames that start from the
      // same state, the second gets 409, because the first gave the row a new name revision.
      if (row.revision !== change.revision || row.nameRevision !== change.nameRevision)
        throw failure('素材已变化，请重新选择后操作', 409)
      const { displayName: wanted } = change
      if (typeof wanted !== 'string' || !wanted.trim()) throw failure('名称无效')
      const displayName = safeAssetName(wanted, row.mime, path)
      const { originalName, revision } = row
      const nameRevision = await this.write(scope, path, { displayName, originalName, sourceKind: 'user' })
      await assertCurrent()
      return { path, revision, displayName, originalName, nameRevision }
    })
  }

  #row({ project }: FileScope, path: string) {
    return this.#store.get<Row>(
      `SELECT path, mime, revision, asset_tags AS tags, ${ASSET_NAME_COLUMNS} FROM workspace_files
       WHERE ${IN_PROJECT} AND path = ?`,
      LOCAL_USER,
      project,
      path,
    )
  }

  /**
   * Gives back the new name revision, whether or not a row with this path was there to update.
   */
  async write({ project }: FileScope, path: string, name: Omit<AssetName, 'nameRevision'>) {
    const revision = crypto.randomUUID()
    await this.#store.run(
      `UPDATE workspace_files SET display_name = ?, original_name = ?, name_source = ?, name_revision = ?
       WHERE ${IN_PROJECT} AND path = ?`,
      name.displayName,
      name.originalName,
      name.sourceKind,
      revision,
      LOCAL_USER,
      project,
      path,
    )
    return revision
  }

  /** False when the file came without a name. */
  async #nameNew(scope: FileScope, { path, mime }: IndexedFile, naming: AssetNaming = {}) {
    const { generatedName, sourceKind = '' } = naming
    // Backslashes become slashes before the last segment is taken, so a Windows path such as
    // "C:\pics\a.png" gives "a.png". Control characters are dropped and the rest is cut to 1024
    // characters.
    const originalName = lastSegment((naming.originalName ?? '').trim().replaceAll('\\', '/'))
      .replace(/[\0-\x1f\x7f]/g, '')
      .slice(0, 1024)
    // A display name of nothing but spaces counts as none, and the original name is used.
    const wanted = naming.displayName?.trim() ? naming.displayName : originalName
    if (!generatedName && !wanted) return false
    const displayName = generatedName
      ? await this.#generatedName(scope, mime, generatedName)
      : safeAssetName(wanted, mime, path)
    const known = ['upload', 'generated', 'copy'].includes(sourceKind)
    // A generated name settles the source. Otherwise an unlisted kind is replaced: "user" with the
    // original name "a.png" is stored as "upload", and without an original name as "generated".
    const source = generatedName ? 'generated' : known ? sourceKind : originalName ? 'upload' : 'generated'
    await this.write(scope, path, { displayName, originalName, sourceKind: source })
    return true
  }

  /** Numbered through the project, so that two results never share a name. */
  async #generatedName(
    { project }: FileScope,
    mime: string,
    { title, createdAt, operation = '' }: NonNullable<AssetNaming['generatedName']>,
  ) {
    const key = `asset-name-sequence:${JSON.stringify([LOCAL_USER, project])}`
    // The counter is stored per user and project. Before its first use the highest rowid of the
    // project stands in: with 41 and no counter, the first number tried is 42.
    const last = await this.#store.get<{ value: unknown }>(
      `SELECT coalesce((SELECT value FROM desktop_meta WHERE key = ?),
         (SELECT max(rowid) FROM workspace_files WHERE ${IN_PROJECT})) AS value`,
      key,
      LOCAL_USER,
      project,
    )
    let sequence = Number(last?.value)
    // Covers a stored value that is no usable number. An empty project gives null, which `Number`
    // already turns into 0.
    if (!Number.isSafeInteger(sequence)) sequence = 0
    const taken = `SELECT 1 FROM workspace_files WHERE ${IN_PROJECT} AND display_name = ?`
    let name
    // Goes on past names that are taken: from 7 it tries 8, then 9 if 8 is in use. This ends only
    // because another number gives another name.
    do name = generatedAssetName(title, mime, createdAt, ++sequence, operation)
    while (await this.#store.get(taken, LOCAL_USER, project, name))
    // Stores the number that was used, so the next call starts one above it.
    await this.#store.run('INSERT OR REPLACE INTO desktop_meta VALUES (?, ?)', key, String(sequence))
    return name
  }

  /**
   * The row is looked up by its new path, so the move must already be in the index. The original
   * name and source stay as they were; only the display name follows.
   */
  async #followMove(scope: FileScope, { path, from = '' }: IndexedFile) {
    const row = await this.#row(scope, path)
    if (row && followsPath(row, from, path))
      await this.write(scope, path, { ...row, displayName: lastSegment(path) })
  }

  async #nameCopy(scope: FileScope, { path, mime, from = '' }: IndexedFile, mutation?: WorkspaceMutation) {
    const source = await this.#row(scope, from)
    // Without a row for the source the copy stays unnamed, and a later `nameUnnamed` picks it up.
    if (!source) return
    // A name chosen for the copy belongs to the item that was copied itself. Files inside a copied
    // folder have other source paths and don't get it.
    const chosen = from === mutation?.path ? mutation.displayName : undefined
    const kept = followsPath(source, from, path) ? lastSegment(path) : source.displayName
    const displayName = typeof chosen === 'string' ? safeAssetName(chosen, mime, path) : kept
    await this.write(scope, path, { displayName, originalName: source.originalName, sourceKind: 'copy' })
    // The copy takes over the tags, but with a tag revision of its own, so later changes to either
    // file are told apart.
    await this.#store.run(
      `UPDATE workspace_files SET asset_tags = ?, asset_tags_revision = ? WHERE ${IN_PROJECT} AND path = ?`,
      source.tags,
      crypto.randomUUID(),
      LOCAL_USER,
      scope.project,
      path,
    )
  }

  async #nameUnnamed(scope: FileScope) {
    const unnamed = await this.#unnamed(scope)
    if (!unnamed.length) return
    // Canvases are read before the transaction begins, and only if some unnamed file belongs to a
    // node.
    const labels = unnamed.some(({ path }) => nodeOf(path)) ? await this.#nodeLabels(scope) : undefined
    await this.#store.transaction(() => this.#nameByPath(scope, unnamed, labels))
  }

  /** Folders have no names. */
  #unnamed({ project }: FileScope, ...path: [] | [string]) {
    return this.#store.all<UnnamedRow>(
      `SELECT rowid AS number, path, mime, updated_at AS time FROM workspace_files
       WHERE ${IN_PROJECT} AND display_name = '' AND mime <> ? ${path.length ? 'AND path = ?' : ''}`,
      LOCAL_USER,
      project,
      FOLDER_MIME,
      ...path,
    )
  }

  async #nameByPath(
    { project }: FileScope,
    unnamed: readonly UnnamedRow[],
    labels?: ReadonlyMap<string, string>,
  ) {
    for (const { number, path, mime, time } of unnamed) {
      const node = nodeOf(path) ?? ''
      const label = labels?.get(node)
      // A node text updated 30 seconds ago without a known label is skipped and stays unnamed for
      // a later call. After 60 seconds it is named by its kind instead. A time that can't be
      // parsed gives NaN, which doesn't count as new.
      const isNew = path === nodeTextFile(node) && Date.now() - Date.parse(time) < NODE_UNKNOWN_MS
      if (isNew && !label) continue
      const generated = generatedAssetName(label ?? kindWord(mime), mime, time, number)
      // A label that ends like a file name, such as "clip.mp4", is used as it is. Any other label
      // becomes part of a generated name with the rowid as its number.
      const ownName = label && /\.[a-z\d]{1,10}$/i.test(label) ? label : generated
      // The label's own file name matters only under "assets/"; elsewhere the path has a say and
      // the generated name is handed over with it.
      const name = path.startsWith('assets/')
        ? safeAssetName(ownName, mime, path)
        : assetDisplayName({ path, mime }, generated)
      // The condition on the empty name matters: the list was read earlier, and a name given since
      // then must not be overwritten.
      await this.#store.run(
        `UPDATE workspace_files SET display_name = ?, name_revision = ?, name_source = 'legacy'
         WHERE ${IN_PROJECT} AND path = ? AND display_name = ''`,
        name,
        crypto.randomUUID(),
        LOCAL_USER,
        project,
        path,
      )
    }
  }

  /** What the user called the nodes whose folders hold files. */
  async #nodeLabels({ project }: FileScope) {
    const labels = new Map<string, string>()
    // Canvases above 16 MiB are left out, so their nodes' files are named by kind.
    const canvases = await this.#store.all<{ path: string; revision: string }>(
      `SELECT path, revision FROM workspace_files WHERE ${IN_PROJECT} AND mime = 'application/json' AND size <= ?`,
      LOCAL_USER,
      project,
      CANVAS_MAX_BYTES,
    )
    for (const { path, revision } of canvases) {
      if (!mayBeCanvas(path)) continue
      const key = JSON.stringify([project, path])
      let known = this.#labels.get(key)
      if (known?.revision !== revision) {
        // a canvas that can't be read names nothing
        known = { revision, labels: await this.#labelsIn(project, path).catch(() => []) }
        // A failed read is remembered too, as an empty list, and isn't tried again until the
        // canvas has a new revision.
        this.#labels.set(key, known)
      }
      // If two canvases use the same node id, the one read later wins.
      for (const [id, label] of known.labels) labels.set(id, label)
    }
    return labels
  }

  async #labelsIn(project: string, path: string): Promise<[string, string][]> {
    if (!(await this.#files.isCanvasFile(path, project))) return []
    // Text that isn't JSON, or has no list of nodes, throws here, and the caller turns that into
    // no labels.
    const { nodes } = JSON.parse((await this.#files.read(path, project)).bytes.toString('utf8'))
    return nodes.flatMap(({ id, data }: { id: string; data: unknown }) => {
      // Nodes without a usable label are left out, so their files fall back to the word for their
      // kind.
      const label = isRecord(data) ? trimmed(data.label) : ''
      return label ? [[id, label]] : []
    })
  }
}

/** Whether it was named after its path by nobody's choice, and so is again. In a node's folder paths are no names. */
function followsPath(name: AssetName, from: string, path: string) {
  const given = givenAssetName(name)
  // A file "a.md" that is also called "a.md" follows a move to "b.md". It doesn't if it arrived
  // with an original name, was named by the user, or has a given name that differs from its old
  // last segment.
  const isChosen = name.originalName || name.sourceKind === 'user' || (given && given !== lastSegment(from))
  return !isChosen && !isOpaqueAssetName(path)
}

/**
 * The translated word becomes part of the stored name, so a later change of language doesn't alter
 * names already given.
 */
function kindWord(mime: string) {
  if (mime.startsWith('image/')) return translate('图片')
  if (mime.startsWith('video/')) return translate('视频')
  if (mime.startsWith('audio/')) return translate('音频')
  return translate('素材')
}
