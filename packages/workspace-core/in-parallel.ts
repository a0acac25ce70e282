/**
 * Works on several items at once, for work that mostly waits for the disk. A failure stops the rest, and is thrown
 * when nothing runs any more.
 */
export async function inParallel<Item>(items: Iterable<Item>, work: (item: Item) => Promise<unknown>) {
  const queue = Iterator.from(items)
  const errors: unknown[] = []
  const worker = async () => {
    for (const item of queue) {
      if (errors.length) return
      await work(item).catch(error => errors.push(error))
    }
  }
  await Promise.all(Array.from({ length: 8 }, worker))
  if (errors.length) throw errors[0]
}
