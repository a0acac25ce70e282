import type { State } from '#tools/local-cloud/frame/state'

export type Ledger = ReturnType<typeof createLedger>

export type StoredEntry = { createdAt: string; reason: string; delta: number }

/**
 * Credits are kept as the list of their changes alone. The balance is its sum, so the two can't disagree.
 */
export function createLedger(state: State) {
  const { sql } = state
  state.layOut(`
    CREATE TABLE IF NOT EXISTS ledger (
      id INTEGER PRIMARY KEY, account TEXT NOT NULL, createdAt TEXT NOT NULL, reason TEXT NOT NULL, delta REAL NOT NULL
    );
    CREATE INDEX IF NOT EXISTS ledgerByAccount ON ledger (account, createdAt);
  `)

  return {
    add(account: string, { reason, delta }: Omit<StoredEntry, 'createdAt'>) {
      sql.run`INSERT INTO ledger (account, createdAt, reason, delta)
        VALUES (${account}, ${new Date().toISOString()}, ${reason}, ${delta})`
    },
    balance(account: string) {
      const { total } = sql.get`SELECT TOTAL(delta) AS total FROM ledger WHERE account = ${account}` as {
        total: number
      }
      return roundCredits(total)
    },
    /** The changes of a period, newest first. */
    entries(account: string, from: string, to: string) {
      return sql.all`SELECT createdAt, reason, delta FROM ledger
        WHERE account = ${account} AND createdAt >= ${from} AND createdAt <= ${to}
        ORDER BY createdAt DESC, id DESC` as Required<
        Record<'createdAt' | 'reason', string> & { delta: number }
      >[]
    },
  }
}

/** Sums of decimal fractions carry dust; a credit has at most four digits after the point. */
export const roundCredits = (credits: number) => Math.round(credits * 10_000) / 10_000
