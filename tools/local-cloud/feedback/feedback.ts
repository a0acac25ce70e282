/*
 * Stores feedback threads with their comments and files in the database, and answers each new
 * thread once with a fixed text. No timer runs: list and find first write the answers that have
 * fallen due, so any access brings the data up to date. The other methods reach a thread through
 * find, which also checks its owner; their later statements filter by thread id and depend on that
 * check.
 */
import { failure } from '#contracts/errors'
import type { State } from '#tools/local-cloud/frame/state'

export type Feedback = ReturnType<typeof createFeedback>

/**
 * A row as stored: `context` is JSON text and `unread` is 0 or 1.
 */
type Thread = {
  id: string
  number: number
  title: string
  body: string
  category: string
  status: string
  context: string
  createdAt: string
  updatedAt: string
  unread: number
}
/**
 * `data` is base64; the table holds the decoded bytes.
 */
type Attachment = { name: string; mime: string; data: string }
export type NewThread = {
  title: string
  body: string
  category: string
  context: object
  attachments: Attachment[]
}

const answerAfterMs = 3000

/** Threads between a user and a team that always says the same friendly thing. */
export function createFeedback(state: State) {
  const { sql } = state
  // Inserts leave `number` out, and SQLite fills it in as the integer primary key. The cascades
  // work only while foreign keys are enabled on the connection.
  state.layOut(`
    CREATE TABLE IF NOT EXISTS threads (
      number INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account TEXT NOT NULL, title TEXT NOT NULL,
      body TEXT NOT NULL, category TEXT NOT NULL, status TEXT NOT NULL DEFAULT 'open', context TEXT NOT NULL,
      createdAt TEXT NOT NULL, updatedAt TEXT NOT NULL, unread INTEGER NOT NULL DEFAULT 0, answerAt TEXT
    );
    CREATE TABLE IF NOT EXISTS comments (
      id INTEGER PRIMARY KEY, thread TEXT NOT NULL REFERENCES threads (id) ON DELETE CASCADE,
      author TEXT NOT NULL, body TEXT NOT NULL, createdAt TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS attachments (
      id INTEGER PRIMARY KEY, thread TEXT NOT NULL REFERENCES threads (id) ON DELETE CASCADE,
      name TEXT NOT NULL, mime TEXT NOT NULL, bytes BLOB NOT NULL
    );
  `)

  /** Nobody waits for the answer: it is written when somebody looks after its time has come. */
  function answerDueThreads() {
    // Answered threads have a NULL answerAt, which no comparison matches, so they aren't found
    // again.
    const due = sql.all`SELECT id, answerAt FROM threads WHERE answerAt <= ${now()}` as {
      id: string
      answerAt: string
    }[]
    for (const { id, answerAt } of due)
      state.atomically(() => {
        // Dated when it fell due, not when it was written: a thread from 12:00:00 first looked at
        // five minutes later shows an answer from 12:00:03. Both writes share a transaction, or a
        // failure between them would lead to a second answer.
        comment(id, 'admin', '感谢反馈，我们已经收到并会尽快处理。', answerAt)
        sql.run`UPDATE threads SET answerAt = NULL, unread = 1 WHERE id = ${id}`
      })
  }

  function comment(thread: string, author: string, body: string, createdAt = now()) {
    sql.run`INSERT INTO comments (thread, author, body, createdAt) VALUES (${thread}, ${author}, ${body}, ${createdAt})`
    // list sorts by this time, so a comment moves its thread to the top.
    sql.run`UPDATE threads SET updatedAt = ${createdAt} WHERE id = ${thread}`
  }

  function find(account: string, id: string) {
    answerDueThreads()
    const thread = sql.get`SELECT * FROM threads WHERE id = ${id} AND account = ${account}` as
      Thread | undefined
    // A thread of another account gives the same 404 as one that doesn't exist.
    if (!thread) throw failure('反馈不存在', 404)
    return thread
  }

  function show(account: string, id: string) {
    const { context, updatedAt, createdAt, number, title, body, category, status } = find(account, id)
    return {
      ...{ id, number, title, body, category, status, createdAt, updatedAt, labels: labelsOf(category) },
      context: JSON.parse(context) as object,
      files: sql.all`SELECT CAST(id AS TEXT) AS id, name FROM attachments WHERE thread = ${id}`,
      thread: sql.all`SELECT CAST(id AS TEXT) AS id, author, body, createdAt FROM comments
        WHERE thread = ${id} ORDER BY id`,
    }
  }

  return {
    list(account: string, status: string) {
      answerDueThreads()
      const threads = sql.all`SELECT *, (SELECT COUNT(*) FROM comments WHERE thread = threads.id) AS comments
        FROM threads WHERE account = ${account} ORDER BY updatedAt DESC` as (Thread & { comments: number })[]
      // The status filter applies to the items alone; the unread number covers all of the
      // account's threads. A status other than “open” filters nothing.
      return {
        items: threads
          .filter(thread => status !== 'open' || thread.status === 'open')
          .map(({ id, number, title, category, status, updatedAt, unread, comments }) => ({
            ...{ id, number, title, category, status, updatedAt, comments },
            labels: labelsOf(category),
            unread: unread === 1,
          })),
        unread: threads.filter(thread => thread.unread).length,
      }
    },

    create(account: string, { title, body, category, context, attachments }: NewThread) {
      const id = state.secret().slice(0, 16)
      const answerAt = new Date(Date.now() + answerAfterMs).toISOString()
      // The thread goes in first because its files refer to it, and the transaction keeps it from
      // being stored without them.
      state.atomically(() => {
        sql.run`INSERT INTO threads (id, account, title, body, category, context, createdAt, updatedAt, answerAt)
          VALUES (${id}, ${account}, ${title}, ${body}, ${category}, ${JSON.stringify(context)},
            ${now()}, ${now()}, ${answerAt})`
        for (const { name, mime, data } of attachments)
          sql.run`INSERT INTO attachments (thread, name, mime, bytes)
            VALUES (${id}, ${name}, ${mime}, ${Buffer.from(data, 'base64')})`
      })
      return show(account, id)
    },

    /** Who opens a thread has read it. */
    open(account: string, id: string) {
      // Must precede the update: it checks the owner and may write a due answer, which sets unread
      // to 1 again.
      const thread = show(account, id)
      sql.run`UPDATE threads SET unread = 0 WHERE id = ${id}`
      return thread
    },

    setStatus(account: string, id: string, status: string) {
      find(account, id)
      sql.run`UPDATE threads SET status = ${status}, updatedAt = ${now()} WHERE id = ${id}`
      return show(account, id)
    },

    reply(account: string, id: string, body: string) {
      find(account, id)
      // No new answer is scheduled, as answerAt stays untouched.
      comment(id, 'user', body)
      return show(account, id)
    },

    remove(account: string, id: string) {
      find(account, id)
      // Comments and attachments go with it through the cascade.
      sql.run`DELETE FROM threads WHERE id = ${id}`
    },

    attachment(account: string, id: string, file: string) {
      find(account, id)
      // show gives ids out as text, hence Number. The thread condition keeps files of other
      // threads out of reach.
      const found =
        sql.get`SELECT mime, bytes FROM attachments WHERE thread = ${id} AND id = ${Number(file)}` as
          { mime: string; bytes: Uint8Array } | undefined
      if (!found) throw failure('请求的内容不存在', 404)
      return found
    },
  }
}

const now = () => new Date().toISOString()
const labelsOf = (category: string) => (category === 'bug' ? ['已确认'] : [])
