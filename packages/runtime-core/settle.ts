/** The failures among pieces of work, once all of them have ended. */
export async function failuresOf(work: Iterable<unknown>): Promise<unknown[]> {
  const results = await Promise.allSettled(work)
  return results.flatMap(result => (result.status === 'rejected' ? [result.reason] : []))
}

/** One failure is thrown as it is, several together under `message`. */
export function throwFailures(failures: unknown[], message: string) {
  const distinct = [...new Set(failures)]
  if (distinct.length === 1) throw distinct[0]
  if (distinct.length) throw new AggregateError(distinct, message, { cause: distinct[0] })
}
