/*
 * Keeps the tags on a project's files and the catalogue those tags come from. `change` runs each
 * request in one store transaction: an assign goes to `#assign`, which checks the file and its
 * revisions before `write` stores the new list; the rest goes to `#edit`, which alters the
 * project's own tags and answers with the catalogue read afresh. A file's tags lie in its row as
 * JSON text beside a revision that `write` renews, so a caller holding an outdated one gets 409.
 */
import { assetTagIds, BUILTIN_ASSET_TAGS, type AssetTag } from '#contracts/workspace/asset-tags'
import { failure } from '#contracts/errors'
import { isSystemPath } from '#contracts/workspace/project-layout'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { FileScope } from '#workspace-core/file-scope'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import type { LocalStore } from '#adapters/store/local-store'
import { trimmed } from '#contracts/json'

/** A change of the tags as the page or an agent asks for it; checked here. */
export type AssetTagChange = { operation?: unknown; [field: string]: unknown }

/** The answer to "assign" is the file's, to everything else the catalogue. */
export type AssetTagReply =
  { path: string; revision: string; tags: string[]; tagRevision: string } | { tags: AssetTag[] }

/**
 * `tags` is still the JSON text of the column here; `readTags` turns it into ids.
 */
type TaggedRow = { path: string; mime: string; revision: string; tags: string; tagRevision: string }

/**
 * The two placeholders take LOCAL_USER and then the project. In an UPDATE they come after the SET
 * values, and before the path or id that follows.
 */
const IN_PROJECT = 'user_id = ? AND project_id = ?'
const TAGGED = `SELECT path, mime, revision, asset_tags AS tags, asset_tags_revision AS tagRevision
  FROM workspace_files WHERE ${IN_PROJECT}`

/** Tags that files of a project carry: a few for everybody, and the project's own. */
export class AssetTags {
  #store: LocalStore
  #files: WorkspaceFiles

  constructor(store: LocalStore, files: WorkspaceFiles) {
    this.#store = store
    this.#files = files
  }

  /**
   * Own tags come after the built-in ones, in row order. Just id and label are selected, so they
   * carry no `builtin` mark, and `#edit` relies on that to tell which may be changed.
   */
  async catalogue({ project }: FileScope): Promise<AssetTag[]> {
    const own = await this.#store.all<AssetTag>(
      `SELECT id, label FROM workspace_asset_tags WHERE ${IN_PROJECT} ORDER BY rowid`,
      LOCAL_USER,
      project,
    )
    return [...BUILTIN_ASSET_TAGS, ...own]
  }

  /** `assertCurrent` fails when the account has changed since the caller began; the change is then undone. */
  async change(scope: FileScope, change: AssetTagChange, assertCurrent: () => unknown = () => {}) {
    return this.#store.transaction(async (): Promise<AssetTagReply> => {
      await assertCurrent()
      const reply =
        change.operation === 'assign' ? await this.#assign(scope, change) : await this.#edit(scope, change)
      // The change has awaited the store since the first check. A throw here is still inside the
      // transaction, so the writes go with it.
      await assertCurrent()
      return reply
    })
  }

  /**
   * Stores the list unchecked, so callers answer for the ids. The revision is a new UUID even when
   * the list stays the same.
   */
  async write({ project }: FileScope, path: string, tags: readonly string[]) {
    const revision = crypto.randomUUID()
    await this.#store.run(
      `UPDATE workspace_files SET asset_tags = ?, asset_tags_revision = ? WHERE ${IN_PROJECT} AND path = ?`,
      JSON.stringify(tags),
      revision,
      LOCAL_USER,
      project,
      path,
    )
    return revision
  }

  /**
   * The INSERT names no columns, so the four values must keep the order of the table's columns.
   */
  async create({ project }: FileScope, { id, label }: AssetTag) {
    await this.#store.run(
      'INSERT INTO workspace_asset_tags VALUES (?, ?, ?, ?)',
      LOCAL_USER,
      project,
      id,
      label,
    )
  }

  async #assign(scope: FileScope, { tags, revision, tagRevision, ...change }: AssetTagChange) {
    const path = this.#files.path(change.path)
    if (isSystemPath(path)) throw failure('文件操作无效')
    const row = await this.#store.get<TaggedRow>(`${TAGGED} AND path = ?`, LOCAL_USER, scope.project, path)
    if (!row || row.mime === FOLDER_MIME) throw failure('素材不可读取', 404)
    // Both the content and the tags must be as the caller saw them. An untagged file has the
    // revision '', which a request without `tagRevision` matches; after the first `write` such a
    // request gets 409.
    if (row.revision !== revision || row.tagRevision !== (tagRevision ?? ''))
      throw failure('素材已变化，请重新选择后操作', 409)
    const ids = assetTagIds(tags)
    const known = new Set((await this.catalogue(scope)).map(tag => tag.id))
    if (!Array.isArray(tags) || ids.length !== tags.length || !ids.every(id => known.has(id)))
      throw failure('文件操作无效')
    return { path, revision: row.revision, tags: ids, tagRevision: await this.write(scope, path, ids) }
  }

  async #edit(scope: FileScope, { operation, ...change }: AssetTagChange) {
    const { project } = scope
    const catalogue = await this.catalogue(scope)
    const id = operation === 'create' ? crypto.randomUUID() : String(change.id)
    // A built-in or unknown id fails here with the same error, before anything is written.
    const own = catalogue.some(tag => tag.id === id && !tag.builtin)
    if (operation !== 'create' && !own) throw failure('文件操作无效')

    if (operation === 'remove') {
      // Files lose the tag along with its catalogue row. An id left on a file would make `#assign`
      // refuse any list that still includes it.
      await this.#takeOff(scope, id)
      await this.#store.run(
        `DELETE FROM workspace_asset_tags WHERE ${IN_PROJECT} AND id = ?`,
        LOCAL_USER,
        project,
        id,
      )
      return { tags: await this.catalogue(scope) }
    }
    const label = readLabel(change.label)
    // Labels are compared without case, built-in ones included: with "night" there, creating
    // "NIGHT" gives 409. Skipping the tag's own id lets "night" be renamed to "Night".
    const same = (tag: AssetTag) => tag.id !== id && tag.label.toLowerCase() === label.toLowerCase()
    if (catalogue.some(same)) throw failure('名称已存在', 409)
    if (operation === 'create') await this.create(scope, { id, label })
    else if (operation === 'rename')
      await this.#store.run(
        `UPDATE workspace_asset_tags SET label = ? WHERE ${IN_PROJECT} AND id = ?`,
        label,
        LOCAL_USER,
        project,
        id,
      )
    else throw failure('文件操作无效')
    return { tags: await this.catalogue(scope) }
  }

  /**
   * Searching for the id with its JSON quotes keeps an id from matching as part of a longer one.
   * Each file found gets a tag revision of its own.
   */
  async #takeOff(scope: FileScope, id: string) {
    const rows = await this.#store.all<TaggedRow>(
      `${TAGGED} AND instr(asset_tags, ?)`,
      LOCAL_USER,
      scope.project,
      JSON.stringify(id),
    )
    for (const { path, tags } of rows)
      await this.write(
        scope,
        path,
        readTags(tags).filter(tag => tag !== id),
      )
  }
}

/** The tag ids that a row keeps as JSON. */
export function readTags(text: unknown): string[] {
  if (text === '[]') return []
  try {
    return assetTagIds(JSON.parse(String(text)))
  } catch {
    // Text that can't be parsed counts as no tags, so one bad row doesn't make a whole listing
    // fail.
    return []
  }
}

/**
 * The limit of 40 counts UTF-16 units, so many emoji take two. Control characters such as a line
 * break inside the label are refused.
 */
function readLabel(value: unknown) {
  const label = trimmed(value)
  if (!label || label.length > 40 || /[\0-\x1f\x7f]/.test(label)) throw failure('名称无效')
  return label
}
