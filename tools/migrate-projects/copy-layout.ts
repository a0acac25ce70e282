// i18n-ignore-file: for the operator who moves a database
import { rmdir } from 'node:fs/promises'
import { dirname, sep } from 'node:path'
import { messageOf } from '#contracts/errors'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { isFolder } from '#workspace-core/file-index'
import { mediaRoot, statusOf } from '#workspace-core/media-root'
import { type IndexRow, indexRows, placesOf } from './row-places.ts'
import { assertPathsDistinct } from './table-forms.ts'
import { copyWhole, differenceOf, removeWhole } from './verified-copy.ts'

export type LayoutCopyOptions = {
  /** "apply" moves files into their projects' folders, "rollback" out of them. */
  direction?: 'apply' | 'rollback'
  root?: string
  allowMissing?: boolean
  copyOnly?: boolean
  /** Rows between two lines of progress. */
  batch?: number
  log?(line: string): void
}

type Move = IndexRow & { from: string; to: string; userFolder: string; atSource: boolean; atTarget: boolean }
/** A folder that may be empty now, and the user's folder around it. */
type Emptied = { folder: string; userFolder: string }

/**
 * Moves the files on disk from one layout to the other. No source is removed before every row has been copied and
 * compared, and a run that was stopped anywhere is finished by the next.
 */
export async function copyProjectLayout(db: SqliteDatabase, options: LayoutCopyOptions = {}) {
  const { direction = 'apply', root = mediaRoot(), allowMissing, copyOnly = false } = options
  const { batch = 500, log = console.log } = options
  if (direction !== 'apply' && direction !== 'rollback') throw new Error(`未知的搬迁方向：${direction}`)
  const rows = await indexRows(db)
  if (direction === 'rollback' && rows.length) await assertPathsDistinct(db, '回滚到单项目布局会互相覆盖')
  const { plan, missing } = await planMoves(rows, root, direction)
  if (missing.length && !allowMissing) throw new Error(missingText(missing))
  if (missing.length) log(skippedText(missing))

  const moves = uncovered(plan)
  const done = { copied: 0, copiedBytes: 0, reused: 0, already: 0, deleted: 0, deletedBytes: 0 }
  const covered = plan.length - moves.length
  for (const move of moves) {
    const outcome = await copyRow(move)
    done[outcome]++
    if (outcome !== 'copied') continue
    done.copiedBytes += move.size
    if (done.copied % batch === 0) log(`    已复制校验 ${done.copied} 行 / ${done.copiedBytes} 字节……`)
  }
  log(
    `  阶段 1（复制+校验）完成：复制 ${done.copied} 行 / ${done.copiedBytes} 字节，沿用上次已复制好的 ${done.reused} 行，被上级目录整棵带走 ${covered} 行，早已搬完 ${done.already} 行`,
  )

  const directories: Emptied[] = []
  if (!copyOnly) {
    for (const move of moves) {
      directories.push({ folder: dirname(move.from), userFolder: move.userFolder })
      if (!(await removeSource(move))) continue
      done.deletedBytes += move.size
      if (++done.deleted % batch === 0)
        log(`    已清理旧位置 ${done.deleted} 行 / ${done.deletedBytes} 字节……`)
    }
    log(`  阶段 2（清理旧位置）完成：删除 ${done.deleted} 行 / ${done.deletedBytes} 字节`)
  }
  return { ...done, covered, missing: missing.length, directories, copyOnly, ...(copyOnly && { plan }) }
}

/** Removes the folders that a move has emptied, up to the user's own. */
export async function pruneEmptyDirectories(
  directories: readonly Emptied[],
  log: (line: string) => void = console.log,
) {
  let count = 0
  const remove = (folder: string) =>
    rmdir(folder).then(
      () => ++count,
      () => 0,
    )
  for (const { folder, userFolder } of directories) {
    let at = folder
    while (at.startsWith(userFolder + sep) && (await remove(at))) at = dirname(at)
  }
  if (count) log(`  清理搬空后的空目录：${count} 个`)
  return count
}

/** Blobs, and contents in their rows, are the same in both layouts. */
async function planMoves(rows: IndexRow[], root: string, direction: 'apply' | 'rollback') {
  const projectFolders = new Set(rows.map(({ user, project }) => `${user}/${project}`.toLowerCase()))
  const plan: Move[] = []
  const missing: IndexRow[] = []
  for (const row of rows.filter(({ blob, storage }) => !blob && storage !== 'db')) {
    // the old place of such a row is the new place of another
    if (projectFolders.has(`${row.user}/${row.path.split('/')[0]}`.toLowerCase()))
      throw new Error(`路径越界：${row.user}/${row.path}`)
    const { legacy, scoped, userFolder } = placesOf(root, row)
    const [from, to] = direction === 'apply' ? [legacy, scoped] : [scoped, legacy]
    const [atSource, atTarget] = [Boolean(await statusOf(from)), Boolean(await statusOf(to))]
    if (atSource || atTarget) plan.push({ ...row, from, to, userFolder, atSource, atTarget })
    else if (!isFolder(row)) missing.push(row) // an empty folder is a row and no more
  }
  return { plan, missing }
}

/** What lies below a folder's row goes with that. */
function uncovered(plan: Move[]) {
  const folders = new Set(plan.filter(isFolder).map(({ from }) => from))
  return plan.filter(({ from, userFolder }) => {
    for (let at = dirname(from); at !== userFolder; at = dirname(at)) if (folders.has(at)) return false
    return true
  })
}

async function copyRow(move: Move) {
  const { from, to, atSource, atTarget } = move
  if (!atSource) return 'already'
  if (!atTarget)
    await copyWhole(from, to).catch(error => {
      throw stopped('复制这一行时失败，已停止（重跑会从这里继续，源一个字节都没删）', move, messageOf(error))
    })
  const difference = await differenceOf(from, to).catch(messageOf)
  if (!difference) return atTarget ? 'reused' : 'copied'
  const heading = atTarget
    ? '两个布局里都有这一行，但内容对不上，不敢删任何一边，已停止'
    : '复制完校验不过，已停止、源没删'
  throw stopped(heading, move, difference)
}

async function removeSource(move: Move) {
  if (!(await statusOf(move.to))) throw stopped('准备删源时目标不见了，已停止', move)
  return removeWhole(move.from).catch(error => {
    const heading = `删除旧位置失败，已停止（重跑会从这里继续）：${nameOf(move)}`
    throw new Error([heading, `源 ${move.from}`, messageOf(error)].join('\n  '))
  })
}

const nameOf = ({ user, project, path }: IndexRow) => `${user} ${project} ${path}`

const stopped = (heading: string, move: Move, ...reason: string[]) =>
  new Error([`${heading}：${nameOf(move)}`, `源 ${move.from}`, `目标 ${move.to}`, ...reason].join('\n  '))

function missingText(rows: IndexRow[]) {
  return [
    `有 ${rows.length} 行的字节在两个布局里都找不到，已停止、一行都没动：`,
    ...rows.slice(0, 20).map(row => `  ${nameOf(row)}（${row.storage}，${row.size} 字节）`),
    '（确认这些是迁移前就缺失的孤儿索引后，加 --allow-missing 放行）',
  ].join('\n')
}

function skippedText(rows: IndexRow[]) {
  return [
    `  跳过 ${rows.length} 行两个布局里都没有的索引（只影响这些行，其余照常处理）：`,
    ...rows.slice(0, 20).map(row => `    ${nameOf(row)}`),
    ...(rows.length > 20 ? [`    …… 其余 ${rows.length - 20} 行省略`] : []),
  ].join('\n')
}
