/*
 * Turns a history query into SQL conditions with bound values and reads tasks with them. A filter
 * pairs a condition with its value, and pairs without a value drop out, so one list serves both
 * the page of rows and the total. The summary counts once more, under the same filters and a date
 * range of its own. Page and limit are checked before the database is asked.
 */
import type { HistoryQuery } from '#contracts/api/history'
import { failure } from '#contracts/errors'
import type { SqliteDatabase, SqlValue } from '#runtime-core/sqlite-database'
import { NEWEST_FIRST, type TaskTable } from './task-table.ts'

type Filter = [sql: string, value: SqlValue | undefined]

/** One page of an account's tasks in a project, the newest first, and how many there are. */
export async function readTaskHistory(
  { database, tasks }: { database: SqliteDatabase; tasks: TaskTable },
  { project, account }: { project: string; account: string },
  query: HistoryQuery,
) {
  const page = wholeNumber(query.page ?? 1, 100_000)
  const limit = wholeNumber(query.limit ?? 20, 100)
  const { model, kind = '', from, to, summaryFrom, summaryTo } = query
  const filters: Filter[] = [
    ['project_id = ?', project],
    ['account = ?', account],
    ["result ->> '$.model' = ?", model],
    ['kind = ?', ['image', 'video'].includes(kind) ? kind : undefined],
    ['created_at >= ?', from],
    ['created_at < ?', to],
  ]
  const summaryFilters: Filter[] = [
    ['created_at >= ?', summaryFrom],
    ['created_at < ?', summaryTo],
  ]
  const count = async (all: Filter[]) => {
    const { condition, values } = where(all)
    const sql = `SELECT count(*) AS count FROM desktop_tasks WHERE ${condition}`
    return (await database.get<{ count: number }>(sql, ...values))!.count
  }

  const { condition, values } = where(filters)
  // Equal creation times fall back to the rowid, which keeps page boundaries stable. Page 3 with a
  // limit of 20 skips 40 rows.
  const rows = `${condition} ${NEWEST_FIRST} LIMIT ? OFFSET ?`
  return {
    rows: await tasks.select(rows, ...values, limit, (page - 1) * limit),
    page,
    limit,
    total: await count(filters),
    summary: summaryFrom || summaryTo ? { runs: await count([...filters, ...summaryFilters]) } : null,
  }
}

function where(filters: Filter[]) {
  // Condition and value are dropped together, so the placeholders stay in step with the values.
  const asked = filters.flatMap(([sql, value]) => (value ? [{ sql, value }] : []))
  return { condition: asked.map(({ sql }) => sql).join(' AND '), values: asked.map(({ value }) => value) }
}

function wholeNumber(value: number | string, largest: number) {
  // '2' from a query becomes 2, while '' becomes 0 and is refused like 1.5 or 'abc'.
  const number = Number(value)
  if (!Number.isInteger(number) || number < 1 || number > largest) throw failure('历史记录页码或数量无效')
  return number
}
